export * from './audit-chain.ts'
export type {
  AuditActor,
  AuditAnchor,
  AuditDecision,
  AuditEntry,
  AuditKind,
  AuditRecord,
} from './audit-record.ts'
export * from './columns.ts'
export * from './handle.ts'
export { APP_MIGRATIONS, ENTITY_MIGRATIONS } from './migrations.ts'
export { type MigrationResult, runMigrations } from './run-migrations.ts'
export { archiveWhere, searchConversations } from './search.ts'
export { type ChainVerification, verifyChain } from './verify-audit-chain.ts'
