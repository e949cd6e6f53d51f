import type { Power, PowerEvents } from '../contract.ts'
import { Emitter } from '../emitter.ts'

const tickMs = 2000
const asleepFromMs = 10_000

/**
 * Tells of the machine's sleep at its waking: a timer that comes late by far was not running meanwhile.
 * A stopped process counts as asleep too.
 */
export function watchPower(): Power {
  const power = new Emitter<PowerEvents>()
  let last = Date.now()
  setInterval(() => {
    const now = Date.now()
    if (now - last > asleepFromMs) {
      power.raise('suspend', { at: last })
      power.raise('resume', { at: now })
    }
    last = now
  }, tickMs).unref()
  return power
}
