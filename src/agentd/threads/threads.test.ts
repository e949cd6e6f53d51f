/*
 * Runs the real logs, cache, store and request handlers together on a temporary folder. `open`
 * builds one daemon's thread side; a second `open` shares nothing with the first but the files, so
 * what it returns is what the logs alone can restore. A disk that fails is imitated by moving a
 * log aside and putting a directory in its place, which makes appending throw EISDIR. Tests that
 * compare a replayed state with the one in memory have to change both the state and the log, as
 * `record` does.
 */
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AgentMessageItem, FileChangeItem } from '../../shared/daemon/thread-items.ts'
import type { TurnRecord } from '../../shared/daemon/threads.ts'
import { EMPTY_USAGE } from '../../shared/usage.ts'
import type { RunningTurn, ThreadState } from '../contracts.ts'
import { rewindThread } from '../turns/rewind.ts'
import { fallbackExecutionConfig, readExecutionConfig } from './execution-config.ts'
import { rolloutLogs } from './rollout-log.ts'
import { ThreadCache } from './thread-cache.ts'
import { threadRequests } from './thread-requests.ts'
import { threadStore } from './thread-store.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-threads-'))
})
// Without `force` this fails if the folder is missing, so a test that moves the folder has to put
// it back.
afterEach(() => rmSync(folder, { recursive: true }))

/** A daemon's thread side over the test's folder; opening it again is a restart. */
function open(active = new Map<string, RunningTurn>()) {
  // Each call has its own record of which logs end whole or lack something, as a new process
  // would.
  const logs = rolloutLogs(folder)
  const complaints: string[] = []
  const threads = new ThreadCache({
    logs,
    fallbackConfig: cwd => fallbackExecutionConfig(cwd, '/journal'),
    isRunning: threadId => active.has(threadId),
    complain: line => complaints.push(line),
  })
  const sent: { method: string; params: unknown }[] = []
  // Holds what was announced, in order. What could not be logged is missing here, except the end
  // of an item.
  const store = threadStore(threads, logs, (method, params) => sent.push({ method, params }))
  // One store plays both parts, so here resuming is not lenient about a log that cannot be
  // written.
  const requests = threadRequests({
    threads,
    store,
    insistentStore: store,
    logs,
    active,
    journalDir: '/journal',
    // Undoing succeeds for whatever set it is given; refusals in these tests come from the handler
    // itself.
    undo: async (_, root) => ({ ok: true, paths: [`${root}/a`], message: 'Undone.' }),
    stopTurn: async () => {},
    forget: () => {},
  })
  const start = async (
    executionConfig: object = { version: 1, workspaceRoot: '/w' },
  ): Promise<ThreadState> => {
    const { thread } = await requests['thread/start']({ conversationId: 'c', cwd: '/w', executionConfig })
    // The very object that the cache holds, so a test that changes it changes what the handlers
    // see.
    return store.requireThread(thread.id)
  }
  return {
    threads,
    store,
    requests,
    sent,
    start,
    complaints,
    log: (id: string) => join(folder, `${id}.jsonl`),
  }
}

const turn = (id: string, status: TurnRecord['status'] = 'running'): TurnRecord => ({
  id,
  threadId: 't',
  status,
  startedAt: 1,
  usage: EMPTY_USAGE,
})
const message = (id: string, text = ''): AgentMessageItem => ({
  id,
  turnId: 'turn-1',
  type: 'agentMessage',
  phase: 'commentary',
  text,
  createdAt: 1,
})

/** When every thread has rested for long. */
const LATER = 1e9

/** Stores and publishes, as the turn engine does. */
function record(
  { store }: ReturnType<typeof open>,
  state: ThreadState,
  method: 'item/started' | 'item/completed',
  item: AgentMessageItem | FileChangeItem,
) {
  // The first call changes only memory, the second only the log and the listeners.
  store.putItem(state, item)
  store.publish(state.thread.id, method, { threadId: state.thread.id, item })
}

