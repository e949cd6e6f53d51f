/*
 * Draws a dialog as a panel that rests against one edge of the window and slides in from there.
 * `Sheet` holds the open state and shares it with the parts through Base UI's context, so they
 * work only inside it. `SheetContent` stacks portal, surface, backdrop and popup, and a caller
 * fills it with the header, title and description.
 */
import { Dialog as Primitive } from '@base-ui/react/dialog'
import type { ComponentProps } from 'react'
import { cn, type Styled } from '../cn.ts'
import { CornerCloseButton } from './dialog.tsx'
import { NativeSurface } from './native-overlay.tsx'
import { BACKDROP } from './popup-look.ts'

export const Sheet = Primitive.Root

/** Where the panel rests, and in `--away` where it slides in from. */
const SIDES = {
  left: 'inset-y-0 left-0 w-3/4 [--away:-40px_0] sm:max-w-sm',
  right: 'inset-y-0 right-0 w-3/4 [--away:40px_0] sm:max-w-sm',
  top: 'inset-x-0 top-0 [--away:0_-40px]',
  bottom: 'inset-x-0 bottom-0 [--away:0_40px]',
}

type ContentProps = Styled<Primitive.Popup.Props> & { side?: keyof typeof SIDES; showCloseButton?: boolean }

/**
 * `side` picks the classes that place the panel and set `--away`. The starting and ending styles
 * translate by that variable, so a panel on the right starts 40px further right, moves to its
 * place, and leaves the same way. `props` come after the markers, so a caller's `data-slot`
 * replaces "sheet-content".
 */
export function SheetContent({
  side = 'right',
  showCloseButton = true,
  className,
  children,
  ...props
}: ContentProps) {
  return (
    <SheetPortal>
      <NativeSurface mode="modal">
        <SheetOverlay />
        <Primitive.Popup
          data-slot="sheet-content"
          data-side={side}
          className={cn(
            'fixed z-50 flex flex-col bg-popover text-foreground text-sm shadow-lg outline-none',
            'transition-[opacity,translate] duration-200 ease-in-out',
            'data-starting-style:opacity-0 data-starting-style:[translate:var(--away)]',
            'data-ending-style:opacity-0 data-ending-style:[translate:var(--away)]',
            SIDES[side],
            className,
          )}
          {...props}
        >
          {children}
          {showCloseButton && <CornerCloseButton slot="sheet-close" />}
        </Primitive.Popup>
      </NativeSurface>
    </SheetPortal>
  )
}

function SheetPortal(props: Primitive.Portal.Props) {
  return <Primitive.Portal data-slot="sheet-portal" {...props} />
}

function SheetOverlay() {
  return <Primitive.Backdrop data-slot="sheet-overlay" className={cn(BACKDROP, 'duration-150')} />
}

export function SheetHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="sheet-header" className={cn('flex flex-col gap-1 p-4', className)} {...props} />
}

/**
 * Base UI names the dialog after this element for assistive technology, so a sheet needs one even
 * if it is visually hidden.
 */
export function SheetTitle({ className, ...props }: Styled<Primitive.Title.Props>) {
  return (
    <Primitive.Title data-slot="sheet-title" className={cn('font-medium text-base', className)} {...props} />
  )
}

export function SheetDescription({ className, ...props }: Styled<Primitive.Description.Props>) {
  return (
    <Primitive.Description
      data-slot="sheet-description"
      className={cn('text-muted-foreground text-sm', className)}
      {...props}
    />
  )
}
