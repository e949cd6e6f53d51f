import type { PathResolver } from '../paths/index.ts'
import type { BootLedger } from './boot-ledger.ts'

export type BootFailureCode =
  | 'path-refused'
  | 'folder-foreign'
  | 'db-corrupt'
  | 'db-migration-failed'
  | 'db-schema-unknown'
  | 'window-create-failed'
  | 'boot-loop'
  | 'unknown'

/** What is known about a start that failed. */
export interface RecoveryRequest {
  phase: string
  code: BootFailureCode
  paths: PathResolver
  /** Absent when the start failed before it was opened. */
  ledger: BootLedger | undefined
  /** Its cause is what stopped the phase. */
  error: Error
  /** Whether going on with read-only databases is on offer. */
  degradable: boolean
  /** Whether the data folder may be renamed. */
  canSetAside: boolean
}

export function canRollBack({ ledger }: RecoveryRequest): boolean {
  if (!ledger?.inBootLoop) return false
  const { lastGoodVersion, version } = ledger.snapshot
  return lastGoodVersion !== null && lastGoodVersion !== version
}