test('a restart gives back every thread as it was, also one cut short in the middle of a line', async () => {
  const before = open()
  const state = await before.start()
  const threadId = state.thread.id
  // Logs the text piece by piece but puts it into memory whole, so a replay equals the state only
  // if it joins the pieces in order.
  const stream = (itemId: string, ...texts: string[]) => {
    for (const text of texts)
      before.store.publish(threadId, 'item/agentMessage/delta', { threadId, itemId, text })
    before.store.putItem(state, message(itemId, texts.join('')))
  }
  // Not through `setStatus`, which would also renew `updatedAt`. The logged record carries just
  // the status, so a replay could not equal this state.
  state.thread = { ...state.thread, status: 'running' }
  before.store.publish(threadId, 'thread/status/changed', { threadId, status: 'running' })
  for (const id of ['stopped', 'running']) {
    before.store.putTurn(state, turn(id))
    before.store.publish(threadId, 'turn/started', { threadId, turn: turn(id) })
    // This item ends with its full text after the same text was streamed; a replay that added the
    // two would hold it twice.
    record(before, state, 'item/started', message(`${id}: done`))
    stream(`${id}: done`, 'never twice')
    record(before, state, 'item/completed', message(`${id}: done`, 'never twice'))
    record(before, state, 'item/started', message(`${id}: begun`))
    stream(`${id}: begun`, 'half ', 'a sentence')
    // The second turn gets no end, like one that was running when the process died.
    if (id === 'running') continue
    before.store.putTurn(state, turn(id, 'interrupted'))
    before.store.publish(threadId, 'turn/completed', { threadId, turn: turn(id, 'interrupted') })
  }
  const said = { role: 'user' as const, content: [{ type: 'text', text: 'hello' }] }
  // History has a path of its own: the message goes into the state by hand and into the log as an
  // internal record.
  state.providerMessages.push(said)
  before.store.appendInternal(threadId, { recordType: 'provider/message', threadId, message: said })
  // No line feed at the end, as when a write is cut off. The replay has to skip this piece and
  // keep all before it.
  appendFileSync(before.log(threadId), '{"method":"turn/comp')

  const after = open()
  expect(after.threads.get(threadId)).toEqual(state)

  // This daemon has not yet written to the log, so it checks the last byte, finds no line feed and
  // starts its record on a new line. Otherwise the status would be lost in the broken line.
  after.store.setStatus(after.store.requireThread(threadId), 'error')
  expect(open().threads.get(threadId)?.thread.status).toBe('error')
  // The mask leaves only the permission bits: the owner may read and write, others nothing.
  expect(statSync(before.log(threadId)).mode & 0o777).toBe(0o600)
})

test('half a line that a failed append left swallows no later record', async () => {
  const { start, store, log } = open()
  const state = await start()
  const file = log(state.thread.id)
  renameSync(file, `${file}.aside`)
  mkdirSync(file)
  // The failure also makes the logs forget that this one ended whole, which the next append
  // depends on.
  expect(() => store.setStatus(state, 'running')).toThrow('EISDIR')
  rmSync(file, { recursive: true })
  renameSync(`${file}.aside`, file)
  // Written behind the daemon's back, as the part of a record that a full disk still took.
  appendFileSync(file, '{"method":"thread/sta')

  store.setStatus(state, 'error')
  expect(open().threads.get(state.thread.id)?.thread.status).toBe('error')
})

test('a rewind empties the history, and what follows it counts', async () => {
  const before = open()
  const { thread } = await before.start()
  const threadId = thread.id
  const say = (text: string) =>
    before.store.appendInternal(threadId, {
      recordType: 'provider/message',
      threadId,
      message: { role: 'user', content: [{ type: 'text', text }] },
    })
  before.store.publish(threadId, 'turn/started', { threadId, turn: turn('turn-1') })
  before.store.publish(threadId, 'item/completed', { threadId, item: message('gone') })
  say('discarded')
  // Empties the history read so far, so `discarded` must not come back.
  before.store.publish(threadId, 'thread/rewound', {
    threadId,
    fromTurnId: 'turn-1',
    removedTurnIds: ['turn-1'],
    removedItemIds: ['gone'],
  })
  say('kept')
  say('an interrupted pause')
  // Takes back the newest message only: of `kept` and `an interrupted pause`, the first remains.
  before.store.appendInternal(threadId, {
    recordType: 'provider/drop-last',
    threadId,
    reason: 'interrupted_pause_turn',
  })

  // Read by a new daemon, since the first one's state was never given these messages.
  const state = open().threads.get(threadId)
  expect(state?.providerMessages.map(({ content }) => content[0]?.text)).toEqual(['kept'])
  expect([state?.items.size, state?.turns.size, state?.thread.status]).toEqual([0, 0, 'idle'])
})

