/*
 * Dresses Base UI's menu. The trigger opens the popup, which is drawn in a portal and placed
 * against the trigger by the positioner; the items inside share their look with the palette
 * through the lists in `popup-look.ts`. Open state, keyboard movement and highlighting belong to
 * Base UI, which reports them as data attributes that the classes answer to.
 */
import { Menu as Primitive } from '@base-ui/react/menu'
import { Check } from 'lucide-react'
import { type ComponentProps, isValidElement, type ReactNode } from 'react'
import { cn, type Styled } from '../cn.ts'
import { NativeSurface } from './native-overlay.tsx'
import { CHECK_SLOT, LIST_ITEM, LIST_ITEM_STATES, LIST_POPUP, type Placement } from './popup-look.ts'

export const DropdownMenu = Primitive.Root

type TriggerProps = Primitive.Trigger.Props & {
  /** Makes the one child the trigger, in place of `render`. */
  asChild?: boolean
}

export function DropdownMenuTrigger({ asChild, children, render, ...props }: TriggerProps) {
  // With `asChild`, the child element itself becomes the trigger and a given `render` is ignored.
  // Plain text or several children are no single element, so they fall back to the ordinary button
  // around them.
  const drawn = asChild && isValidElement(children) ? { render: children } : { render, children }
  return <Primitive.Trigger data-slot="dropdown-menu-trigger" {...drawn} {...props} />
}

/**
 * "transient" adds nothing to the overlay count, so opening a menu does not make the browser view
 * vanish.
 */
function DropdownMenuPortal({ children }: { children: ReactNode }) {
  return (
    <Primitive.Portal data-slot="dropdown-menu-portal">
      <NativeSurface mode="transient">{children}</NativeSurface>
    </Primitive.Portal>
  )
}

/**
 * The four placement options go to the positioner, everything else to the popup.
 */
type ContentProps = Styled<Primitive.Popup.Props> & Pick<Primitive.Positioner.Props, Placement>

export function DropdownMenuContent({
  side = 'bottom',
  sideOffset = 4,
  align = 'start',
  alignOffset = 0,
  className,
  ...props
}: ContentProps) {
  // The menu is as wide as its trigger but, through `LIST_POPUP`, never under 128 px: a 36 px icon
  // button still gets a 128 px menu. A width class from the caller replaces the trigger's width.
  return (
    <DropdownMenuPortal>
      <Primitive.Positioner {...{ side, sideOffset, align, alignOffset }} className="z-50 outline-none">
        <Primitive.Popup
          data-slot="dropdown-menu-content"
          className={cn(LIST_POPUP, 'flex w-(--anchor-width) flex-col gap-px', className)}
          {...props}
        />
      </Primitive.Positioner>
    </DropdownMenuPortal>
  )
}

type ItemProps = Styled<Primitive.Item.Props> & { inset?: boolean; variant?: 'default' | 'destructive' }

/**
 * The destructive classes must follow the shared ones, since `cn` lets the later of two
 * backgrounds or icon colours win. An icon with a `text-` class of its own keeps that colour.
 */
export function DropdownMenuItem({ inset, variant = 'default', className, ...props }: ItemProps) {
  return (
    <Primitive.Item
      data-slot="dropdown-menu-item"
      data-variant={variant}
      className={cn(
        LIST_ITEM,
        LIST_ITEM_STATES,
        inset && 'pl-8',
        variant === 'destructive' && [
          "text-destructive [&_svg:not([class*='text-'])]:text-destructive",
          'data-highlighted:bg-destructive/10 dark:data-highlighted:bg-destructive/20',
        ],
        className,
      )}
      {...props}
    />
  )
}

export function DropdownMenuCheckboxItem({
  className,
  children,
  ...props
}: Styled<Primitive.CheckboxItem.Props>) {
  // The check is positioned absolutely, so the text does not move when it comes and goes. It takes
  // 16 px at 8 px from the edge; the 32 px of padding leave 8 px between it and the text.
  return (
    <Primitive.CheckboxItem
      data-slot="dropdown-menu-checkbox-item"
      className={cn(LIST_ITEM, LIST_ITEM_STATES, 'pr-8', className)}
      {...props}
    >
      {children}
      <Primitive.CheckboxItemIndicator className={CHECK_SLOT}>
        <Check className="size-3.5 text-foreground" />
      </Primitive.CheckboxItemIndicator>
    </Primitive.CheckboxItem>
  )
}

/**
 * A plain `<div>`, so it needs no menu group around it, and it names none either. `inset` lines it
 * up with inset items.
 */
export function DropdownMenuLabel({
  inset,
  className,
  ...props
}: ComponentProps<'div'> & { inset?: boolean }) {
  return (
    <div
      data-slot="dropdown-menu-label"
      className={cn('px-2 py-1.5 font-medium text-sm', inset && 'pl-8', className)}
      {...props}
    />
  )
}
