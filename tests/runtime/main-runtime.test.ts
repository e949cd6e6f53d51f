/*
 * Starts a real `MainRuntime` on a temporary folder and a test database, with a daemon whose
 * source each test supplies as text. `startWith` writes that source to disk and builds the runtime
 * but does not start it, so a test can subscribe, queue answers or make requests before `start`.
 * The small daemons speak JSON-RPC over process messages and, where it matters, note what they
 * hear in a file that the test reads afterwards. `startSignedIn` puts a local account service and
 * a finished sign-in in front of the same steps.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextRound } from 'node:timers/promises'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { commandRequest } from '../../src/main/agent/approvals/command-request.fixture.ts'
import { startTestTask, testDatabases } from '../../src/main/db/databases.fixture.ts'
import { getThread, usageWindow } from '../../src/main/db/index.ts'
import { PathResolver, prepareUserData } from '../../src/main/paths/index.ts'
import { MainRuntime } from '../../src/main/runtime/main-runtime.ts'
import { SettingsStore } from '../../src/main/settings/index.ts'
import { WindowRegistry } from '../../src/main/windows/index.ts'
import { fakePlatform } from '../../src/platform/fake.ts'
import { type UtilityHost, utilityHost } from '../../src/platform/node/utility.ts'
import type { AppInfo, RuntimeHealth } from '../../src/shared/application.ts'
import { AGENTD } from '../harness/built-files.ts'
import { fails, json, startAccountService } from '../harness/provider/account-service.ts'
import { say } from '../harness/provider/model-script.ts'

let folder: string
let utility: UtilityHost
beforeEach(() => {
  // Output of the runtime and its daemons is silenced for the length of a test. `restoreAllMocks`
  // gives both streams back.
  vi.spyOn(process.stdout, 'write').mockReturnValue(true)
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  folder = mkdtempSync(join(tmpdir(), 'orvo-runtime-'))
  utility = utilityHost()
})
afterEach(() => {
  // Daemons are real processes and may be left over when a test fails before its `stop`. They are
  // ended before the folder they work with is removed.
  utility.killAll()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

/** A daemon that ends before it has answered, but for its last life. */
const failing = (times: number) => `
import { existsSync, mkdirSync } from 'node:fs'
let life = 1
while (existsSync('life' + life)) life++
mkdirSync('life' + life)
if (life <= ${times}) process.exit(1)
process.on('message', text => {
  for (const { id, method } of text.split('\\n').map(line => JSON.parse(line))) {
    if (method === 'shutdown') process.exit()
    if (id) process.send(JSON.stringify({ jsonrpc: '2.0', id, result: { protocolVersion: '2.0', threadIds: [] } }))
  }
})`

/**
 * Builds everything a start needs and leaves the start to the caller. The database gets one task,
 * whose thread the tests address as 'thread of a'.
 */
async function startWith(daemon: string) {
  const agentdModule = join(folder, 'daemon.mjs')
  writeFileSync(agentdModule, daemon)
  const paths = new PathResolver(join(folder, 'data'), 'dev')
  await prepareUserData(paths, paths.root)
  const appInfo = () => ({ version: '0.1.0', packaged: true }) as AppInfo
  // The platform is a fake that records its calls, apart from the utility host: that one is real,
  // so the daemon runs as a process of its own.
  const platform = fakePlatform()
  const db = testDatabases()
  startTestTask(db, 'a')
  const runtime = new MainRuntime({
    paths,
    db,
    settings: await SettingsStore.open(paths.settingsFile),
    platform: { ...platform, utility },
    windowRegistry: new WindowRegistry(),
    agentdModule,
    appInfo,
  })
  // The subscription is made before any start, so `seen` also has the states that a failing start
  // goes through.
  const seen: RuntimeHealth[] = []
  runtime.services.system.onRuntimeHealth(health => seen.push(health))
  return { runtime, seen, db, calls: platform.calls, paths }
}

test('a first try that fails ends up as a good start once the daemon is back', async () => {
  // The first life of this daemon exits at once and the second one answers. It tells its lives
  // apart by the folders it leaves, `life1` and then `life2`.
  const { runtime, seen, db } = await startWith(failing(1))
  await expect(runtime.start()).rejects.toThrow()
  // A second call fails too, although the next life would answer: it does not launch one itself.
  // The runtime recovers through its own restart, which the poll waits for.
  await expect(runtime.start()).rejects.toThrow()
  await expect.poll(() => seen.at(-1)?.state).toBe('healthy')
  expect(seen.map(({ state }) => state)).not.toContain('failed')
  // What follows a good start has run too.
  await expect
    .poll(() => db.app.all("SELECT 1 FROM audit_control WHERE key = 'retention_swept_at'"))
    .toHaveLength(1)
  await runtime.start()
  expect(await runtime.services.system.retryRuntime()).toEqual({ state: 'healthy', message: null })
  await runtime.stop()
})

