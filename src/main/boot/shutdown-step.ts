import { createLogger, MAIN_EVENTS } from '../log/index.ts'

export interface ShutdownStep {
  name: string
  work: () => unknown
  /** After this the next step begins, and this one goes on beside it. */
  budgetMs?: number
}

export const TIMED_OUT = Symbol('timed out')

const log = createLogger('main')

/** Runs one step; a failure must not keep the next from running. */
export async function runStep({ name: step, work, budgetMs }: ShutdownStep): Promise<void> {
  const startedAt = Date.now()
  try {
    const result = budgetMs === undefined ? await work() : await within(budgetMs, work)
    if (result === TIMED_OUT) log.error(MAIN_EVENTS.shutdownStep, undefined, { step, budgetMs })
    else log.timing(MAIN_EVENTS.shutdownStep, startedAt, { step })
  } catch (error) {
    log.error(MAIN_EVENTS.shutdownStep, error, { step })
  }
}

export async function within<T>(budgetMs: number, work: () => T): Promise<Awaited<T> | typeof TIMED_OUT> {
  let timer: NodeJS.Timeout | undefined
  const timeOut = new Promise<typeof TIMED_OUT>(resolve => {
    timer = setTimeout(resolve, budgetMs, TIMED_OUT)
  })
  try {
    return await Promise.race([work(), timeOut])
  } finally {
    clearTimeout(timer)
  }
}
