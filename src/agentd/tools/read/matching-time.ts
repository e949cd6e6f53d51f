import { createContext, Script } from 'node:vm'

/**
 * Matching a pattern blocks the daemon for all tasks, so there is a limit on each stretch of it and one on their sum.
 */
const LONGEST_STRETCH_MS = 500
const ALL_STRETCHES_MS = 10_000

export class MatchingTimeError extends Error {
  override readonly name = 'MatchingTimeError'
}

// Only code that runs through `node:vm` can be timed out in the middle of a regular expression.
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
      // The search's other pending jobs then fail at once.
      left = 0
      throw new MatchingTimeError('The pattern takes too long to match.')
    } finally {
      context.job = undefined
      left -= performance.now() - startedAt
    }
  }
}