test('a request from a page that has loaded before the start waits for the daemon', async () => {
  const { runtime } = await startWith(`import ${JSON.stringify(AGENTD)}`)
  const task = { id: 'b', projectId: null, title: 'Early', cwd: null, parentConversationId: null }
  // The promise is kept and not awaited here. Nothing can answer it before the start, so awaiting
  // it now would block the test.
  const early = runtime.services.conversations.create(task)
  // One round of the event loop lets the request get as far as it can without a daemon. Had it
  // been rejected for that, the expectation below would fail.
  await nextRound()
  await runtime.start()
  expect(await early).toMatchObject({ title: 'Early' })
  await runtime.stop()
})

test('a retry does not wait for the next restart', async () => {
  // Two lives fail: the start uses up the first and the first retry the second, hence 'starting'.
  // The second retry reaches the third life, which answers.
  const { runtime } = await startWith(failing(2))
  await expect(runtime.start()).rejects.toThrow()
  expect(await runtime.services.system.retryRuntime()).toMatchObject({ state: 'starting' })
  expect(await runtime.services.system.retryRuntime()).toEqual({ state: 'healthy', message: null })
  await runtime.stop()
})

test('a quit answers what the daemon has asked before it ends it', async () => {
  const heard = join(folder, 'heard')
  const { runtime } = await startWith(`
import { appendFileSync } from 'node:fs'
const send = message => process.send(JSON.stringify({ jsonrpc: '2.0', ...message }))
process.on('message', text => {
  for (const { id, method, result } of text.split('\\n').map(line => JSON.parse(line))) {
    appendFileSync('${heard}', (method ?? result.decision) + ' ')
    if (method === 'shutdown') process.exit()
    if (id && method) send({ id, result: { protocolVersion: '2.0', threadIds: [] } })
    const params = ${JSON.stringify(commandRequest('touch a'))}
    if (method === 'initialized') send({ id: 1, method: 'item/commandExecution/requestApproval', params })
  }
})`)
  const { approvals } = runtime.services
  // The daemon asks for approval as soon as it is told 'initialized', which happens during the
  // start. A listener added after it could miss the change.
  const asked = new Promise(resolve => approvals.onPendingChanged(resolve))
  await runtime.start()
  expect(await asked).toMatchObject([{ threadId: 'thread of a', held: false }])
  expect(runtime.isBusy()).toEqual({ busy: true, reason: 'an approval is waiting' })
  await runtime.stop()
  expect(runtime.isBusy()).toEqual({ busy: false, reason: null })
  // The daemon notes methods and decisions in the order they arrive. The pattern wants 'hold'
  // directly before 'shutdown' and nothing after it, so the answer was out before the end.
  expect(readFileSync(heard, 'utf8')).toMatch(/ hold shutdown $/)
  // The request outlives the daemon as a held one. It is still pending for the person but no
  // longer makes the runtime busy, as the check above shows.
  expect(await approvals.pending()).toMatchObject([{ held: true }])
})

test('who changes to another ring gets its updates', async () => {
  const { runtime, calls } = await startWith('')
  await runtime.services.updates.check()
  // No second `check` is called. The change of the setting alone has to lead to the second feed,
  // so the two recorded calls are 'stable' and then 'canary'.
  await runtime.settings.update({ updates: { ring: 'canary' } })
  const feeds = () => calls.filter(([name]) => name === 'updates.setFeed').map(([, url]) => url)
  const ending = (end: string) => expect.stringMatching(new RegExp(`/${end}$`))
  await expect.poll(() => feeds()).toEqual([ending('stable'), ending('canary')])
})

/** A runtime whose person has an account and is signed in. */
async function startSignedIn(daemon: string) {
  const service = await startAccountService()
  onTestFinished(service.end)
  // The origin is set before the runtime is built, so that its account requests go to the local
  // service. The stub is undone when the test finishes, since `restoreAllMocks` is not what resets
  // the environment.
  vi.stubEnv('ORVO_ACCOUNT_ORIGIN', service.origin)
  onTestFinished(() => void vi.unstubAllEnvs())
  const started = await startWith(daemon)
  const { account } = started.runtime.services
  const handle = await account.requestSignIn('ada@example.com')
  // Opening the mail is what approves the request, so it comes between asking for the sign-in and
  // polling with its handle.
  service.openMail()
  expect(await account.pollSignIn(handle)).toMatchObject({ state: 'approved' })
  return { ...started, service }
}

