import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { ExecutionConfig } from '../../shared/daemon/threads.ts'
import type { ArtifactRef } from '../../shared/tasks/message-parts.ts'
import type { Authorize, HostLink } from '../contracts.ts'
import { ChangeJournal } from '../editing/change-journal.ts'
import { type ThreadFixture, threadFixture } from '../thread.fixture.ts'
import { toolCatalogue } from './catalogue.ts'
import { localTools } from './local-tools.ts'

/**
 * Holds one fixture at a time: a second `open` in the same test would replace the first, which
 * would then not be removed.
 */
let thread: ThreadFixture
afterEach(() => thread.remove())

const MISSION = { mission: { spendCapMicroUsd: null, activeTimeLimitMs: 60_000 } }
const CHAT_ONLY = { workspaceRoot: null }
// Nothing else of it is looked at.
const UNCONFINED = { sandbox: { enabled: false } as ExecutionConfig['sandbox'] }

const file = (name: string): ArtifactRef => ({
  id: name,
  name,
  mime: 'text/markdown',
  bytes: 4,
  sha256: 'f',
  kind: 'generated',
  format: 'markdown',
})

interface Parts {
  /** What the main process answers; an error is its refusal. */
  answer?: unknown
  /**
   * Left out, every call is allowed without asking.
   */
  authorize?: Authorize
  signal?: AbortSignal
}

/** A thread whose tools are called as the model calls them. */
function open(config: Partial<ExecutionConfig>, { answer, authorize, signal }: Parts = {}) {
  thread = threadFixture(config)
  // A request is noted before it is answered, so one that the host refuses shows up here as well.
  const asked: { method: string; params: unknown }[] = []
  const request = async (method: string, params: unknown) => {
    asked.push({ method, params })
    if (answer instanceof Error) throw answer
    return answer
  }
  const execute = localTools({
    store: thread.store,
    // It answers what the test says, whatever it is asked.
    host: { request: request as HostLink['request'] },
    authorize: authorize ?? (async () => ({ allowed: true, decision: 'auto', reason: '' })),
    journal: new ChangeJournal(join(thread.base, 'journal')),
    run: async () => ({ success: true, text: 'exit code: 0' }),
  })
  const { state, turn } = thread
  const call = (name: string, input: unknown) =>
    execute({ state, turn, use: { id: 'call', name, input }, signal: signal ?? new AbortController().signal })
  // Every call carries the id `call`, which is why the expected host request has `callId: 'call'`.
  return { call, asked }
}

// Names are joined in the order offered, so order counts as well as presence. The mission row
// enables `connector` before `browser` and still expects `browser connector`: the order is the
// catalogue's, not the configuration's. An enabled name that the catalogue does not know, such as
// `nonsense`, is dropped.
test.each([
  ['a task without a folder', { ...CHAT_ONLY, dynamicTools: ['nonsense'] }, 'create_artifact'],
  ['a task without confinement', UNCONFINED, 'create_artifact'],
  [
    'a mission in a folder',
    { ...MISSION, dynamicTools: ['connector', 'browser'] },
    'read_file list_dir search apply_patch shell_command create_artifact report_checkpoint browser connector',
  ],
])('%s is offered its tools', (_, config, names) => {
  open(config)
  const offered = toolCatalogue(thread.state.config).map(({ name }) => name)
  expect(offered.join(' ')).toBe(names)
})

const CHAT_ONLY_TEXT = 'This is a chat-only task. Start a new task with a workspace to use local tools.'
/**
 * "é" takes two bytes in UTF-8, so these 6,291,456 characters make 12 MiB. Counted in characters
 * the text would pass the 10 MiB limit, so the row that uses it shows that bytes are counted.
 */
