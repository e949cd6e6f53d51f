/*
 * Given a database, this builds the handler that stores one fact with its source thread and turn,
 * records it in the audit log and tells the model whether later tasks will see it. The handler is
 * synchronous and throws on bad arguments; the dispatcher turns that into a failed result.
 */
import { appendAudit, commitMemory, type DbHandle, PROVENANCES } from '../../db/index.ts'
import { requiredString } from './tool-arguments.ts'
import { dynamicToolResult, type ToolHandler } from './tool-call.ts'

/** Lets the agent remember a fact about the person. */
export const memoryCommitTool =
  (db: DbHandle): ToolHandler =>
  ({ threadId, turnId, args }) => {
    // Both arguments are checked before `commitMemory` is entered, so a bad one stores nothing.
    // What follows uses the values it returns, not those the model sent.
    const { path, summary, provenance, autoInjected } = commitMemory(db, {
      summary: requiredString(args, 'summary', 2000),
      provenance: memoryProvenance(args.provenance),
      sourceThreadId: threadId,
      sourceTurnId: turnId,
    })
    // A summary may have 2,000 characters, but the audit entry keeps only the first 500.
    appendAudit(db, {
      actor: 'agent',
      kind: 'memory_commit',
      threadId,
      turnId,
      subject: path,
      payload: { provenance, autoInjected, summary: summary.slice(0, 500) },
    })
    return dynamicToolResult(true, {
      action: 'remembered',
      memory: { path, summary, provenance, auto_injected: autoInjected },
      note: autoInjected
        ? 'This fact will be included in future tasks.'
        : 'Stored. Only facts the person stated themselves are auto-included in future tasks.',
    })
  }

function memoryProvenance(value: unknown) {
  const provenance = PROVENANCES.find(known => known === value)
  if (!provenance) throw new Error('Memory provenance must be user_statement, agent_inference, or external.')
  return provenance
}
