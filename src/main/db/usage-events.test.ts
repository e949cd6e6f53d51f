/*
 * Records usage events into a test database and checks what `usageWindow` adds up from them.
 * Before each test the database is taken anew from the fixture and task `a` is started in it, so
 * that events can name its thread. `use` fills in a whole event, and a test overrides just the
 * fields that it is about.
 */
import { beforeEach, expect, test } from 'vitest'
import { startTestTask, testDatabases } from './databases.fixture.ts'
import type { DbHandle } from './sqlite/handle.ts'
import { recordUsageEvent, type UsageEvent, usageWindow } from './usage-events.ts'

let db: DbHandle
beforeEach(() => {
  const stores = testDatabases()
  db = stores.app
  startTestTask(stores, 'a')
})

const use = (event: Partial<UsageEvent>) =>
  recordUsageEvent(db, {
    at: 1,
    threadId: 'thread of a',
    turnId: 'turn',
    model: 'small',
    inputTokens: 100,
    outputTokens: 50,
    cacheReadInputTokens: 1000,
    cacheCreationInputTokens: 0,
    microUsd: 10,
    source: 'own_key',
    ...event,
  })

test('a window sums what lies in it by payer, local day and model', () => {
  // Months count from 0, so this is 2 March in local time, as the days are grouped by local date.
  const midnight = new Date(2026, 2, 2).getTime()
  const halfHour = 30 * 60_000
  use({ at: midnight - halfHour })
  use({ at: midnight + halfHour, model: 'large', microUsd: 500, source: 'included' })
  use({ at: midnight + halfHour })
  // Lies exactly on the window's end, which is exclusive, so it counts nowhere below.
  use({ at: midnight + 2 * halfHour })
  const ownKey = {
    microUsd: 20,
    inputTokens: 200,
    outputTokens: 100,
    cacheReadInputTokens: 2000,
    cacheCreationInputTokens: 0,
    requests: 2,
  }
  expect(usageWindow(db, midnight - halfHour, midnight + 2 * halfHour)).toMatchObject({
    total: { microUsd: 520, requests: 3 },
    included: { microUsd: 500, requests: 1 },
    ownKey,
    days: [
      { day: '2026-03-01', microUsd: 10, totalTokens: 150 },
      { day: '2026-03-02', microUsd: 510, totalTokens: 300 },
    ],
    models: [
      { model: 'large', microUsd: 500, totalTokens: 150, requests: 1 },
      { model: 'small', microUsd: 20, totalTokens: 300, requests: 2 },
    ],
  })
  // The window is empty, yet `firstAt` looks at the whole table.
  expect(usageWindow(db, 0, 1)).toMatchObject({
    total: { requests: 0 },
    days: [],
    models: [],
    firstAt: midnight - halfHour,
  })
})

test('a count that is no count is stored as 0', () => {
  use({ inputTokens: -5, outputTokens: 12.9, cacheReadInputTokens: Number.NaN })
  expect(usageWindow(db, 0, 2).total).toMatchObject({
    inputTokens: 0,
    outputTokens: 12,
    cacheReadInputTokens: 0,
  })
})
