/*
 * Shows what model work has cost within a chosen range. The range and its bounds sit together in
 * state; the bounds go into the query, whose figures feed the tiles, the chart and the list of
 * models. While another range loads, the earlier figures stay up, but a failed attempt takes them
 * down. A firstAt of null replaces everything below the range picker with an empty pane.
 */
import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { Gauge } from 'lucide-react'
import { useState } from 'react'
import type { UsageTotals, UsageWindow } from '../../../shared/usage.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { formatMicroUsd } from '../../foundation/format/index.ts'
import { Radio, RadioGroup } from '../../foundation/kit/choices/radio.tsx'
import { SEGMENTED_TRACK, segmentClass } from '../../foundation/kit/choices/segment.tsx'
import { cn } from '../../foundation/kit/cn.ts'
import { EmptyPane } from '../../foundation/kit/feedback/empty-pane.tsx'
import { ErrorBanner } from '../../foundation/kit/feedback/error-banner.tsx'
import { Card, CardHeader } from '../../foundation/kit/sections/card.tsx'
import { SectionScaffold } from '../../foundation/kit/sections/section-scaffold.tsx'
import { procedureQuery } from '../../foundation/link/index.ts'
import { DailyChart } from './daily-chart.tsx'
import { formatTokens } from './usage-figures.ts'
import { USAGE_RANGES, type UsageRange, usageRangeBounds } from './usage-ranges.ts'

const TEXT = COPY.usage

/**
 * The bounds are worked out when a range is chosen and then kept, so they do not move at midnight
 * while the screen is open. Chosen on 27 October, '7d' runs from the start of the 21st up to the
 * start of the 28th.
 */
const choose = (range: UsageRange) => ({ range, bounds: usageRangeBounds(range, Date.now()) })

/** What the model work of all tasks has cost, and who paid. */
export function UsageSection() {
  // Passed as a function, so the clock is read on mount and not on each render.
  const [chosen, setChosen] = useState(() => choose('7d'))
  // failureCount rises with the first failed attempt, while error is set only once the retries
  // have run out. In between, the tiles show dashes and the chart its skeleton.
  const { data, error, failureCount, refetch } = useQuery({
    ...procedureQuery('usage.window', chosen.bounds),
    placeholderData: keepPreviousData,
  })
  // The last figures bridge the moment until the next ones are in. They must not stand in for some that fail to come.
  const usage = failureCount > 0 ? undefined : data

  // The comparison is with null alone: without figures it sees undefined and goes on to the tiles
  // and the chart, which can show that nothing is in yet.
  return (
    <SectionScaffold subtitle={TEXT.subtitle}>
      <RangePicker value={chosen.range} onChange={range => setChosen(choose(range))} />
      {usage?.firstAt === null ? (
        <EmptyPane icon={Gauge} title={TEXT.emptyTitle} detail={TEXT.emptyBody} className="min-h-72" />
      ) : (
        <>
          <dl className="grid grid-cols-3 gap-3">
            <Tile label={TEXT.tileTotal} totals={usage?.total} emphasis />
            <Tile label={TEXT.tileIncluded} totals={usage?.included} />
            <Tile label={TEXT.tileOwnKey} totals={usage?.ownKey} />
          </dl>
          <Card>
            <CardHeader title={TEXT.perDay}>
              {error ? (
                <ErrorBanner title="Usage could not be loaded." detail={error.message} onRetry={refetch} />
              ) : (
                <DailyChart days={usage?.days} />
              )}
            </CardHeader>
          </Card>
          {usage && usage.models.length > 0 && <ByModel models={usage.models} />}
        </>
      )}
    </SectionScaffold>
  )
}

/**
 * Keeps no state of its own: the marked range follows value, and a pick goes back through
 * onChange.
 */
function RangePicker({ value, onChange }: { value: UsageRange; onChange: (range: UsageRange) => void }) {
  return (
    <RadioGroup
      aria-label={TEXT.rangeLabel}
      value={value}
      onValueChange={onChange}
      className={SEGMENTED_TRACK}
    >
      {USAGE_RANGES.map(range => (
        <Radio key={range} value={range} className={segmentClass(range === value)}>
          {TEXT.ranges[range]}
        </Radio>
      ))}
    </RadioGroup>
  )
}

/**
 * Without totals it shows a dash, and an empty line in place of the requests. That line has a
 * fixed height, so the tile does not grow when the figures arrive.
 */
function Tile({ label, totals, emphasis }: { label: string; totals?: UsageTotals; emphasis?: boolean }) {
  return (
    <Card className="divide-y-0 py-4 tabular-nums">
      <dt className="text-muted-foreground text-ui">{label}</dt>
      <dd
        className={cn(
          'mt-1 select-text truncate font-semibold tracking-tight',
          emphasis ? 'text-2xl/8' : 'text-lg/8',
        )}
      >
        {totals ? formatMicroUsd(totals.microUsd) : '—'}
      </dd>
      <dd className="h-4 text-muted-foreground text-xs">{totals && TEXT.requests(totals.requests)}</dd>
    </Card>
  )
}

/**
 * The rows keep the order in which the models come, and the model is the key, so it must not occur
 * twice. Tokens are rounded down: 1,299,999 of them read as 1.2M.
 */
function ByModel({ models }: Pick<UsageWindow, 'models'>) {
  return (
    <Card>
      <CardHeader title={TEXT.byModel} />
      <dl className="select-text divide-y text-ui">
        {models.map(({ model, microUsd, totalTokens }) => (
          <div key={model} className="flex justify-between gap-6 py-3">
            <dt className="truncate">{model}</dt>
            <dd className="shrink-0 text-muted-foreground tabular-nums">
              <span className="font-medium text-foreground">{formatMicroUsd(microUsd)}</span> ·{' '}
              {TEXT.tokens(formatTokens(totalTokens))}
            </dd>
          </div>
        ))}
      </dl>
    </Card>
  )
}
