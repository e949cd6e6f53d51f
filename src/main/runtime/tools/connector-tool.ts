/*
 * Answers a tool call by its `action`. `list` and `status` only ask the connector registry, while
 * `invoke` finds the declared operation, checks that it is ready, asks for approval if it is a
 * write, runs it and records the attempt. Names found in results are remembered and label the ids
 * on later approval cards. A write that is held or denied comes back as a refused result, whereas
 * an unknown action or an undeclared operation throws.
 */
import { HELD_EFFECT_RESULT } from '../../../shared/tasks/held-effects.ts'
import type { ApprovalBridge } from '../../agent/approvals/approval-bridge.ts'
import type { LoadConnectors } from '../../connectors/index.ts'
import { appendAudit, type DbHandle } from '../../db/index.ts'
import { log } from '../threads/logging.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'
import { ConnectorNames } from './connector-names.ts'
import { objectValue, requiredString } from './tool-arguments.ts'
import { dynamicToolResult, refusedCall, type ToolCall, type ToolHandler } from './tool-call.ts'

export interface ConnectorToolOptions {
  db: DbHandle
  connectors: LoadConnectors
  approvalBridge: Pick<ApprovalBridge, 'requestConnectorApproval'>
  threads: Pick<ThreadRegistry, 'statusOf'>
}

/** Lists, inspects and invokes the person's connected services. A read runs at once; a write asks the person first. */
export function connectorTool({
  db,
  connectors,
  approvalBridge,
  threads,
}: ConnectorToolOptions): ToolHandler {
  // One store for all calls to this handler, so a name read in one task can label an id in
  // another.
  const names = new ConnectorNames()

  return async function handleConnectorTool(call) {
    const { registry } = await connectors()
    const action = requiredString(call.args, 'action', 20)
    if (action === 'list') {
      const statuses = await registry.statuses()
      const connected = statuses.filter(({ state }) => state === 'connected').map(({ id }) => id)
      // The statuses cover connectors in any state, but operations are offered only for connected
      // ones.
      const operations = registry.list().filter(({ id }) => connected.includes(id))
      return dynamicToolResult(true, { connectors: statuses, operations })
    }
    const connectorId = requiredString(call.args, 'connector_id', 100)
    if (action === 'status') return dynamicToolResult(true, await registry.status(connectorId))
    if (action !== 'invoke') throw new Error('Unknown connector action.')
    return invoke(connectorId, call)
  }

  async function invoke(connectorId: string, { threadId, turnId, callId, args }: ToolCall) {
    const { registry } = await connectors()
    const operation = requiredString(args, 'operation', 200)
    const connector = registry.list().find(({ id }) => id === connectorId)
    const declared = connector?.operations.find(({ name }) => name === operation)
    if (!declared) throw new Error('That connector operation is not declared.')
    const input = objectValue(args.input)
    // Before the person is asked: what they approve has to be able to run.
    await registry.assertReady(connectorId, { operation, input })

    // The risk comes from the connector's declaration and not from the call, so the model cannot
    // pass a write off as a read.
    const { risk, allowTaskGrant = false } = declared
    if (risk === 'write') {
      // The card gets the input twice: as it will be sent, and with names added, such as "general
      // (C1)" for "C1". Only the plain `input` goes to the connector.
      const { decision, reason } = await approvalBridge.requestConnectorApproval({
        threadId,
        turnId,
        callId,
        rung: 2,
        policyReason: `Write through ${connectorId}: ${operation}`,
        connectorId,
        operation,
        allowTaskGrant,
        inputSummary: JSON.stringify(input),
        shownInput: JSON.stringify(names.addTo(connectorId, input)),
      })
      // Has to precede the next check, which would report a held write as denied.
      if (decision === 'hold') return refusedCall('held', HELD_EFFECT_RESULT)
      if (decision !== 'allow_once')
        return refusedCall('denied', reason ?? 'The connector write was not approved, so nothing changed.')
      // An approval that comes after the turn was stopped is too late.
      if (threads.statusOf(threadId) !== 'running')
        return refusedCall('denied', 'The task was stopped, so nothing changed.')
    }

    // Stays `failed` unless the call returns, so the `finally` block records a throw correctly and
    // the error still reaches the caller.
    let outcome = 'failed'
    try {
      const result = await registry.invoke(connectorId, { operation, input, approved: risk === 'write' })
      outcome = 'ok'
      names.remember(connectorId, result.data)
      return dynamicToolResult(true, result)
    } finally {
      audit({
        actor: 'agent',
        kind: 'connector_call',
        decision: risk === 'write' ? 'allow_once' : 'auto',
        threadId,
        turnId,
        subject: `${connectorId}:${operation}`,
        payload: { connectorId, operation, risk, outcome },
      })
    }
  }

  /** The call has happened either way. Told that it failed, the model would send the same mail again. */
  function audit(entry: Parameters<typeof appendAudit>[1]): void {
    try {
      appendAudit(db, entry)
    } catch (error) {
      log.error('connector.audit_failed', error)
    }
  }
}
