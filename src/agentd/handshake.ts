import type { ClientCapabilities, InitializeResult } from '../shared/daemon/methods.ts'
import { PROTOCOL_VERSION } from '../shared/daemon/rpc.ts'
import { TIER_COPY } from '../shared/model-routes.ts'
import { recordOf } from './lenient-json.ts'
import type { RpcPeer } from './rpc-peer.ts'

/**
 * Answers "initialize", and returns a getter for the capabilities that the main process declared there. Before that it
 * has none, so no approval can be requested.
 */
export function serveHandshake(peer: RpcPeer): () => ClientCapabilities {
  let capabilities = readCapabilities(undefined)
  peer.onRequest('initialize', params => {
    capabilities = readCapabilities(recordOf(params).capabilities)
    return WELCOME
  })
  peer.onRequest('initialized', () => null)
  return () => capabilities
}

const WELCOME: InitializeResult = {
  protocolVersion: PROTOCOL_VERSION,
  models: (['lite', 'auto', 'pro'] as const).map(tier => ({ tier, label: TIER_COPY[tier].label })),
  features: { programmaticToolCalling: true, subagents: false, compaction: true },
}

/** Only exactly what was declared counts: a capability that is misspelt is one the client does not have. */
function readCapabilities(declared: unknown): ClientCapabilities {
  const said = recordOf(declared)
  return {
    dynamicTools: said.dynamicTools === true,
    approvals: said.approvals === 'client' ? 'client' : 'none',
    fileWatch: said.fileWatch === true,
    modelProxy: said.modelProxy === true,
    guardian: said.guardian === true,
  }
}
