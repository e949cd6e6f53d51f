import { ProcessGroupRegistry } from '../node/process-groups.ts'
import type { ParentPort } from '../platform/contract.ts'
import type { DaemonRequests } from '../shared/daemon/methods.ts'
import type { FileEditTrust } from '../shared/daemon/threads.ts'
import { errMessage } from '../shared/err-message.ts'
import { approvalLadder } from './approval/approval-ladder.ts'
import { GuardianClient } from './approval/guardian-client.ts'
import { guardianModel } from './approval/guardian-model.ts'
import type { RunningTurn } from './contracts.ts'
import { ChangeJournal } from './editing/change-journal.ts'
import { guardianFixture } from './fixtures/switches.ts'
import { prepareFolders } from './folders.ts'
import { serveHandshake } from './handshake.ts'
import { recordOf, stringOf } from './lenient-json.ts'
import { serveModelStreams } from './model/stream-broker.ts'
import { RpcPeer } from './rpc-peer.ts'
import { fallbackExecutionConfig, readFileEdits } from './threads/execution-config.ts'
import { lenientLogs, rolloutLogs } from './threads/rollout-log.ts'
import { ThreadCache } from './threads/thread-cache.ts'
import { threadRequests } from './threads/thread-requests.ts'
import { threadStore } from './threads/thread-store.ts'
import { commandRunner } from './tools/shell/command-runner.ts'
import type { TurnWork } from './turns/run-turn.ts'
import { stopTurn, turnRequests } from './turns/turn-requests.ts'

/** How long the answer to "shutdown" has to leave before the process does. */
const EXIT_DELAY_MS = 25

/** What the daemon needs of the process it runs in. */
export interface DaemonProcess {
  readonly port: ParentPort
  readonly env: NodeJS.ProcessEnv
  readonly cwd: string
}

/**
 * Builds the daemon synchronously, so that no message is handled before all is in place. The order matters: the link,
 * then killing what an earlier daemon left running, then the threads, then the services that work on them, and last
 * the request handlers.
 */
export function startDaemon({ port, env, cwd }: DaemonProcess): void {
  const { rollouts, runtimeState, journal: journalDir } = prepareFolders(env, cwd)
  const log = (level: 'warn' | 'error', message: string) =>
    void process.stderr.write(`[agentd:${level}] ${message}\n`)
  const complain = (message: string) => log('error', message)

  const host = new RpcPeer({ write: text => port.post(text) }, { log })
  port.onMessage(text => host.ingest(Buffer.from(text.endsWith('\n') ? text : `${text}\n`)))
  const notify: RpcPeer['notify'] = (method, params) => host.notify(method, params)
  const clientCapabilities = serveHandshake(host)
  const streams = serveModelStreams(host)

  const processRegistry = new ProcessGroupRegistry(runtimeState)
  try {
    processRegistry.reapOrphans()
  } catch (error) {
    // The orphans were killed; only the registry's file could not be written. A full disk must not stop the start.
    complain(errMessage(error))
  }
  const journal = new ChangeJournal(journalDir)
  // What cannot be taken back now is tried again before the next edit there, and fails only that edit.
  const recoveryReady = journal.recoverIncomplete().catch(error => complain(errMessage(error)))

  const logs = rolloutLogs(rollouts)
  const active = new Map<string, RunningTurn>()
  const threads = new ThreadCache({
    logs,
    fallbackConfig: cwd => fallbackExecutionConfig(cwd, journalDir),
    isRunning: threadId => active.has(threadId),
    complain,
  })
  setInterval(() => threads.letGoOfIdle(), 60_000).unref()
  const store = threadStore(threads, logs, notify)
  const insistentStore = threadStore(threads, lenientLogs(logs, complain), notify)

  const guardian = new GuardianClient({
    ask: guardianModel(host, streams),
    notify,
    isEnabled: () => clientCapabilities().guardian,
  })
  let fileEdits: FileEditTrust | undefined
  host.onNotification('settings/fileEdits', params => {
    fileEdits = readFileEdits(recordOf(params).fileEdits)
  })
  const authorize = approvalLadder({
    store,
    host,
    clientCapabilities,
    guardian,
    fileEdits: () => fileEdits,
    guardianFixture: guardianFixture(env),
  })

  const services = { store, host, streams, env, authorize, journal, run: commandRunner(processRegistry) }
  let loading: Promise<TurnWork> | undefined
  const loadWork = () => {
    loading ??= import('./turns/turn-work.ts').then(({ turnWork }) => turnWork(services))
    return loading
  }
  // Preloaded after the handshake, so that neither the start nor the first turn waits for it. If loading fails, the
  // first turn reports that.
  host.onNotification('initialized', () => void loadWork().catch(() => {}))

  host.onNotification('approval/waiting', params => {
    const { threadId, waiting } = recordOf(params)
    const running = active.get(stringOf(threadId))
    // After a stop the cards are closed, and what they were about has not run.
    if (!running || running.controller.signal.aborted) return
    running.awaitsPerson = waiting === true
    // What the person allows late would otherwise be stopped half-way.
    if (!waiting) running.restartDeadline?.()
  })
  const undo: ChangeJournal['undo'] = (changeSetId, workspace) => journal.undo(changeSetId, workspace)
  const forget = async (threadId: string) => {
    guardian.clearThread(threadId)
    // The groups were killed; only the registry's file could not be written.
    await processRegistry.killThread(threadId, 0).catch(error => complain(errMessage(error)))
  }
  serve(host, {
    ...threadRequests({
      threads,
      store,
      insistentStore,
      logs,
      active,
      journalDir,
      undo,
      stopTurn: threadId => stopTurn(active.get(threadId)),
      forget,
    }),
    ...turnRequests({
      store,
      insistentStore,
      active,
      recoveryReady,
      undo,
      forget,
      work: async run => (await loadWork())(run),
    }),
    shutdown() {
      for (const { controller } of active.values()) controller.abort()
      const end = () => {
        threads.completeLogs()
        void port.exit(0)
      }
      const exit = () => setTimeout(end, EXIT_DELAY_MS)
      processRegistry.killAll().then(exit, exit)
      return null
    },
  })
}

type Handler = Parameters<RpcPeer['onRequest']>[1]

function serve(host: RpcPeer, handlers: Record<string, Handler>): void {
  for (const [method, handler] of Object.entries(handlers)) {
    host.onRequest(method as keyof DaemonRequests, handler)
  }
}
