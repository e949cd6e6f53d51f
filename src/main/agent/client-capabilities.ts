import type { ClientCapabilities, HostRequests } from '../../shared/daemon/methods.ts'

/** Answers the daemon's requests. One that throws an `RpcCallError` chooses what the daemon reads. */
export type HostHandlers = {
  [M in keyof HostRequests]?: (params: HostRequests[M][0]) => HostRequests[M][1] | Promise<HostRequests[M][1]>
}

export const CLIENT_CAPABILITIES: ClientCapabilities = {
  dynamicTools: true,
  approvals: 'client',
  fileWatch: true,
  modelProxy: true,
  guardian: true,
}

/** What the daemon will ask for once it has been told of a capability. */
const CAPABILITY_REQUIRED_METHODS = {
  always: ['audit/append', 'browser/requestTakeover'],
  approvals: [
    'item/commandExecution/requestApproval',
    'item/fileChange/requestApproval',
    'item/network/requestApproval',
    'item/tool/requestUserInput',
  ],
  modelProxy: ['model/request'],
  dynamicTools: ['item/tool/call'],
} as const satisfies Record<string, readonly (keyof HostRequests)[]>

export function missingCapabilityHandlers(
  capabilities: ClientCapabilities,
  handlers: HostHandlers,
): (keyof HostRequests)[] {
  const required = [
    ...CAPABILITY_REQUIRED_METHODS.always,
    ...(capabilities.approvals === 'client' ? CAPABILITY_REQUIRED_METHODS.approvals : []),
    ...(capabilities.modelProxy ? CAPABILITY_REQUIRED_METHODS.modelProxy : []),
    ...(capabilities.dynamicTools ? CAPABILITY_REQUIRED_METHODS.dynamicTools : []),
  ]
  return required.filter(method => !handlers[method])
}
