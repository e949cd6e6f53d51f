/*
 * Draws daily spending as a row of bars, scaled to the dearest day. It first settles the cases
 * without a chart, missing figures and a range that cost nothing, and then lays out one column for
 * each day it was given.
 */
import type { UsageWindow } from '../../../shared/usage.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { formatMicroUsd } from '../../foundation/format/index.ts'
import { Skeleton } from '../../foundation/kit/feedback/skeleton.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../foundation/kit/popups/tooltip.tsx'
import { barPercent, shortDay } from './usage-figures.ts'

const TEXT = COPY.usage

/** A bar for each day that cost something. Each tells its figure on hover, on focus and to a screen reader. */
export function DailyChart({ days }: { days?: UsageWindow['days'] }) {
  // Undefined stands for figures that are not there yet; an empty list goes on to the text below.
  // Both placeholders have the same height, so the card does not jump from one to the other.
  if (!days) return <Skeleton variant="pulse" className="h-38" />
  // Without the leading zero an empty list would give -Infinity, pass the check below and draw an
  // empty chart.
  const peak = Math.max(0, ...days.map(day => day.microUsd))
  // Past this check the peak is above zero, as barPercent needs it for its divisor.
  if (peak === 0) {
    return <p className="grid h-38 place-items-center text-muted-foreground text-ui">{TEXT.noSpendInRange}</p>
  }

  return (
    <ol aria-label={TEXT.chartLabel} className="flex">
      {days.map(({ day, microUsd }) => {
        // One string names the bar for screen readers and fills the tooltip, so both tell the
        // same. With a peak of 1000, an amount of 505 gives a bar of 51 percent, and an amount of
        // 1 the least height of 2.
        const figure = `${day} · ${formatMicroUsd(microUsd)}`
        return (
          <li key={day} className="group @container flex min-w-0 flex-1 flex-col items-center">
            <Tooltip>
              <TooltipTrigger
                aria-label={figure}
                closeOnClick={false}
                className="flex h-32 w-full cursor-default items-end justify-center rounded-sm"
              >
                <span
                  className="w-2/3 max-w-12 rounded-t-sm bg-primary/75 transition-colors group-hover:bg-primary"
                  style={{ height: `${barPercent(microUsd, peak)}%` }}
                />
              </TooltipTrigger>
              <TooltipContent className="tabular-nums">{figure}</TooltipContent>
            </Tooltip>
            {/* Where a column is too narrow for its label, the label is turned on its side. */}
            <span aria-hidden className="w-full border-t pt-1.5 text-center text-2xs text-muted-foreground">
              <span className="inline-block whitespace-nowrap @max-[44px]:rotate-180 @max-[44px]:[writing-mode:vertical-rl]">
                {shortDay(day)}
              </span>
            </span>
          </li>
        )
      })}
    </ol>
  )
}
