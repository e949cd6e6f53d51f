/** The two local databases: how they open, what they hold, and the only functions that read and write it. */

export {
  type AuditAppend,
  type AuditInput,
  appendAudit,
  listAnchors,
  purgeSegment,
  stampRetentionCheckpoint,
} from './audit-chain.ts'
export type {
  AuditActor,
  AuditAnchor,
  AuditDecision,
  AuditEntry,
  AuditKind,
  AuditRecord,
} from './audit-record.ts'
export * from './columns.ts'
export * from './conversation-members.ts'
export * from './conversations.ts'
export * from './delete-conversation.ts'
export * from './entities.ts'
export * from './handle.ts'
export { countRows, pageLimit, whereGiven } from './list-query.ts'
export * from './memories.ts'
export * from './messages.ts'
export { APP_MIGRATIONS, ENTITY_MIGRATIONS } from './migrations.ts'
export * from './pending-effects.ts'
export * from './queued-turns.ts'
export { type MigrationResult, runMigrations } from './run-migrations.ts'
export { archiveWhere, searchConversations } from './search.ts'
export * from './start-conversation.ts'
export * from './threads.ts'
export * from './usage-events.ts'
export { type ChainVerification, verifyChain } from './verify-audit-chain.ts'
export { insertRow, upsertRow } from './write-row.ts'