test('a chatty command is logged in part, and a log that grew long is shortened to the same state', async () => {
  const before = open()
  const state = await before.start()
  const threadId = state.thread.id
  rewindThread(before.store, state, ['retried'])
  state.thread = { ...state.thread, status: 'running' }
  before.store.publish(threadId, 'thread/status/changed', { threadId, status: 'running' })
  const chunk = 'x'.repeat(64 * 1024)
  // Ten chunks of 64 KiB. The first four come to exactly the 256 KiB that are logged; from the
  // fifth on, they are only sent.
  for (let sent = 0; sent < 10; sent++) {
    before.store.publish(threadId, 'item/commandExecution/outputDelta', {
      threadId,
      itemId: 'command',
      stream: 'stdout',
      chunk,
    })
  }
  expect(before.sent.filter(({ method }) => method.endsWith('outputDelta'))).toHaveLength(10)
  // The four logged chunks and the JSON around them; all ten would be 640 KiB.
  expect(statSync(before.log(threadId)).size).toBeLessThan(300 * 1024)

  // The same item ten times at 128 KiB each: the log grows by about 1280 KiB, while the state
  // keeps one copy.
  for (let step = 0; step < 10; step++)
    record(before, state, 'item/completed', message('same', chunk + chunk))
  expect(open().threads.get(threadId)).toEqual(state)
  // The log now has some 1.5 MiB, far over the length at which shortening is tried. The state
  // needs little more than 128 KiB, less than half of that, so the log is replaced.
  before.threads.letGoOfIdle(LATER)
  expect(statSync(before.log(threadId)).size).toBeLessThan(300 * 1024)
  expect(open().threads.get(threadId)).toEqual(state)
})

test('an idle thread is let go and comes back whole, also when the disk was full at its end', async () => {
  const active = new Map<string, RunningTurn>()
  const daemon = open(active)
  const [idle, running] = [await daemon.start(), await daemon.start()]
  const { id } = idle.thread
  // An active turn must keep its thread in memory however long it has rested.
  active.set(running.thread.id, {} as RunningTurn)
  const log = daemon.log(id)
  renameSync(log, `${log}.aside`)
  mkdirSync(log)
  // The item is in memory by now and its record is not in the log, so this process alone knows of
  // it.
  expect(() => record(daemon, idle, 'item/completed', message('last', 'words'))).toThrow('EISDIR')

  // Rewriting the log fails as well while the directory is in the way. The thread must then stay,
  // or its last item would be gone.
  daemon.threads.letGoOfIdle(LATER)
  expect(daemon.threads.get(id)).toBe(idle)
  rmSync(log, { recursive: true })
  renameSync(`${log}.aside`, log)
  // With the file back in place, the whole state is written, including the item that the append
  // had missed.
  daemon.threads.completeLogs()
  expect(open().threads.get(id)).toEqual(idle)
  daemon.threads.letGoOfIdle(LATER)
  expect(daemon.threads.has(id)).toBe(false)
  // Equal but no longer the same object: it was read from the log again. The running thread below
  // is still the same one.
  expect(daemon.threads.get(id)).toEqual(idle)
  expect(daemon.threads.get(running.thread.id)).toBe(running)
})

test('a start finds the threads that were cut short, and reads no others', async () => {
  const before = open()
  const [fresh, done, undone] = [await before.start(), await before.start(), await before.start()]
  const [cut, long] = [await before.start(), await before.start()]
  // `fresh` never gets a status record, and `done` ends with an idle one. `cut` ends as running.
  for (const state of [done, cut, long, undone]) before.store.setStatus(state, 'running')
  record(before, long, 'item/completed', message('much', 'x'.repeat(10_000)))
  for (const state of [done, undone]) before.store.setStatus(state, 'idle')
  // The long record hides the idle status from a look at the log's end, so `undone` is listed
  // although no turn was cut short.
  record(before, undone, 'item/completed', message('much', 'x'.repeat(10_000)))

  const after = open()
  const unfinished = async () => (await after.requests['thread/unfinished']({})).threadIds.toSorted()
  expect(await unfinished()).toEqual([cut, long, undone].map(({ thread }) => thread.id).toSorted())
  expect([fresh, done].some(({ thread }) => after.threads.has(thread.id))).toBe(false)
  // No turn is open in these, so each ends up with a status as its last record: `cut` and `long`
  // become idle, and `undone` has its own status written again. That is why the next look finds
  // none.
  for (const { thread } of [cut, long, undone]) await after.requests['thread/resume']({ threadId: thread.id })
  expect(await unfinished()).toEqual([])
})

