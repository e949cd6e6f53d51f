/*
 * Builds the command palette from cmdk's parts, dressed like the menus, and sets it in the kit's
 * dialog. `CommandDialog` supplies the cmdk root, so the input, list, groups and items passed as
 * its children find their shared search text and selection there. They work only below such a
 * root.
 */
import { Command as Primitive } from 'cmdk'
import { Search } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn.ts'
import { Dialog, DialogContent, DialogTitle } from './dialog.tsx'
import { LIST_ITEM } from './popup-look.ts'

/**
 * `className` is taken out before the rest is spread, here as in the parts below; left in, it
 * would overwrite the merged classes.
 */
function Command({ className, ...props }: ComponentProps<typeof Primitive>) {
  return (
    <Primitive
      data-slot="command"
      className={cn(
        'flex size-full flex-col overflow-hidden bg-popover text-foreground outline-none',
        className,
      )}
      {...props}
    />
  )
}

interface DialogProps extends Omit<ComponentProps<typeof Dialog>, 'children'> {
  /** For assistive technology only. */
  title?: string
  /**
   * Left undefined, cmdk filters and sorts the items itself. Pass false when the caller has
   * already chosen which items to show.
   */
  shouldFilter?: boolean
  className?: string
  children: ReactNode
}

export function CommandDialog({
  title = 'Command menu',
  shouldFilter,
  className,
  children,
  ...props
}: DialogProps) {
  // The box hangs from a fixed top edge, so it grows downwards only as results change. In a window
  // 800 px high it starts at 240 and may be 544 high, which leaves 16 px below. `translate-y-0`
  // undoes only the vertical half of the dialog's centring.
  return (
    <Dialog {...props}>
      <DialogContent
        showCloseButton={false}
        className={cn(
          'top-[30%] max-h-[calc(70%-1rem)] translate-y-0 grid-rows-1 gap-0 overflow-hidden p-0',
          className,
        )}
      >
        <DialogTitle className="sr-only">{title}</DialogTitle>
        {/* Except on a Mac, the vim keys, Control with K, N and J, are the application's own shortcuts. */}
        <Command label={title} shouldFilter={shouldFilter} vimBindings={false}>
          {children}
        </Command>
      </DialogContent>
    </Dialog>
  )
}

export function CommandInput({ className, ...props }: ComponentProps<typeof Primitive.Input>) {
  return (
    <div data-slot="command-input-wrapper" className="flex h-11 shrink-0 items-center gap-2 border-b px-3.5">
      <Search className="size-4 opacity-50" />
      <Primitive.Input
        data-slot="command-input"
        dir="auto"
        className={cn(
          'size-full text-sm outline-none disabled:cursor-not-allowed disabled:opacity-50',
          className,
        )}
        {...props}
      />
    </div>
  )
}

/**
 * `min-h-0` lets the list shrink and scroll in a low window instead of pushing past the dialog's
 * edge. The scroll padding equals the padding, so an item reached by key does not stick to the
 * edge.
 */
export function CommandList({ className, ...props }: ComponentProps<typeof Primitive.List>) {
  return (
    <Primitive.List
      data-slot="command-list"
      className={cn(
        'max-h-96 min-h-0 scroll-py-1.5 overflow-y-auto overflow-x-hidden p-1.5 outline-none',
        className,
      )}
      {...props}
    />
  )
}

export function CommandGroup({ heading, ...props }: ComponentProps<typeof Primitive.Group>) {
  // An absent heading stays falsy, so cmdk draws no empty heading above the group.
  const styled = heading && (
    <div className="px-2 py-1.5 font-medium text-muted-foreground text-xs">{heading}</div>
  )
  return <Primitive.Group data-slot="command-group" heading={styled} {...props} />
}

/**
 * cmdk marks its items with `aria-selected` and `aria-disabled`, so `LIST_ITEM_STATES`, written
 * for Base UI's data attributes, would have no effect here.
 */
export function CommandItem({ className, ...props }: ComponentProps<typeof Primitive.Item>) {
  return (
    <Primitive.Item
      data-slot="command-item"
      className={cn(
        LIST_ITEM,
        'aria-disabled:pointer-events-none aria-disabled:opacity-50 aria-selected:bg-accent',
        className,
      )}
      {...props}
    />
  )
}

export function CommandShortcut({ className, ...props }: ComponentProps<'span'>) {
  return (
    <span
      data-slot="command-shortcut"
      className={cn('ml-auto shrink-0 font-mono text-muted-foreground text-xs tabular-nums', className)}
      {...props}
    />
  )
}
