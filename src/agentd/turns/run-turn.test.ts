import { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ExecutionConfig } from '../../shared/daemon/threads.ts'
import { EMPTY_USAGE } from '../../shared/usage.ts'
import type { RunningTurn } from '../contracts.ts'
import { threadFixture } from '../thread.fixture.ts'
import { runTurn } from './run-turn.ts'

// setImmediate stays real: runTurn awaits one before the work starts, and the clock is only
// advanced inside the work, so a faked one would never fire.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }))
afterEach(() => void vi.useRealTimers())

const mission = { spendCapMicroUsd: null, activeTimeLimitMs: 3_600_000 }
const failed = { status: 'failed', error: 'The turn stopped at its 10-minute safety limit.' }

/**
 * The two flags are not configuration: the test takes them out and passes the rest to the thread.
 */
type Given = Partial<ExecutionConfig> & { awaitsPerson?: true; missionHasEnded?: true }
/**
 * Each row is a name, the setup, the fields expected on the turn, and the thread's status. Only a
 * failed turn leaves the thread in error. A mission that has ended is treated as an ordinary task,
 * although its configuration is still there.
 */
const cases: [string, Given, object, string][] = [
  ['task', {}, failed, 'error'],
  ['task that goes on after its mission', { mission, missionHasEnded: true }, failed, 'error'],
  [
    'mission',
    { mission },
    {
      status: 'interrupted',
      endCause: 'safety_limit',
      error: 'This segment reached its safety boundary. The Mission will continue if its limits allow.',
    },
    'idle',
  ],
  [
    'task that asks the person',
    { awaitsPerson: true },
    {
      status: 'interrupted',
      endCause: 'approval_held',
      error: 'This turn stopped at a question that is waiting for you.',
    },
    'idle',
  ],
]
test.each(cases)('after ten minutes the turn of a %s is over', async (_, given, ending, status) => {
  const { awaitsPerson = false, missionHasEnded, ...config } = given
  const { state, turn, running, services } = aTurn(config)
  running.awaitsPerson = awaitsPerson
  const work = async ({ signal }: { signal: AbortSignal }) => {
    // At 599,999 ms the turn still takes steering. One millisecond later it refuses it and the
    // signal fires, both in the same timer callback.
    vi.advanceTimersByTime(10 * 60_000 - 1)
    expect(running.acceptingSteer).toBe(true)
    vi.advanceTimersByTime(1)
    expect([running.acceptingSteer, signal.aborted]).toEqual([false, true])
    // The work returns normally here, yet the turn does not complete, since runTurn checks the
    // signal once more afterwards.
    return EMPTY_USAGE
  }
  await runTurn({ ...services, work }, { state, turn, input: [], context: {}, running, missionHasEnded })
  expect(state.turns.get(turn.id)).toMatchObject(ending)
  expect([state.thread.status, services.active.size]).toEqual([status, 0])
})

test('what the person allows late has ten minutes of its own', async () => {
  const { state, turn, running, services } = aTurn()
  const work = async ({ signal }: { signal: AbortSignal }) => {
    vi.advanceTimersByTime(9 * 60_000)
    // runTurn sets this before it calls the work. Without the restart the turn would end after one
    // more minute; with it, the signal fires 19 minutes after the start.
    running.restartDeadline?.()
    vi.advanceTimersByTime(10 * 60_000 - 1)
    expect(signal.aborted).toBe(false)
    vi.advanceTimersByTime(1)
    expect(signal.aborted).toBe(true)
    return EMPTY_USAGE
  }
  await runTurn({ ...services, work }, { state, turn, input: [], context: {}, running })
  expect(state.turns.get(turn.id)).toMatchObject(failed)
})

test('no turn works on files that an earlier daemon has left half-changed', async () => {
  const { state, turn, running, services } = aTurn()
  const order: string[] = []
  // Takes two rounds of the event loop, because runTurn waits one round by itself. Work that did
  // not wait for the recovery would therefore come first in the order.
  const recoveryReady = setImmediate()
    .then(() => setImmediate())
    .then(() => order.push('recovered'))
  const work = async () => {
    order.push('worked')
    return EMPTY_USAGE
  }
  await runTurn({ ...services, work, recoveryReady }, { state, turn, input: [], context: {}, running })
  expect(order).toEqual(['recovered', 'worked'])
})

function aTurn(config?: Partial<ExecutionConfig>) {
  const { state, turn, store, remove } = threadFixture(config)
  onTestFinished(remove)
  const running: RunningTurn = {
    turnId: turn.id,
    controller: new AbortController(),
    done: Promise.resolve(),
    steering: [],
    acceptingSteer: true,
    awaitsPerson: false,
  }
  const services = {
    recoveryReady: Promise.resolve(),
    // Reached only for a turn with leftover file changes, where a rejection counts as a refusal
    // and does not end the turn.
    undo: () => Promise.reject(new Error('There is nothing to undo.')),
    active: new Map([['thread', running]]),
    insistentStore: store,
  }
  return { state, turn, running, services }
}
