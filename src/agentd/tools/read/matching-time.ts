import { createContext, Script } from 'node:vm'

/** All tasks wait while a pattern is matched, so one stretch of it is short, and all of them together bounded. */
const LONGEST_STRETCH_MS = 500
const ALL_STRETCHES_MS = 10_000

export class MatchingTimeError extends Error {
  override readonly name = 'MatchingTimeError'
}

// Only code that was started this way can be stopped while a regular expression holds it.
const context = createContext({ job: undefined })
const script = new Script('job()')

/** Runs one search's matching, stretch by stretch, and throws once a pattern takes too long. */
export function matchingTime(): <T>(job: () => T) => T {
  let left = ALL_STRETCHES_MS
  return job => {
    const startedAt = performance.now()
    context.job = job
    try {
      const timeout = Math.ceil(Math.min(LONGEST_STRETCH_MS, Math.max(1, left)))
      return script.runInContext(context, { timeout })
    } catch (error) {
      const isLate = (error as NodeJS.ErrnoException).code === 'ERR_SCRIPT_EXECUTION_TIMEOUT'
      // On a line of some megabytes a pattern can run out of stack before it runs out of time.
      if (!isLate && !(error instanceof RangeError)) throw error
      // What else is still under way for this search gets no time of its own.
      left = 0
      throw new MatchingTimeError('The pattern takes too long to match.')
    } finally {
      context.job = undefined
      left -= performance.now() - startedAt
    }
  }
}
