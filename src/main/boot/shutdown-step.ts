import { within } from '../../node/within.ts'
import { createLogger, MAIN_EVENTS } from '../log/index.ts'

export interface ShutdownStep {
  name: string
  work: () => unknown
  /** How long the step is waited for. It is not cancelled then: the next step simply begins. */
  budgetMs?: number
}

const log = createLogger('main')

/** Runs one step; a failure must not keep the next from running. */
export async function runStep({ name: step, work, budgetMs }: ShutdownStep): Promise<void> {
  const startedAt = Date.now()
  const running = async () => {
    await work()
    return true
  }
  try {
    const done = budgetMs === undefined ? await running() : await within(budgetMs, running())
    if (done) log.timing(MAIN_EVENTS.shutdownStep, startedAt, { step })
    else log.error(MAIN_EVENTS.shutdownStep, undefined, { step, budgetMs })
  } catch (error) {
    log.error(MAIN_EVENTS.shutdownStep, error, { step })
  }
}
