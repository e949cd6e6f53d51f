/*
 * Measures how long a daemon's approval question takes to reach the window, with a fake platform
 * and no daemon process. The client's line listener is kept in fromDaemon, so calling it plays a
 * line from the daemon. The approvals and the installed IPC carry the question on to a page whose
 * send is a hook. A subscription to the pending approvals has to be open before the first round,
 * and each round denies its own question before the next one starts.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AgentdClient } from '../../src/main/agent/agentd-client.ts'
import { commandRequest } from '../../src/main/agent/approvals/command-request.fixture.ts'
import { CLIENT_CAPABILITIES } from '../../src/main/agent/client-capabilities.ts'
import { DesktopNotifier } from '../../src/main/agent/desktop-notifier.ts'
import { APP_MIGRATIONS, closeDb, openDb, runMigrations } from '../../src/main/db/index.ts'
import { installIpc } from '../../src/main/ipc/install-ipc.ts'
import { createCollaboratorsStub } from '../../src/main/ipc/stubs/collaborators.fixture.ts'
import { Approvals } from '../../src/main/runtime/approvals/approvals.ts'
import { hostHandlers } from '../../src/main/runtime/daemon/host-handlers.ts'
import { TaskEvents } from '../../src/main/runtime/threads/task-events.ts'
import { fakePlatform } from '../../src/platform/fake.ts'
import { PROCEDURE_CHANNEL } from '../../src/shared/ipc/procedure-messages.ts'
import { DEFAULT_SETTINGS } from '../../src/shared/settings/default-settings.ts'
import { compare, timed } from '../runner.ts'

const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
const db = openDb({ path: join(folder, 'app.sqlite') })
runMigrations({ db, migrations: APP_MIGRATIONS, ledgerTable: 'schema_migrations', backupsDir: folder })

const platform = fakePlatform()
const approvals = new Approvals({
  db,
  notifier: new DesktopNotifier({
    notices: platform.notices,
    window: () => undefined,
    preferences: () => DEFAULT_SETTINGS.notifications,
  }),
  conversationForThread: () => 'task',
  events: new TaskEvents(),
  log: () => {},
})

/**
 * Replaced once the client attaches and hands over its listener; until then a line goes nowhere.
 */
let fromDaemon = (_line: string) => {}
new AgentdClient({
  handlers: hostHandlers({
    db,
    approvalBridge: approvals.bridge,
    served: { 'browser/requestTakeover': () => ({ acknowledged: true }) },
  }),
  capabilities: { ...CLIENT_CAPABILITIES, modelProxy: false, dynamicTools: false },
}).attach({
  onLine(listener) {
    fromDaemon = listener
  },
  write() {},
  onClose() {},
  close() {},
})

const page = platform.profiles.app.newPage()
let sent = () => {}
// Looks up sent at each call, so a round can put its own resolve there without touching the page
// again.
page.send = () => sent()
const stubs = createCollaboratorsStub()
const services = { ...stubs.services, approvals: approvals.service }
const detach = installIpc(platform, () => ({ ok: true, frameUrl: 'app://app/' }), { ...stubs, services })
const subscription = { kind: 'op', id: 1, type: 'subscription', path: 'approvals.pending' }
platform.messages.receive(PROCEDURE_CHANNEL, { page, frame: { url: 'app://app/', top: true } }, subscription)
// Lets the subscription start while sent still does nothing, so that its first messages cannot end
// a round.
await new Promise(resolve => setTimeout(resolve, 100))

/**
 * The command has 7 + 50,000 = 50,007 characters.
 */
const params = commandRequest(`printf ${'x'.repeat(50_000)}`)
const question = JSON.stringify({
  jsonrpc: '2.0',
  id: 1,
  method: 'item/commandExecution/requestApproval',
  params,
})

await compare({
  what: "a daemon's question about a command of 50 kB, until its card is on its way to the window, against reading and writing it as JSON",
  target: { ms: 5 },
  // After 60 cards in an hour nothing is asked any more.
  rounds: 51,
  async ours() {
    const started = performance.now()
    await new Promise<void>(resolve => {
      // Has to be in place before the line is delivered, or a card sent at once would be missed.
      sent = resolve
      fromDaemon(question)
    })
    const ms = performance.now() - started
    // The clock has been read by now, so clearing the question costs the round nothing. The pause
    // after it lets messages about the denial go out before the next round listens.
    approvals.bridge.denyThreadPending(params.threadId, 'Next.')
    await new Promise(resolve => setTimeout(resolve, 5))
    return ms
  },
  baseline: () => timed(() => JSON.stringify(JSON.parse(question))),
})
detach()
closeDb(db)
rmSync(folder, { recursive: true })
