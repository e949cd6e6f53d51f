/*
 * Stores the usage of each model answer as one row and sums the rows of a time window for display.
 * Counts are cleaned on the way in, so the queries can add them up without looking at them again.
 * A window is read by three queries over the same condition: by payer, by local day and by model.
 * The overall total is not queried but added up from the two payers.
 */
import { now, uuidv7 } from '../../shared/identifiers.ts'
import { NOTHING_USED, type UsageTotals, type UsageWindow } from '../../shared/usage.ts'
import { optInt, reqInt, reqText } from './sqlite/columns.ts'
import type { DbHandle, Row } from './sqlite/handle.ts'
import { insertRow } from './sqlite/write-row.ts'

/** One priced answer of a model: counts, cost and time, never a prompt or an answer. */
export interface UsageEvent {
  /**
   * In milliseconds since the Unix epoch; the query for the days divides by 1000 before it forms a
   * date.
   */
  at: number
  threadId: string
  turnId: string
  model: string
  inputTokens: number
  outputTokens: number
  /**
   * Cached tokens are summed by payer but stay out of `totalTokens`: 100 in, 50 out and 1000 read
   * from the cache give 150.
   */
  cacheReadInputTokens: number
  cacheCreationInputTokens: number
  microUsd: number
  /** Whose money: the account's allowance, or the person's own provider key. */
  source: 'included' | 'own_key'
}

export function recordUsageEvent(db: DbHandle, event: UsageEvent): void {
  // The id carries the time of recording, which may differ from `at`; windows go by `at` alone.
  insertRow(db, 'usage_events', {
    id: uuidv7(now()),
    at: Math.trunc(event.at),
    thread_id: event.threadId,
    turn_id: event.turnId,
    model: event.model,
    input_tokens: nonNegative(event.inputTokens),
    output_tokens: nonNegative(event.outputTokens),
    cache_read_input_tokens: nonNegative(event.cacheReadInputTokens),
    cache_creation_input_tokens: nonNegative(event.cacheCreationInputTokens),
    micro_usd: nonNegative(event.microUsd),
    source: event.source,
  })
}

/**
 * NaN and the infinities become 0, as does a negative count; fractions are cut off, so 12.9
 * becomes 12.
 */
const nonNegative = (count: number): number => (Number.isFinite(count) ? Math.max(0, Math.trunc(count)) : 0)

/**
 * Half open, so that adjoining windows count an event on their border once. Its two placeholders
 * take `from` and `to`, in this order.
 */
const IN_WINDOW = 'FROM usage_events WHERE at >= ? AND at < ?'

/** What was used from `from` up to, but not including, `to`. */
export function usageWindow(db: DbHandle, from: number, to: number): UsageWindow {
  // Grouping gives no row for a payer without events, so no sum over nothing, which would be NULL,
  // has to be read.
  const sources = new Map(
    db
      .all(
        `SELECT source, sum(micro_usd) AS micro_usd, sum(input_tokens) AS input_tokens,
           sum(output_tokens) AS output_tokens, sum(cache_read_input_tokens) AS cache_read_input_tokens,
           sum(cache_creation_input_tokens) AS cache_creation_input_tokens, count(*) AS requests
         ${IN_WINDOW} GROUP BY source`,
        from,
        to,
      )
      .map(row => [reqText(row, 'source'), totalsOf(row)]),
  )
  const included = sources.get('included') ?? NOTHING_USED
  const ownKey = sources.get('own_key') ?? NOTHING_USED
  // The date is formed in the local time zone of the process. Days without usage have no row, and
  // ISO dates sort by time as text.
  const days = db.all(
    `SELECT date(at / 1000, 'unixepoch', 'localtime') AS day, sum(micro_usd) AS micro_usd,
       sum(input_tokens + output_tokens) AS tokens
     ${IN_WINDOW} GROUP BY day ORDER BY day`,
    from,
    to,
  )
  // The costliest model comes first; among equal costs the order is not fixed.
  const models = db.all(
    `SELECT model, sum(micro_usd) AS micro_usd, sum(input_tokens + output_tokens) AS tokens, count(*) AS requests
     ${IN_WINDOW} GROUP BY model ORDER BY sum(micro_usd) DESC`,
    from,
    to,
  )
  return {
    from,
    to,
    total: addTotals(included, ownKey),
    included,
    ownKey,
    days: days.map(row => ({
      day: reqText(row, 'day'),
      microUsd: reqInt(row, 'micro_usd'),
      totalTokens: reqInt(row, 'tokens'),
    })),
    models: models.map(row => ({
      model: reqText(row, 'model'),
      microUsd: reqInt(row, 'micro_usd'),
      totalTokens: reqInt(row, 'tokens'),
      requests: reqInt(row, 'requests'),
    })),
    firstAt: firstUsageAt(db),
  }
}

/**
 * Goes over all events, whatever the window. On an empty table `min` still yields a row, with NULL
 * in it.
 */
const firstUsageAt = (db: DbHandle): number | null =>
  optInt(db.prepare('SELECT min(at) AS at FROM usage_events').get() ?? {}, 'at')

const totalsOf = (row: Row): UsageTotals => ({
  microUsd: reqInt(row, 'micro_usd'),
  inputTokens: reqInt(row, 'input_tokens'),
  outputTokens: reqInt(row, 'output_tokens'),
  cacheReadInputTokens: reqInt(row, 'cache_read_input_tokens'),
  cacheCreationInputTokens: reqInt(row, 'cache_creation_input_tokens'),
  requests: reqInt(row, 'requests'),
})

const addTotals = (a: UsageTotals, b: UsageTotals): UsageTotals => ({
  microUsd: a.microUsd + b.microUsd,
  inputTokens: a.inputTokens + b.inputTokens,
  outputTokens: a.outputTokens + b.outputTokens,
  cacheReadInputTokens: a.cacheReadInputTokens + b.cacheReadInputTokens,
  cacheCreationInputTokens: a.cacheCreationInputTokens + b.cacheCreationInputTokens,
  requests: a.requests + b.requests,
})
