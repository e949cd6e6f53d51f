import type { HostRequests } from '../../../shared/daemon/methods.ts'
import { type AuditDecision, type AuditKind, appendAudit, type DbHandle } from '../../db/index.ts'

/** What the daemon may write. The log's other words are for what only we decide. */
const AUDIT_KINDS = [
  'command',
  'file_change',
  'egress',
  'navigation',
  'credential_fill',
  'memory_commit',
  'connector_call',
  'mcp_call',
  'approval',
  'policy_change',
  'takeover',
  'runtime_verify',
  'purge',
] as const satisfies AuditKind[]
const AUDIT_DECISIONS = [
  'auto',
  'guardian_allow',
  'allow_once',
  'allow_session',
  'deny',
  'auto_deny',
  'refused',
] as const satisfies AuditDecision[]

/** The daemon names who decided, the log what was decided. */
const IN_OTHER_WORDS: Record<string, AuditDecision> = {
  guardian: 'guardian_allow',
  human: 'allow_once',
  denied: 'deny',
}

/** Writes down what the daemon decided about one action. */
export function appendDaemonAudit(
  db: DbHandle,
  { kind, rung, decision, payload }: HostRequests['audit/append'][0],
): { seq: number } {
  const { record } = appendAudit(db, {
    actor: 'agent',
    kind: AUDIT_KINDS.find(known => known === kind) ?? 'mcp_call',
    rung,
    decision: AUDIT_DECISIONS.find(known => known === (IN_OTHER_WORDS[decision] ?? decision)) ?? 'refused',
    threadId: payload.threadId,
    subject: kind,
    payload,
  })
  return { seq: record.seq }
}
