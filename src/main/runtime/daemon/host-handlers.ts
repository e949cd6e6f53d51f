/*
 * Builds the table from the daemon's request methods to what answers them: the audit log, the
 * approval bridge, a fixed refusal or a handler from `served`. As `served` is spread last, a
 * handler in it replaces one of the same name.
 */
import { RpcCallError, RpcError } from '../../../shared/daemon/rpc.ts'
import type { ApprovalBridge } from '../../agent/approvals/approval-bridge.ts'
import type { HostHandlers } from '../../agent/client-capabilities.ts'
import type { DbHandle } from '../../db/index.ts'
import { appendDaemonAudit } from './daemon-audit.ts'

export interface HostServices {
  db: DbHandle
  approvalBridge: ApprovalBridge
  /** The requests that other parts of the runtime answer. */
  served: HostHandlers
}

/** What the daemon may ask of us. */
export const hostHandlers = ({ db, approvalBridge, served }: HostServices): HostHandlers => ({
  'audit/append': entry => appendDaemonAudit(db, entry),
  'item/commandExecution/requestApproval': approvalBridge.requestCommandApproval,
  'item/fileChange/requestApproval': approvalBridge.requestFileChangeApproval,
  'item/network/requestApproval': approvalBridge.requestNetworkApproval,
  'item/tool/requestUserInput': () => refuse('Interactive tool input is not enabled.'),
  ...served,
})

/**
 * Returns `never`, so a handler that only refuses fits whatever result its method declares.
 */
function refuse(reason: string): never {
  throw new RpcCallError(RpcError.PolicyDenied, reason)
}
