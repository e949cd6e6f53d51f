/*
 * Builds items, turns and mission snapshots for tests from fixed defaults, which the caller's
 * fields replace because they are spread last. A field passed as `undefined` replaces its default
 * as well.
 */
import type { ItemOf, ThreadItem } from '../../shared/daemon/thread-items.ts'
import type { DisplayTurn } from '../../shared/daemon/threads.ts'
import type { MissionSnapshot } from '../../shared/tasks/missions.ts'
import { EMPTY_USAGE } from '../../shared/usage.ts'

/**
 * Raised before use, so the first id is `item-1`. It is not reset between tests, so expect
 * distinct ids, not certain numbers.
 */
let items = 0

/** An item with only the fields that the test is about. */
export const item = <T extends ThreadItem['type']>(type: T, fields: Partial<ItemOf<T>> = {}) =>
  ({ id: `item-${++items}`, turnId: 'turn', createdAt: 0, type, ...fields }) as unknown as ItemOf<T>

export const commentary = (text: string) => item('agentMessage', { phase: 'commentary', text })
export const answer = (text: string) => item('agentMessage', { phase: 'final', text })

export const turn = (fields: Partial<DisplayTurn> = {}): DisplayTurn => ({
  id: 'turn',
  threadId: 'thread',
  status: 'running',
  startedAt: 0,
  usage: EMPTY_USAGE,
  ...fields,
})

export const mission = (fields: Partial<MissionSnapshot> = {}): MissionSnapshot => ({
  state: 'running',
  spendMicroUsd: 400_000,
  spendCapMicroUsd: 5_000_000,
  activeMs: 180_000,
  activeTimeLimitMs: 1_800_000,
  segments: 1,
  lastCheckpoint: null,
  endedAt: null,
  ...fields,
})