test('a turn whose end is missing from the log is over once another has begun, or its thread is idle', async () => {
  const { start, store } = open()
  const state = await start()
  const threadId = state.thread.id
  // Only the log hears of the turn and its item; the state in memory is not given them.
  const begin = (id: string) => {
    store.setStatus(state, 'running')
    store.publish(threadId, 'turn/started', { threadId, turn: turn(id) })
    const item = { id: `${id}: edit`, turnId: id, type: 'fileChange', status: 'running' } as FileChangeItem
    store.publish(threadId, 'item/started', { threadId, item })
  }
  // Replays the log in a new daemon each time and lists the turns first, then their items.
  const statuses = () => {
    const { turns, items } = open().threads.get(threadId) ?? state
    return [...turns.values(), ...(items.values() as Iterable<FileChangeItem>)].map(({ status }) => status)
  }
  begin('first')
  begin('second')
  // The second turn's start ends the first, together with the first one's edit.
  expect(statuses()).toEqual(['interrupted', 'running', 'interrupted', 'running'])
  store.setStatus(state, 'idle')
  expect(statuses()).toEqual(Array(4).fill('interrupted'))
  // An end that arrives late still counts for the turn. Its edit stays interrupted, since no
  // record tells how that ended.
  store.publish(threadId, 'turn/completed', { threadId, turn: { ...turn('second'), status: 'completed' } })
  expect(statuses()).toEqual(['interrupted', 'completed', 'interrupted', 'interrupted'])
})

test('resuming fails every turn that a restart cut short, but not the one that runs', async () => {
  const active = new Map<string, RunningTurn>()
  const daemon = open(active)
  const state = await daemon.start()
  const threadId = state.thread.id
  for (const id of ['lost-1', 'lost-2', 'live']) {
    daemon.store.putTurn(state, turn(id))
    daemon.store.putItem(state, { id, turnId: id, status: 'running' } as FileChangeItem)
  }
  active.set(threadId, { turnId: 'live' } as RunningTurn)
  // Forgets the notices of the start, so that only those of resuming are compared.
  daemon.sent.length = 0

  await daemon.requests['thread/resume']({ threadId })

  expect([...state.turns.values()].map(({ status }) => status)).toEqual(['failed', 'failed', 'running'])
  expect([...state.items.values()]).toMatchObject([
    { status: 'interrupted' },
    { status: 'interrupted' },
    { status: 'running' },
  ])
  const told = ['item/completed', 'turn/error']
  // For each lost turn, its item's end and then the error. No status follows, because the live
  // turn keeps its own.
  expect(daemon.sent.map(({ method }) => method)).toEqual([...told, ...told])
})

test('a thread that was killed between two turns is no longer busy once it is resumed', async () => {
  const daemon = open()
  const state = await daemon.start()
  // A working status without any turn, as if the process had died just before one began. Nothing
  // failed, so resuming gives idle and not an error.
  daemon.store.setStatus(state, 'running')
  const resumed = await daemon.requests['thread/resume']({ threadId: state.thread.id })
  expect(resumed.thread.status).toBe('idle')
})

test('a thread that cannot be logged does not begin', async () => {
  const { start, threads } = open()
  // Without its folder the log cannot be created. The clean-up after that must not fail on the
  // missing file, or its error would take the place of this one.
  renameSync(folder, `${folder}-aside`)
  await expect(start()).rejects.toThrow('ENOENT')
  renameSync(`${folder}-aside`, folder)
  expect(threads.oldest(1)).toEqual([])
})