const large = 'é'.repeat(6 * 1024 * 1024)
// Several rows pin down the order of the checks. `toString` must not be found through an object's
// prototype. A dynamic tool that the thread has not enabled is as unknown as an invented one.
// `read_file` with a stray `line` in a chat-only task is refused for its input, not for the
// missing folder, because validation comes first.
test.each([
  [{}, 'browser', { action: 'open' }, 'Unknown tool "browser". Nothing was executed.'],
  [{}, 'toString', {}, 'Unknown tool "toString". Nothing was executed.'],
  [
    {},
    'apply_patch',
    { __unparsed_input__: '{"pat' },
    /^Invalid input for apply_patch at patch: .+ Nothing was/,
  ],
  [{}, 'list_tasks', {}, /^Unknown tool/],
  [{ dynamicTools: ['nonsense'] }, 'nonsense', {}, /^Unknown tool/],
  [
    CHAT_ONLY,
    'read_file',
    { path: 'a', line: 1 },
    /^Invalid input for read_file: .+line.+ Nothing was executed.$/,
  ],
  [CHAT_ONLY, 'read_file', { path: 'a' }, CHAT_ONLY_TEXT],
  [UNCONFINED, 'shell_command', { cmd: 'ls' }, CHAT_ONLY_TEXT],
  [{}, 'create_artifact', { name: ' ', format: 'text', content: '' }, 'Invalid artifact name or format.'],
  [{}, 'create_artifact', { name: 'a', format: 'text', content: large }, 'Artifact content exceeds 10 MiB.'],
  [
    {},
    'report_checkpoint',
    { status: 'complete', accomplished: [], remaining: [], evidence: [] },
    'This task is not a Mission, so it has no checkpoints to report.',
  ],
])('with %o, %s is refused before anything happens', async (config, name, input, text) => {
  const { call, asked } = open(config)
  // `stringMatching` turns a plain string into a regular expression, so those rows match anywhere
  // in the text and only the patterns with "^" or "$" are anchored.
  expect(await call(name, input)).toEqual({ success: false, text: expect.stringMatching(text) })
  expect([asked, thread.sent]).toEqual([[], []])
})

test('a text becomes a file of the task, with the sources that can be opened', async () => {
  const { call, asked } = open(CHAT_ONLY, { answer: { artifact: file('plan.md') } })
  const source = { title: 'Source', url: 'https://example.com/a' }
  const source_references = [
    source,
    { title: 'Local', url: 'file:///etc/passwd' },
    { title: 'None', url: 'a' },
  ]
  // The spaces around the name are there to be trimmed, and of the three sources only the https
  // one may get through: `file:` is not to be opened, and `a` is no complete address.
  const input = { name: ' plan ', format: 'markdown', content: 'text', source_references }
  const result = await call('create_artifact', input)
  expect(result).toEqual({ success: true, text: JSON.stringify({ artifact: file('plan.md') }) })
  const sent = { name: 'plan', format: 'markdown', content: 'text', sourceReferences: [source] }
  expect(asked).toEqual([
    { method: 'artifact/create', params: { threadId: 'thread', turnId: 'turn', callId: 'call', ...sent } },
  ])
  // The summary says `plan.md` although `plan` was sent, so the name has to come from the host's
  // answer.
  expect(thread.completed()).toMatchObject([
    { status: 'completed', artifact: file('plan.md'), resultSummary: 'Created plan.md.' },
  ])
})

test('a file that the main process refuses is a failure that the model reads', async () => {
  const { call } = open({}, { answer: new Error('Artifact owner task was not found.') })
  const text = 'Artifact owner task was not found.'
  // Empty content is valid here: the call gets as far as the host, whose refusal is the text
  // expected below.
  const result = await call('create_artifact', { name: 'a', format: 'text', content: '' })
  expect(result).toEqual({ success: false, text })
  expect(thread.completed()).toMatchObject([{ status: 'failed', resultSummary: text }])
})

test('a mission says where it stands', async () => {
  const { call } = open({ ...CHAT_ONLY, ...MISSION })
  const report = { status: 'continue', accomplished: ['one'], remaining: ['two'], evidence: ['a.md'] }
  // A blank question counts as none: it is trimmed to an empty string and stored as null.
  expect(await call('report_checkpoint', { ...report, question: ' ' })).toMatchObject({ success: true })
  expect(thread.completed()).toMatchObject([{ ...report, question: null, synthesized: false }])
})

test('what a tool leaves open when it breaks is ended, and nothing else', async () => {
  const { call } = open({}, { authorize: () => Promise.reject(new Error('The person cannot be asked.')) })
  // Its result is not looked at. It only gives the thread an earlier call with the same id, whose
  // items the next failure must leave alone.
  await call('create_artifact', { name: 'a', format: 'text', content: '' })
  const before = thread.completed().length
  expect(await call('shell_command', { cmd: 'touch a' })).toEqual({
    success: false,
    text: 'The person cannot be asked.',
  })
  const ended = thread.completed().slice(before)
  // `toMatchObject` also compares the length of arrays, so ending an older item a second time
  // would fail here.
  expect(ended).toMatchObject([{ type: 'commandExecution', status: 'failed' }])
})

test('a cancelled turn is no result, and leaves nothing open', async () => {
  const authorize = () => Promise.reject(new Error('aborted'))
  // The signal is aborted before the call starts. That is what turns the authorizer's rejection
  // into a thrown error and an `interrupted` item, where the test above gets a result and a
  // `failed` one.
  const { call } = open({}, { authorize, signal: AbortSignal.abort() })
  await expect(call('shell_command', { cmd: 'touch a' })).rejects.toThrow('aborted')
  expect(thread.completed()).toMatchObject([{ type: 'commandExecution', status: 'interrupted' }])
})
