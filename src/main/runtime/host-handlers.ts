import { RpcCallError, RpcError } from '../../shared/rpc.ts'
import type { HostHandlers } from '../agent/client-capabilities.ts'

/** What the daemon may ask of us. Whatever has no owner yet refuses: an action that nobody records must not seem recorded. */
export const hostHandlers: HostHandlers = {
  'audit/append': () => refuse('The audit log is not available yet.'),
  'browser/requestTakeover': () => refuse('The task browser is not available yet.'),
  'item/network/requestApproval': () => ({
    decision: 'deny',
    reason:
      'Standalone network actions are not enabled. Network can only be approved for one exact shell command.',
  }),
  'item/tool/requestUserInput': () => refuse('Interactive tool input is not enabled.'),
}

function refuse(reason: string): never {
  throw new RpcCallError(RpcError.PolicyDenied, reason)
}
