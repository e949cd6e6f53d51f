import { uptime } from 'node:os'

const start = { time: Date.now(), counted: performance.now(), uptime: uptime() }

/**
 * The time, like `Date.now()`, by a clock that cannot jump: it is set once, when the process starts, and from then on
 * only counts, also while the machine sleeps. For whatever must not end because somebody sets the machine's clock.
 */
export function steadyNow(): number {
  // On Linux the first stands still during sleep; on a Mac the second knows only whole seconds.
  const passed = Math.max(performance.now() - start.counted, 1000 * (uptime() - start.uptime))
  return start.time + Math.floor(passed)
}
