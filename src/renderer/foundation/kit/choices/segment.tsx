import type { ComponentProps, KeyboardEvent } from 'react'
import { cn } from '../cn.ts'

/** A pill-shaped row of choices, be they tabs, buttons or links. */
export const SEGMENTED_TRACK = 'inline-flex w-fit shrink-0 items-center rounded-full bg-muted p-0.5'

/** The classes of one choice on a `SEGMENTED_TRACK`. */
export const segmentClass = (active: boolean): string =>
  cn(
    'inline-flex h-7 shrink-0 items-center gap-1.5 whitespace-nowrap rounded-full px-3 font-medium text-ui',
    'transition-[color] disabled:pointer-events-none disabled:opacity-60 [&_svg]:size-3.5',
    // Or the chosen neighbour would be painted over the ring.
    'focus-visible:relative',
    active ? 'bg-segment text-foreground shadow-raised' : 'text-muted-foreground hover:text-foreground',
  )

interface SegmentProps extends Omit<ComponentProps<'button'>, 'onSelect'> {
  active: boolean
  onSelect: () => void
  /** The id of the panel that the tab shows. */
  controls?: string
  /** Its name for assistive technology, where the content is not enough. */
  label?: string
}

/** One tab of a row with the role "tablist", whose key handler is `moveSegmentFocus`. */
export function Segment({ active, onSelect, controls, label, className, ...props }: SegmentProps) {
  return (
    <button
      type="button"
      role="tab"
      data-slot="segment"
      aria-selected={active}
      aria-controls={controls}
      aria-label={label}
      tabIndex={active ? 0 : -1}
      onClick={() => onSelect()}
      className={cn(segmentClass(active), 'disabled:pointer-events-auto disabled:cursor-wait', className)}
      {...props}
    />
  )
}

const STEPS: Record<string, number> = { ArrowRight: 1, ArrowLeft: -1 }

/** Left and Right go round the enabled tabs of a row, and the selection follows the focus. */
export function moveSegmentFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = STEPS[event.key]
  if (!step) return
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]:not(:disabled)')]
  const position = tabs.findIndex(tab => tab.matches(':focus'))
  if (position < 0) return
  event.preventDefault()
  const next = tabs[(position + step + tabs.length) % tabs.length]
  next?.focus()
  next?.click()
}
