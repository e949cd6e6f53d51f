import type { HostRequests } from '../../../shared/daemon/methods.ts'
import {
  AUDIT_DECISIONS,
  AUDIT_KINDS,
  type AuditDecision,
  appendAudit,
  type DbHandle,
} from '../../db/index.ts'

/** The daemon names who decided, the log what was decided. */
const DECISION_ALIASES: Record<string, AuditDecision> = {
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
    decision: AUDIT_DECISIONS.find(known => known === (DECISION_ALIASES[decision] ?? decision)) ?? 'refused',
    threadId: payload.threadId,
    subject: kind,
    payload,
  })
  return { seq: record.seq }
}
