/** The two local databases: how they open, what they hold, and the only functions that read and write it. */

export * from './approvals/pending-effects.ts'
export {
  appendAudit,
  listAnchors,
  purgeSegment,
  stampRetentionCheckpoint,
} from './audit/audit-chain.ts'
export { AUDIT_DECISIONS, AUDIT_KINDS, type AuditAnchor, type AuditDecision } from './audit/audit-record.ts'
export { verifyChain } from './audit/verify-audit-chain.ts'
export * from './entities.ts'
export * from './memories.ts'
export { APP_MIGRATIONS, ENTITY_MIGRATIONS } from './migrations/migrations.ts'
export { coverUnreadableTables, damagedTables } from './migrations/readable-tables.ts'
export { type MigrationResult, runMigrations } from './migrations/run-migrations.ts'
export * from './missions.ts'
export * from './saved-tasks/saved-task-runs.ts'
export * from './saved-tasks/saved-tasks.ts'
export { searchConversations } from './search.ts'
export * from './sqlite/columns.ts'
export * from './sqlite/handle.ts'
export { tasksAwaitingPerson } from './tasks/awaiting-person.ts'
export * from './tasks/conversation-members.ts'
export * from './tasks/conversation-overview.ts'
export * from './tasks/conversations.ts'
export * from './tasks/delete-conversation.ts'
export * from './tasks/messages.ts'
export * from './tasks/queued-turns.ts'
export * from './tasks/resting-tasks.ts'
export * from './tasks/start-conversation.ts'
export * from './tasks/threads.ts'
export * from './usage-events.ts'
