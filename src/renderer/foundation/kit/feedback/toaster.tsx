/*
 * Gives sonner's toasts the look of the kit and passes on its `toast` function, so callers need
 * not import the library themselves.
 */
import { CircleAlert, CircleCheck } from 'lucide-react'
import { Toaster as Primitive, type ToasterProps } from 'sonner'
import { buttonVariants } from '../buttons/button.tsx'

export { toast } from 'sonner'

/**
 * Other kinds of toast keep sonner's own icons.
 */
const ICONS = {
  success: <CircleCheck className="size-4 text-success" />,
  error: <CircleAlert className="size-4 text-destructive" />,
}

/**
 * `unstyled` turns sonner's own styling of a toast off, so these classes must supply all of it,
 * down to hiding the content of toasts stacked behind the front one.
 */
const TOAST_LOOK = {
  unstyled: true,
  classNames: {
    toast:
      'flex w-(--width) items-start gap-2.5 rounded-lg bg-popover px-3.5 py-3 font-sans text-foreground text-ui shadow-md data-[expanded=false]:data-[front=false]:*:opacity-0',
    icon: 'flex h-5 shrink-0 items-center',
    content: 'wrap-anywhere min-w-0 flex-1',
    title: 'font-medium',
    description: 'line-clamp-6 select-text text-muted-foreground',
    closeButton: buttonVariants({
      variant: 'ghost',
      size: 'icon-xs',
      className: 'order-last -my-0.5 -mr-1.5 text-muted-foreground',
    }),
    actionButton: buttonVariants({ size: 'xs', shape: 'pill', className: '-my-0.5 px-2.5' }),
  },
}

/** Shows what `toast` is given. The window has one. */
export function Toaster(props: ToasterProps) {
  // Props come last: a caller's `icons` or `toastOptions` replaces the whole object here and is
  // not merged with it.
  return <Primitive icons={ICONS} toastOptions={TOAST_LOOK} {...props} />
}