test('the settings of a thread are fixed but for the attended flag', async () => {
  const { requests, start } = open()
  const { thread } = await start({ version: 1, developerInstructions: '' })
  // The async wrapper turns the handler's immediate throw into a rejection, which `rejects` needs.
  const update = (change: object) => async () =>
    requests['thread/settings/update']({ threadId: thread.id, ...change })
  await expect(update({ tier: 'pro' })).rejects.toThrow('The model is fixed')
  await expect(update({ effort: 'low' })).rejects.toThrow('The effort is fixed')
  await expect(update({ developerInstructions: 'x' })).rejects.toThrow('Instructions are fixed')
  // Naming a fixed setting is allowed as long as it reads as the present value; the unknown tier
  // does so too.
  await update({ tier: 'no such tier', effort: 'high', developerInstructions: '', attended: false })()
  expect(await requests['thread/read']({ threadId: thread.id })).toMatchObject({
    thread: { attended: false },
  })
})

test('a change is undone once, by the task it belongs to, and a deleted thread leaves nothing', async () => {
  const daemon = open()
  const state = await daemon.start()
  const threadId = state.thread.id
  const edit = { id: 'edit', type: 'fileChange', changeSetId: 'set' } as FileChangeItem
  record(daemon, state, 'item/completed', edit)
  // An edit whose undo was refused earlier because another stood in its way.
  const refusal = { undoStatus: 'conflict', resultSummary: 'Undo the later edit first.' } as const
  record(daemon, state, 'item/completed', { ...edit, id: 'earlier', changeSetId: 'earlier', ...refusal })

  const undo = (changeSetId: string) => daemon.requests['fileChange/undo']({ threadId, changeSetId })
  expect(await undo('another')).toMatchObject({
    ok: false,
    message: 'That change set is not part of this task.',
  })
  expect(await undo('set')).toMatchObject({ ok: true })
  expect(state.items.get('edit')).toMatchObject({ undoStatus: 'undone', resultSummary: 'Undone.' })
  // Undoing `set` may have cleared the way, so the refused edit can be tried again and its old
  // message is gone.
  expect(state.items.get('earlier')).toMatchObject({ undoStatus: 'available', resultSummary: undefined })

  await daemon.requests['thread/delete']({ threadId })
  // A notification that comes after the deletion must not create the log anew.
  daemon.store.publish(threadId, 'thread/archived', { threadId })
  expect(readdirSync(folder)).toEqual([])
  expect(() => daemon.requests['thread/read']({ threadId })).toThrow(`Thread ${threadId} was not found.`)
})

test('limits are held to their range, and only known tools are declared', async () => {
  const daemon = open()
  const state = await daemon.start()
  const threadId = state.thread.id
  for (const id of ['a', 'b', 'c']) daemon.store.putItem(state, message(id))
  // A limit of 0 counts as 1, which gives the newest item and not an empty list.
  expect(await daemon.requests['thread/items/list']({ threadId, limit: 0 })).toMatchObject({
    items: [{ id: 'c' }],
  })
  await daemon.requests['tool/dynamic/update']({
    threadId,
    dynamicTools: ['browser', 'browser', 7, 'open_file', 'memory_commit'],
  })
  // The new configuration was appended, so a replay has to let the later record win; the first
  // line is still the one from the start.
  expect(open().threads.get(threadId)?.config.dynamicTools).toEqual(['browser', 'memory_commit'])
  expect(readFileSync(daemon.log(threadId), 'utf8').split('\n')[0]).toContain('"thread/config"')
})

// Each row pairs what is sent with what must be read. Of version 2 not even a valid member is
// used, and the result is strict. In version 1 a bad member falls back by itself: `yes` is not
// `true`, 7 is dropped from the roots, 2.7 becomes 2 and -5 becomes no limit.
test.each([
  [
    { version: 2, webEnabled: true },
    { approvalPolicy: 'never', webEnabled: false, workspaceRoot: null },
  ],
  [
    { version: 1, approvalPolicy: 'sometimes', workspaceRoot: '' },
    { approvalPolicy: 'on-request', workspaceRoot: null },
  ],
  [
    { version: 1, sandbox: { enabled: 'yes', readableRoots: ['/a', 7] } },
    { sandbox: { enabled: false, readableRoots: ['/a'] } },
  ],
  [
    { version: 1, mission: { spendCapMicroUsd: 2.7, activeTimeLimitMs: -5 } },
    { mission: { spendCapMicroUsd: 2, activeTimeLimitMs: null } },
  ],
])('a configuration is read member by member: %j', (sent, read) => {
  // Compares only the members that the row names.
  expect(readExecutionConfig(sent, '/w', '/journal')).toMatchObject(read)
})
