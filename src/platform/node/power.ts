import { steadyNow } from '../../node/steady-time.ts'
import type { Power, PowerEvents } from '../contract.ts'
import { Emitter } from '../emitter.ts'

const TICK_MS = 2000
const MIN_SLEEP_MS = 10_000

/**
 * Detects that the machine has slept: a timer that fires far too late was not running in between. So `suspend` and
 * `resume` are both raised on waking. A stopped process counts as asleep too, but not a clock that was set.
 */
export function watchPower(clock = steadyNow): Power {
  const power = new Emitter<PowerEvents>()
  let last = clock()
  setInterval(() => {
    const now = clock()
    if (now - last > MIN_SLEEP_MS) {
      power.raise('suspend', { at: last })
      power.raise('resume', { at: now })
    }
    last = now
  }, TICK_MS).unref()
  return power
}