test('an account that could not be deleted with everything else is deleted at a later start', async () => {
  const { runtime, service } = await startSignedIn(failing(0))
  const { data } = runtime.services
  const purge = vi.fn()
  runtime.onPurgeRequested(purge)
  // Only the next deletion request is answered with 503. The purge of the local data goes ahead
  // all the same and reports that the remote part is still open.
  service.answerOnce('POST /api/account/delete', fails(503, 'Later.'))
  expect(await data.purgeAll()).toEqual({ started: true, remoteDeleted: false })
  await expect.poll(() => purge).toHaveBeenCalledOnce()
  // What could not be deleted is remembered with the time of the request, so that a later start
  // knows what remains.
  expect(await data.pendingRemoteDeletion()).toEqual({
    requestedAt: expect.any(Number),
    remaining: ['account'],
  })

  // The service now agrees, and the start itself sends the deletion again. The poll is needed
  // because the start does not promise that this has finished when it returns.
  service.answerOnce('POST /api/account/delete', json({}))
  await runtime.start()
  await expect.poll(() => data.pendingRemoteDeletion()).toBeNull()
  service.answerOnce('POST /api/account/delete', json({}))
  expect(await data.purgeAll()).toEqual({ started: true, remoteDeleted: true })
  await runtime.stop()
})

test('who has signed in can have the model answer the daemon, and finds what it cost', async () => {
  const heard = join(folder, 'heard')
  const { runtime, service, db } = await startSignedIn(`
import { appendFileSync } from 'node:fs'
const send = message => process.send(JSON.stringify({ jsonrpc: '2.0', ...message }))
process.on('message', text => {
  for (const frame of text.split('\\n').map(line => JSON.parse(line))) {
    const { id, method, params } = frame
    if (method?.startsWith('model/')) appendFileSync('${heard}', (params.event?.delta?.text ?? '') + (params.event ? '' : method))
    if (method === 'shutdown') process.exit()
    if (id && method) send({ id, result: { protocolVersion: '2.0', threadIds: [] } })
    const body = { messages: [{ role: 'user', content: [{ type: 'text', text: 'Hi.' }] }] }
    const request = { threadId: 'thread of a', turnId: 'turn', stream: true, body }
    if (method === 'initialized') send({ id: 1, method: 'model/request', params: request })
  }
})`)
  service.model([say('Hello there.')])
  await runtime.start()
  // The daemon writes down the text of each delta and, for a message without an event, its method.
  // The file thus shows the whole answer followed by the end of the stream.
  await expect.poll(() => readFileSync(heard, 'utf8')).toBe('Hello there.model/stream/end')
  await runtime.stop()
  // The window ends one millisecond after now, so that usage recorded in the current millisecond
  // falls inside it too.
  expect(usageWindow(db.app, 0, Date.now() + 1).included).toMatchObject({ requests: 1, outputTokens: 50 })
  expect(getThread(db.app, 'thread of a')).toMatchObject({ totalCostMicroUsd: 1750 })
})

test('a turn that ended with the whole application is over at the next start', async () => {
  const { runtime, paths } = await startWith(`import ${JSON.stringify(AGENTD)}`)
  const threadId = 'thread of a'
  // The log is named after the thread, with underscores in place of the spaces.
  const log = join(paths.rollouts, 'thread_of_a.jsonl')
  const turn = { id: 'turn', threadId, status: 'running' }
  // The log breaks off after a turn has begun: it says 'running' for both thread and turn, and no
  // entry ends either of them.
  const cutShort = [
    { method: 'thread/started', params: { thread: { id: threadId, cwd: '/' } } },
    { method: 'thread/status/changed', params: { threadId, status: 'running' } },
    { method: 'turn/started', params: { threadId, turn } },
  ]
  writeFileSync(log, cutShort.map(entry => `${JSON.stringify(entry)}\n`).join(''))
  await runtime.start()
  await runtime.stop()
  // The three entries written above are skipped, which leaves what the start added. There must be
  // exactly two: first the error of the turn, then the new status of its thread.
  const told = readFileSync(log, 'utf8').trim().split('\n').slice(cutShort.length)
  expect(told.map(line => JSON.parse(line))).toMatchObject([
    { method: 'turn/error', params: { turnId: 'turn' } },
    { method: 'thread/status/changed', params: { status: 'error' } },
  ])
})
