import { readFileSync } from 'node:fs'
import { replaceFileSync } from '../../node/replace-file.ts'
import { createLogger, MAIN_EVENTS } from '../log/index.ts'

export interface BootLedgerState {
  version: string
  /** Starts of this version, since its last good one, that did not reach the end of the boot. */
  consecutiveFailures: number
  lastGoodVersion: string | null
  /** 0 before the first. */
  lastAttemptAt: number
  /** Versions the person turned away from, oldest first. */
  badVersions: string[]
}

const BOOT_LOOP_THRESHOLD = 3
const MAX_BAD_VERSIONS = 10

const log = createLogger('recovery')

/** Counts the starts that came to nothing, so that one which can never succeed stops trying. */
export class BootLedger {
  readonly #file: string
  #state: BootLedgerState
  #attempting = false

  private constructor(file: string, state: BootLedgerState) {
    this.#file = file
    this.#state = state
  }

  /** Never fails. A new version starts without the failures of the old one. */
  static open(file: string, currentVersion: string): BootLedger {
    const state = normalize(readLedger(file), currentVersion)
    const carriedOver = { ...state, version: currentVersion, consecutiveFailures: 0 }
    return new BootLedger(file, state.version === currentVersion ? state : carriedOver)
  }

  get snapshot(): Readonly<BootLedgerState> {
    return this.#state
  }

  get inBootLoop(): boolean {
    return this.#state.consecutiveFailures >= BOOT_LOOP_THRESHOLD
  }

  /** Counts this start as failed until it has shown otherwise: a crash gets no chance to write anything. */
  beginAttempt(): void {
    this.#attempting = true
    const consecutiveFailures = this.#state.consecutiveFailures + 1
    this.#write({ consecutiveFailures, lastAttemptAt: Date.now() })
  }

  /** This start has gone wrong, and stays counted however it ends. */
  confirmFailure(): void {
    this.#attempting = false
  }

  /** Takes this start out of the count, as when the person quits it, unless it was confirmed as a failure. */
  withdrawAttempt(): void {
    if (!this.#attempting) return
    this.#attempting = false
    this.#write({ consecutiveFailures: this.#state.consecutiveFailures - 1 })
  }

  /** Lets a boot loop try once more: what kept it from starting may be mended. */
  allowAnotherAttempt(): void {
    this.#write({ consecutiveFailures: BOOT_LOOP_THRESHOLD - 1 })
  }

  markGood(): void {
    this.#attempting = false
    this.#write({ consecutiveFailures: 0, lastGoodVersion: this.#state.version })
  }

  markCurrentVersionBad(): void {
    const { version, badVersions } = this.#state
    if (badVersions.includes(version)) return
    this.#write({ badVersions: [...badVersions, version].slice(-MAX_BAD_VERSIONS) })
  }

  #write(change: Partial<BootLedgerState>): void {
    this.#state = { ...this.#state, ...change }
    try {
      replaceFileSync(this.#file, JSON.stringify(this.#state, null, 2))
    } catch (error) {
      log.error(MAIN_EVENTS.ledgerReset, error, { reason: 'write-failed' })
    }
  }
}

function readLedger(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    const missing = (error as NodeJS.ErrnoException).code === 'ENOENT'
    if (!missing) log.warn(MAIN_EVENTS.ledgerReset, { reason: 'unreadable' })
    return {}
  }
}

function normalize(raw: unknown, currentVersion: string): BootLedgerState {
  const stored = (raw ?? {}) as { [Name in keyof BootLedgerState]?: unknown }
  const failures = Number.isFinite(stored.consecutiveFailures) ? Number(stored.consecutiveFailures) : 0
  const text = (value: unknown) => (typeof value === 'string' ? value : null)
  return {
    version: text(stored.version) ?? currentVersion,
    consecutiveFailures: Math.min(1000, Math.max(0, Math.trunc(failures))),
    lastGoodVersion: text(stored.lastGoodVersion),
    lastAttemptAt: typeof stored.lastAttemptAt === 'number' ? stored.lastAttemptAt : 0,
    badVersions: Array.isArray(stored.badVersions)
      ? stored.badVersions.filter(version => typeof version === 'string').slice(0, MAX_BAD_VERSIONS)
      : [],
  }
}
