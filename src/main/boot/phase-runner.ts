import { createLogger, MAIN_EVENTS } from '../log/index.ts'
import type { BootFailureCode } from '../recovery/index.ts'

export type BootPhase =
  | 'resolve-paths'
  | 'logging'
  | 'settings'
  | 'db-open'
  | 'db-migrate'
  | 'ipc-install'
  | 'protocol-register'
  | 'window-create'
  | 'window-ready-to-show'
  | 'agentd-spawn'
  | 'ready'

const log = createLogger('boot')

/** A start that stopped: where, and what the person is told of it. */
export class BootFailure extends Error {
  override readonly name = 'BootFailure'
  readonly phase: BootPhase
  readonly code: BootFailureCode

  constructor(phase: BootPhase, code: BootFailureCode, cause: unknown) {
    super(`boot failed at ${phase} (${code})`, { cause })
    this.phase = phase
    this.code = code
  }
}

/** Runs the phases of a start one after the other, each timed and logged. */
export class PhaseRunner {
  readonly timings: { phase: BootPhase; ms: number }[] = []
  lastPhase: BootPhase = 'resolve-paths'

  /** For what the application cannot do without. */
  async run<T>(phase: BootPhase, code: BootFailureCode, work: () => T | Promise<T>): Promise<T> {
    this.lastPhase = phase
    log.debug(MAIN_EVENTS.bootPhaseStart, { phase })
    const startedAt = performance.now()
    try {
      const result = await work()
      log.info(MAIN_EVENTS.bootPhaseOk, { phase, ms: this.#time(phase, startedAt) })
      return result
    } catch (error) {
      log.error(MAIN_EVENTS.bootPhaseFailed, error, { phase, code, ms: this.#time(phase, startedAt) })
      throw error instanceof BootFailure ? error : new BootFailure(phase, code, error)
    }
  }

  /** For what it can start without; answers whether it worked. */
  async optional(phase: BootPhase, work: () => Promise<void>): Promise<boolean> {
    const startedAt = performance.now()
    try {
      await work()
      log.info(MAIN_EVENTS.bootPhaseOk, { phase, ms: this.#time(phase, startedAt), optional: true })
      return true
    } catch (error) {
      const ms = this.#time(phase, startedAt)
      log.error(MAIN_EVENTS.bootPhaseFailed, error, { phase, ms, optional: true, fatal: false })
      return false
    }
  }

  #time(phase: BootPhase, startedAt: number): number {
    const ms = Math.round(performance.now() - startedAt)
    this.timings.push({ phase, ms })
    return ms
  }
}
