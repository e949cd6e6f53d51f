/*
 * Shows a small hint next to a control. `IconTooltip` is the ready-made form: it makes the given
 * control the trigger and puts a label, and perhaps a shortcut, in the popup. The other parts
 * serve callers who need different content, and a `TooltipProvider` around them sets the delay
 * they share.
 */
import { Tooltip as Primitive } from '@base-ui/react/tooltip'
import type { ReactElement } from 'react'
import { cn, type Styled } from '../cn.ts'
import type { Placement } from './popup-look.ts'

const TOOLTIP_OPEN_DELAY = 200

/**
 * The default replaces only undefined, so a `delay` of 0 is kept and opens the hint at once.
 */
export function TooltipProvider({ delay = TOOLTIP_OPEN_DELAY, ...props }: Primitive.Provider.Props) {
  return <Primitive.Provider delay={delay} {...props} />
}

export const Tooltip = Primitive.Root

export function TooltipTrigger(props: Primitive.Trigger.Props) {
  return <Primitive.Trigger data-slot="tooltip-trigger" {...props} />
}

type ContentProps = Styled<Primitive.Popup.Props> & Pick<Primitive.Positioner.Props, Placement>

/**
 * Placement goes to the positioner, and the rest, children included, to the popup. An undefined
 * `side`, as `IconTooltip` may pass, becomes "top".
 */
export function TooltipContent({
  side = 'top',
  sideOffset = 4,
  align = 'center',
  alignOffset = 0,
  className,
  ...props
}: ContentProps) {
  return (
    <Primitive.Portal>
      <Primitive.Positioner {...{ side, sideOffset, align, alignOffset }} className="z-50">
        <Primitive.Popup
          data-slot="tooltip-content"
          className={cn(
            'popup-motion popup-slide wrap-anywhere flex w-fit max-w-80 items-center gap-2',
            'rounded-sm bg-foreground px-2 py-1 text-background text-xs',
            className,
          )}
          {...props}
        />
      </Primitive.Positioner>
    </Primitive.Portal>
  )
}

interface IconTooltipProps {
  label: string
  /** The control's shortcut, such as "⌘K". */
  keys?: string
  side?: ContentProps['side']
  /** The control. It still needs a name of its own for assistive technology. */
  children: ReactElement
}

/**
 * `render` merges the trigger's props into the control instead of wrapping it in a second button,
 * so the control must pass on the props and ref it gets.
 */
export function IconTooltip({ label, keys, side, children }: IconTooltipProps) {
  return (
    <Tooltip>
      <TooltipTrigger render={children} />
      <TooltipContent side={side}>
        {label}
        {keys && <span className="whitespace-nowrap font-mono text-2xs text-background/70">{keys}</span>}
      </TooltipContent>
    </Tooltip>
  )
}
