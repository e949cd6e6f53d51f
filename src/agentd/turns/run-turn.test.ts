import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ExecutionConfig } from '../../shared/threads.ts'
import { EMPTY_USAGE } from '../../shared/usage.ts'
import type { RunningTurn } from '../contracts.ts'
import { threadFixture } from '../thread.fixture.ts'
import { runTurn } from './run-turn.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }))
afterEach(() => void vi.useRealTimers())

const cases: [string, Partial<ExecutionConfig>, object, string][] = [
  ['task', {}, { status: 'failed', error: 'The turn stopped at its 10-minute safety limit.' }, 'error'],
  [
    'mission',
    { mission: { spendCapMicroUsd: null, activeTimeLimitMs: 3_600_000 } },
    {
      status: 'interrupted',
      endCause: 'safety_limit',
      error: 'This segment reached its safety boundary. The Mission will continue if its limits allow.',
    },
    'idle',
  ],
]
test.each(cases)('after ten minutes the turn of a %s is over', async (_, config, ending, status) => {
  const { state, turn, store, remove } = threadFixture(config)
  onTestFinished(remove)
  const running: RunningTurn = {
    turnId: turn.id,
    controller: new AbortController(),
    done: Promise.resolve(),
    steering: [],
    acceptingSteer: true,
  }
  const active = new Map([['thread', running]])
  const services = {
    async work({ signal }: { signal: AbortSignal }) {
      vi.advanceTimersByTime(10 * 60_000 - 1)
      expect(running.acceptingSteer).toBe(true)
      vi.advanceTimersByTime(1)
      expect([running.acceptingSteer, signal.aborted]).toEqual([false, true])
      return EMPTY_USAGE
    },
    recovered: Promise.resolve(),
    undo: () => Promise.reject(new Error('There is nothing to undo.')),
    active,
    insistentStore: store,
  }
  await runTurn(services, { state, turn, input: [], context: {}, running })
  expect(state.turns.get(turn.id)).toMatchObject(ending)
  expect([state.thread.status, active.size]).toEqual([status, 0])
})
