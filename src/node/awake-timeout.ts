const LONGEST_STEP_MS = 5000

export interface AwakeTimeout {
  restart(): void
  cancel(): void
  /** How many milliseconds are left, to a few seconds. */
  left(): number
}

/**
 * A time-out that counts only the time in which this process ran. After the machine has slept, an ordinary one may be
 * overdue, and would fire before anybody has read what arrived in the meantime. This one goes in short steps, and a
 * step that took far too long does not count.
 */
export function awakeTimeout(
  ms: number,
  onTimeout: () => void,
  clock = () => performance.now(),
): AwakeTimeout {
  const steps = Math.ceil(ms / LONGEST_STEP_MS)
  const step = ms / steps
  let left = steps
  let begun = clock()
  const next = () => {
    begun = clock()
    timer.refresh()
  }
  const timer = setTimeout(() => {
    if (clock() - begun < step + LONGEST_STEP_MS) left--
    if (left > 0) next()
    else onTimeout()
  }, step).unref()
  return {
    restart() {
      left = steps
      next()
    },
    cancel: () => clearTimeout(timer),
    left: () => left * step,
  }
}
