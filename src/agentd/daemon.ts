import { ProcessGroupRegistry } from '../node/process-groups.ts'
import type { ParentPort } from '../platform/contract.ts'
import { prepareFolders } from './folders.ts'
import { serveHandshake } from './handshake.ts'
import { RpcPeer } from './rpc-peer.ts'

/** How long the answer to "shutdown" has to leave before the process does. */
const EXIT_DELAY_MS = 25

/** What the daemon needs of the process it runs in. */
export interface DaemonProcess {
  readonly port: ParentPort
  readonly env: NodeJS.ProcessEnv
  readonly cwd: string
}

/**
 * Builds the daemon, in an order that must hold and without giving way to the event loop: no message may come in
 * before all is in place. First the link, then whatever works over it, then the end of what an earlier daemon
 * left running, then the stored threads, and last the requests that read them.
 */
export function startDaemon({ port, env, cwd }: DaemonProcess): void {
  const folders = prepareFolders(env, cwd)

  const peer = new RpcPeer(
    { write: text => port.post(text) },
    { log: (level, message) => process.stderr.write(`[agentd:${level}] ${message}\n`) },
  )
  port.onMessage(text => peer.ingest(Buffer.from(text.endsWith('\n') ? text : `${text}\n`)))

  const processGroups = new ProcessGroupRegistry(folders.runtimeState)
  processGroups.reapOrphans()

  serveHandshake(peer)
  peer.onRequest('shutdown', () => {
    const exit = () => setTimeout(() => void port.exit(0), EXIT_DELAY_MS)
    processGroups.killAll().then(exit, exit)
    return null
  })
}
