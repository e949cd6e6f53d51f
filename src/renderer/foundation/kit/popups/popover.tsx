/*
 * Dresses Base UI's popover: a trigger, and a popup that a positioner places in a portal. Open
 * state lives in `Popover`, so the other parts must stand inside it; the title and description
 * label the popup for assistive technology.
 */
import { Popover as Primitive } from '@base-ui/react/popover'
import { cn, type Styled } from '../cn.ts'
import type { Placement } from './popup-look.ts'

export const Popover = Primitive.Root

export function PopoverTrigger(props: Primitive.Trigger.Props) {
  return <Primitive.Trigger data-slot="popover-trigger" {...props} />
}

/**
 * `anchor` places the popup against something other than the trigger; left undefined, the trigger
 * is used.
 */
type ContentProps = Styled<Primitive.Popup.Props> & Pick<Primitive.Positioner.Props, Placement | 'anchor'>

export function PopoverContent({
  side = 'bottom',
  sideOffset = 4,
  align = 'center',
  alignOffset = 0,
  anchor,
  className,
  ...props
}: ContentProps) {
  // Nothing here touches the overlay count, so the browser view stays as it is while a popover is
  // open.
  return (
    <Primitive.Portal>
      <Primitive.Positioner {...{ side, sideOffset, align, alignOffset, anchor }} className="z-50">
        <Primitive.Popup
          data-slot="popover-content"
          className={cn(
            'popup-motion w-72 rounded-lg bg-popover p-3 text-foreground text-sm shadow-md outline-none',
            className,
          )}
          {...props}
        />
      </Primitive.Positioner>
    </Primitive.Portal>
  )
}

export function PopoverTitle({ className, ...props }: Styled<Primitive.Title.Props>) {
  return <Primitive.Title data-slot="popover-title" className={cn('font-medium', className)} {...props} />
}

export function PopoverDescription({ className, ...props }: Styled<Primitive.Description.Props>) {
  return (
    <Primitive.Description
      data-slot="popover-description"
      className={cn('text-muted-foreground text-ui', className)}
      {...props}
    />
  )
}
