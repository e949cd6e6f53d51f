import { readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { SCRATCH_PREFIX } from '../../../node/sandbox/scratch-folder.ts'
import type { Profiles } from '../../../platform/contract.ts'
import { errMessage } from '../../../shared/err-message.ts'
import type { DbHandle } from '../../db/index.ts'
import type { PathResolver } from '../../paths/index.ts'
import { ArtifactFiles } from '../artifacts/artifact-files.ts'
import type { ArtifactStore } from '../artifacts/artifact-store.ts'
import { collectStaleReveals } from '../artifacts/reveal-copies.ts'
import { errorCode } from '../file-access.ts'
import { OFFICE_TEMP_PREFIX } from '../office/temp-prefix.ts'
import { type AuditPruning, NOTHING_PRUNED, pruneAuditSegments } from './prune-audit-segments.ts'
import { pruneRotatedLogs, pruneTempFolders } from './prune-old-files.ts'
import { DAY_MS } from './retention-policy.ts'
import { clockAnomaly, recordSweep } from './sweep-clock.ts'

export interface RetentionOptions {
  db: DbHandle
  paths: Pick<PathResolver, 'logs' | 'artifacts' | 'artifactReveals'>
  artifacts: Pick<ArtifactStore, 'collectGarbage'>
  profiles: Pick<Profiles, 'clearCaches'>
  log: (record: { event: string } & Record<string, unknown>) => void
  temporaryFolder?: string
  now?: () => number
}

export interface RetentionSummary extends AuditPruning {
  rotatedLogsRemoved: number
  revealsRemoved: number
  officeTempRemoved: number
  /** Why nothing was deleted for its age. */
  clockAnomalyReason: string | null
}

const NOTHING_SWEPT: RetentionSummary = {
  rotatedLogsRemoved: 0,
  ...NOTHING_PRUNED,
  revealsRemoved: 0,
  officeTempRemoved: 0,
  clockAnomalyReason: null,
}

/** Deletes what has outlived its time: once at the start, and then every day. */
export class RetentionService {
  readonly #options: Required<RetentionOptions>
  #timer: NodeJS.Timeout | undefined
  #sweeping = false

  constructor(options: RetentionOptions) {
    this.#options = { temporaryFolder: tmpdir(), now: Date.now, ...options }
  }

  start(): void {
    this.stop()
    this.#timer = setInterval(() => void this.sweep(), DAY_MS).unref()
    void this.sweep()
  }

  /** A sweep that is under way finishes. */
  stop(): void {
    clearInterval(this.#timer)
  }

  /** Never fails: a failure is logged, and ends the pass. */
  async sweep(): Promise<RetentionSummary> {
    if (this.#sweeping) return { ...NOTHING_SWEPT, auditSkippedReason: 'a sweep is already running' }
    this.#sweeping = true
    const { db, log, now: clock } = this.#options
    const [began, now] = [Date.now(), clock()]
    const summary = { ...NOTHING_SWEPT, clockAnomalyReason: clockAnomaly(db, now) }
    try {
      await this.#pruneByAge(summary, now)
      await this.#options.artifacts.collectGarbage()
      await this.#options.profiles.clearCaches()
      summary.revealsRemoved = await this.#pruneOrphanedReveals()
      // Also after an anomaly: when the person was really away, the next pass deletes as usual.
      recordSweep(db, now)
    } catch (error) {
      log({ event: 'retention.failed', message: errMessage(error) })
    }
    this.#sweeping = false
    log({ event: 'retention.swept', ...summary, ms: Date.now() - began })
    return summary
  }

  /** Fills in the summary step by step, so that it tells what was done before a failure. */
  async #pruneByAge(summary: RetentionSummary, now: number): Promise<void> {
    const { db, paths, log, temporaryFolder } = this.#options
    if (summary.clockAnomalyReason) {
      summary.auditSkippedReason = summary.clockAnomalyReason
      return log({ event: 'retention.clock_anomaly', reason: summary.clockAnomalyReason })
    }
    summary.rotatedLogsRemoved = await pruneRotatedLogs(paths.logs, now)
    Object.assign(summary, await pruneAuditSegments(db, now))
    const reason = summary.auditSkippedReason
    if (reason) log({ event: 'retention.audit_chain_unverified', reason })
    summary.officeTempRemoved = await pruneTempFolders(temporaryFolder, OFFICE_TEMP_PREFIX, now)
    await pruneTempFolders(temporaryFolder, SCRATCH_PREFIX, now)
  }

  /** A list of blobs that cannot be read must not pass for an empty one: every copy would look orphaned. */
  async #pruneOrphanedReveals(): Promise<number> {
    const { paths, log } = this.#options
    const blobs = await readdir(new ArtifactFiles(paths.artifacts).blobs).catch(error => {
      const reason = 'the artifact blobs could not be listed'
      log({ event: 'retention.reveals_unswept', reason, code: errorCode(error) ?? 'unknown' })
    })
    return blobs ? collectStaleReveals(paths.artifactReveals, blobs) : 0
  }
}
