export const DAY_MS = 86_400_000

export const LOG_RETENTION_DAYS = 30
export const AUDIT_RETENTION_DAYS = 180
export const TEMP_RETENTION_MS = 1 * DAY_MS

/** Written on every purged audit segment, so that a reader can tell under which rule its rows went. */
export const RETENTION_POLICY_VERSION = 'logs-30d/audit-180d/v1'
