/** A thread's stored row in the forms that others are given. */

import type { ExecutionThread } from '../../../shared/daemon/threads.ts'
import type { ThreadSummary } from '../../../shared/tasks/tasks.ts'
import { EMPTY_USAGE, type TokenUsage } from '../../../shared/usage.ts'
import { type DbHandle, getThread, type ThreadRecord } from '../../db/index.ts'
import type { ThreadRegistry } from './thread-registry.ts'

/**
 * For callers that cannot go on without the row: a missing one throws here, so the result needs no
 * check.
 */
export function requireThread(db: DbHandle, threadId: string): ThreadRecord {
  const row = getThread(db, threadId)
  if (!row) throw new Error('That thread no longer exists.')
  return row
}

/** A row's totals keep no cache counts. */
export const usageForThread = (row: ThreadRecord): TokenUsage => ({
  ...EMPTY_USAGE,
  inputTokens: row.totalInputTokens,
  outputTokens: row.totalOutputTokens,
})

/**
 * Joins two sources: the database row, and the registry's memory for the conversation and the
 * status. A thread that the registry does not know therefore shows as `idle`, whatever its row
 * holds. A row without a model alias reads as `auto`, one without an effort as `high`.
 */
export const toThreadSummary = (row: ThreadRecord, threads: ThreadRegistry): ThreadSummary => ({
  id: row.id,
  conversationId: threads.conversationForThread(row.id) ?? '',
  kind: row.kind,
  status: threads.statusOf(row.id),
  attended: row.attended,
  tier: row.modelAlias ?? 'auto',
  effort: row.effort ?? 'high',
  updatedAt: row.updatedAt,
  usage: usageForThread(row),
})

/** Stands in for the daemon's own record. */
export function toSharedThread(row: ThreadRecord, threads: ThreadRegistry): ExecutionThread {
  // Taking `kind` out here keeps it from the spread below.
  const { kind: _, ...summary } = toThreadSummary(row, threads)
  return { ...summary, cwd: row.cwd, createdAt: row.createdAt }
}
