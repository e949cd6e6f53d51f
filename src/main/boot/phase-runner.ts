import { createLogger, MAIN_EVENTS } from '../log/index.ts'
import type { BootFailureCode, BootLedger } from '../recovery/index.ts'

/** In the order in which they run. */
export type BootPhase =
  | 'check-node'
  | 'resolve-paths'
  | 'logging'
  | 'boot-ledger'
  | 'settings'
  | 'db-open'
  | 'db-migrate'
  | 'ipc-install'
  | 'protocol-register'
  | 'window-create'
  | 'window-ready-to-show'
  | 'agentd-spawn'
  | 'updater-start'
  | 'ready'

const log = createLogger('boot')

/** A start that stopped: where, and what the person is told of it. */
export class BootFailure extends Error {
  override readonly name = 'BootFailure'
  readonly phase: BootPhase
  readonly code: BootFailureCode
  /** Whether the application can go on with databases that are only read from. */
  readonly degradable: boolean

  constructor(phase: BootPhase, code: BootFailureCode, cause: unknown, degradable = false) {
    super(`boot failed at ${phase} (${code})`, { cause })
    this.phase = phase
    this.code = code
    this.degradable = degradable
  }
}

/** Runs the phases of a start one after the other, each timed and logged. */
export class PhaseRunner {
  lastPhase: BootPhase = 'check-node'
  /** Set by the "boot-ledger" phase, for the recovery dialog of a later failure. */
  ledger: BootLedger | undefined

  /** Runs a phase that the application cannot do without; a failure is thrown as a `BootFailure`. */
  async run<T>(
    phase: BootPhase,
    code: BootFailureCode,
    work: () => T | Promise<T>,
    { degradable = false } = {},
  ): Promise<T> {
    this.lastPhase = phase
    log.debug(MAIN_EVENTS.bootPhaseStart, { phase })
    const startedAt = performance.now()
    try {
      const result = await work()
      log.info(MAIN_EVENTS.bootPhaseOk, { phase, ms: msSince(startedAt) })
      return result
    } catch (error) {
      const failure = error instanceof BootFailure ? error : new BootFailure(phase, code, error, degradable)
      log.error(MAIN_EVENTS.bootPhaseFailed, error, { phase, code: failure.code, ms: msSince(startedAt) })
      throw failure
    }
  }

  /** Runs a phase whose failure is only logged; returns whether it worked. */
  async optional(phase: BootPhase, work: () => unknown): Promise<boolean> {
    const startedAt = performance.now()
    try {
      await work()
      log.info(MAIN_EVENTS.bootPhaseOk, { phase, ms: msSince(startedAt), optional: true })
      return true
    } catch (error) {
      const ms = msSince(startedAt)
      log.error(MAIN_EVENTS.bootPhaseFailed, error, { phase, ms, optional: true, fatal: false })
      return false
    }
  }
}

const msSince = (startedAt: number): number => Math.round(performance.now() - startedAt)
