import { hash } from 'node:crypto'

/** One file in two versions; null stands for a file that does not exist. */
export interface MaterializedChange {
  /** Absolute, with its links resolved. */
  path: string
  before: Buffer | null
  after: Buffer | null
  /** As the file system reports it; only the permission bits are ever applied. */
  mode: number
}

export type Version = 'before' | 'after'

export type ChangeSetState = 'prepared' | 'committing' | 'committed' | 'rolled_back' | 'undoing' | 'undone'

export interface StoredChange {
  path: string
  /** The file's bytes in base64. */
  before: string | null
  after: string | null
  beforeSha256: string | null
  afterSha256: string | null
  mode: number
}

/** Everything needed to finish or take back one patch, whatever happens to the daemon meanwhile. */
export interface ChangeSetRecord {
  version: 1
  id: string
  workspace: string
  turnId: string
  callId: string
  createdAt: number
  updatedAt: number
  state: ChangeSetState
  changes: StoredChange[]
}

/** The states that a crash or a failed restore leaves behind, to be finished later. */
export const isUnfinished = (state: ChangeSetState): boolean =>
  state === 'prepared' || state === 'committing' || state === 'undoing'

export const storeChange = ({ path, before, after, mode }: MaterializedChange): StoredChange => ({
  path,
  before: before?.toString('base64') ?? null,
  after: after?.toString('base64') ?? null,
  beforeSha256: sha256(before),
  afterSha256: sha256(after),
  mode,
})

export const decode = (base64: string | null): Buffer | null =>
  base64 === null ? null : Buffer.from(base64, 'base64')

export const sha256 = (bytes: Buffer | null): string | null => bytes && hash('sha256', bytes)

/** The record in a file of the journal; undefined for anything else that lies there. */
export function parseChangeSet(text: string): ChangeSetRecord | undefined {
  let value: Partial<ChangeSetRecord> | null
  try {
    value = JSON.parse(text)
  } catch {
    return undefined
  }
  const isRecord =
    value?.version === 1 &&
    typeof value.id === 'string' &&
    typeof value.workspace === 'string' &&
    Array.isArray(value.changes)
  return isRecord ? (value as ChangeSetRecord) : undefined
}
