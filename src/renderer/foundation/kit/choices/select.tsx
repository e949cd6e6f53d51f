/*
 * Dresses the parts of the Base UI select in the app's look. The root holds the value and the open
 * state, and the other parts read them from its context, so they work only inside a `Select`.
 * Choosing an item updates the root, and the value shown in the trigger follows. The list itself
 * is drawn through a portal, outside the trigger's own place in the page.
 */
import { Select as Primitive } from '@base-ui/react/select'
import { Check, ChevronDown, ChevronUp } from 'lucide-react'
import { cn, type Styled } from '../cn.ts'
import { CHECK_SLOT, LIST_ITEM, LIST_ITEM_STATES, LIST_POPUP, type Placement } from '../popups/popup-look.ts'

export const Select = Primitive.Root

type TriggerProps = Styled<Primitive.Trigger.Props> & {
  size?: 'default' | 'sm'
  variant?: 'default' | 'ghost'
}

/**
 * The chevron is added after the children, so callers pass only what stands before it.
 */
export function SelectTrigger({
  size = 'default',
  variant = 'default',
  className,
  children,
  ...props
}: TriggerProps) {
  return (
    <Primitive.Trigger
      data-slot="select-trigger"
      className={cn(
        'flex w-fit select-none items-center justify-between gap-1.5 whitespace-nowrap pr-2 pl-2.5 font-medium text-sm',
        'transition-colors hover:bg-accent data-popup-open:bg-accent data-placeholder:text-muted-foreground',
        'disabled:cursor-not-allowed disabled:opacity-50 aria-invalid:ring-3 aria-invalid:ring-destructive/30',
        "[&_svg:not([class*='size-'])]:size-4",
        size === 'sm' ? 'h-7 rounded-sm' : 'h-8 rounded-md',
        variant === 'default' && 'bg-card shadow-raised',
        className,
      )}
      {...props}
    >
      {children}
      <ChevronDown className="size-4 text-muted-foreground" />
    </Primitive.Trigger>
  )
}

/**
 * A flex child does not shrink below its text by default. `min-w-0` lifts that, so a long value is
 * cut with an ellipsis and does not push the chevron out.
 */
export function SelectValue({ className, ...props }: Styled<Primitive.Value.Props>) {
  return <Primitive.Value data-slot="select-value" className={cn('min-w-0 truncate', className)} {...props} />
}

/**
 * The placement props belong to the positioner and the others to the popup, hence the two sources
 * of this type.
 */
type ContentProps = Styled<Primitive.Popup.Props> &
  Pick<Primitive.Positioner.Props, Placement | 'alignItemWithTrigger'>

/**
 * `aria-label` is taken out of the props because it names the inner list, not the popup around it.
 */
export function SelectContent({
  side = 'bottom',
  sideOffset = 4,
  align = 'center',
  alignOffset = 0,
  alignItemWithTrigger = true,
  className,
  children,
  'aria-label': label,
  ...props
}: ContentProps) {
  // The popup is at least as wide as its trigger, and wider than a narrow one.
  // `data-align-trigger` repeats the prop as an attribute so that the class can switch the
  // transition off while the list lies over the trigger.
  return (
    <Primitive.Portal>
      <Primitive.Positioner
        {...{ side, sideOffset, align, alignOffset, alignItemWithTrigger }}
        className="z-50"
      >
        <Primitive.Popup
          data-slot="select-content"
          data-align-trigger={alignItemWithTrigger}
          className={cn(
            LIST_POPUP,
            'relative min-w-[max(--spacing(32),var(--anchor-width))] data-[align-trigger=true]:transition-none',
            className,
          )}
          {...props}
        >
          <SelectScrollUpButton />
          <Primitive.List aria-label={label} className="flex flex-col gap-px outline-none">
            {children}
          </Primitive.List>
          <SelectScrollDownButton />
        </Primitive.Popup>
      </Primitive.Positioner>
    </Primitive.Portal>
  )
}

/**
 * The check sits outside `ItemText`, so it is not part of the item's text, and the indicator
 * renders only for the chosen item.
 */
export function SelectItem({ className, children, ...props }: Styled<Primitive.Item.Props>) {
  return (
    <Primitive.Item
      data-slot="select-item"
      className={cn(LIST_ITEM, LIST_ITEM_STATES, 'pr-8 data-selected:bg-accent', className)}
      {...props}
    >
      <Primitive.ItemText className="flex min-w-0 flex-1 items-center gap-2">{children}</Primitive.ItemText>
      <Primitive.ItemIndicator data-slot="select-item-indicator" className={CHECK_SLOT}>
        <Check className="size-4 text-foreground" />
      </Primitive.ItemIndicator>
    </Primitive.Item>
  )
}

/**
 * Shared by both arrows, which differ only in the edge they stick to. The background and `z-10`
 * keep items that scroll beneath from showing through.
 */
const SCROLL_STRIP = 'left-0 z-10 flex w-full justify-center bg-popover py-1'

function SelectScrollUpButton() {
  return (
    <Primitive.ScrollUpArrow data-slot="select-scroll-up-button" className={cn(SCROLL_STRIP, 'top-0')}>
      <ChevronUp className="size-4" />
    </Primitive.ScrollUpArrow>
  )
}

function SelectScrollDownButton() {
  return (
    <Primitive.ScrollDownArrow data-slot="select-scroll-down-button" className={cn(SCROLL_STRIP, 'bottom-0')}>
      <ChevronDown className="size-4" />
    </Primitive.ScrollDownArrow>
  )
}
