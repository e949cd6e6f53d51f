import { RpcCallError, RpcError } from '../../../shared/daemon/rpc.ts'
import type { ApprovalBridge } from '../../agent/approvals/approval-bridge.ts'
import type { HostHandlers } from '../../agent/client-capabilities.ts'
import type { DbHandle } from '../../db/index.ts'
import { appendDaemonAudit } from './daemon-audit.ts'

export interface HostServices {
  db: DbHandle
  approvals: ApprovalBridge
  /** The requests that other parts of the runtime answer. */
  served: HostHandlers
}

/** What the daemon may ask of us. */
export const hostHandlers = ({ db, approvals, served }: HostServices): HostHandlers => ({
  'audit/append': entry => appendDaemonAudit(db, entry),
  'item/commandExecution/requestApproval': approvals.requestCommandApproval,
  'item/fileChange/requestApproval': approvals.requestFileChangeApproval,
  'item/network/requestApproval': approvals.requestNetworkApproval,
  'item/tool/requestUserInput': () => refuse('Interactive tool input is not enabled.'),
  ...served,
})

function refuse(reason: string): never {
  throw new RpcCallError(RpcError.PolicyDenied, reason)
}
