/*
 * Runs dynamicTools against a thread fixture and a fake main process, and checks both sides of a
 * tool call: what the main process is asked, and what reaches the model and the timeline. The
 * helper call builds a new executor each time, lets the fake request return or throw what the test
 * gives, and hands back the result with the recorded requests. Timeline checks read the completed
 * items of the fixture. These belong to the thread, so they add up over several calls in one test
 * and start afresh in the next.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { DynamicToolResult } from '../../../shared/daemon/methods.ts'
import type { DynamicToolName } from '../../../shared/daemon/tool-names.ts'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import type { HostLink, ToolCall } from '../../contracts.ts'
import { type ThreadFixture, threadFixture } from '../../thread.fixture.ts'
import { type DynamicToolUse, dynamicTools } from './dynamic-tools.ts'

let thread: ThreadFixture
beforeEach(() => {
  thread = threadFixture()
})
afterEach(() => thread.remove())

const TASK = '01890a5d-ac96-774b-bcce-b302099a8057'

/**
 * The value travels as JSON text, so a bare string keeps its quotes: answer('No such task.',
 * false) reaches the model as "No such task." with the quotes around it.
 */
const answer = (value: unknown, success = true): DynamicToolResult => ({
  success,
  contentItems: [{ type: 'inputText', text: JSON.stringify(value) }],
})

/** Calls a tool that the main process answers as given; an error is its refusal. */
async function call(name: DynamicToolName, input: unknown, given: unknown, more?: Partial<ToolCall<never>>) {
  // Stays empty when a call is turned down before anything is sent, which is how a test tells a
  // local refusal from one by the main process.
  const asked: { method: string; params: unknown; timeoutMs: number | undefined }[] = []
  const request = async (method: string, params: unknown, options?: { timeoutMs?: number }) => {
    asked.push({ method, params, timeoutMs: options?.timeoutMs })
    // Thrown inside an async function, the error becomes a rejected promise, as with a real
    // request that fails.
    if (given instanceof Error) throw given
    return given
  }
  const execute = dynamicTools({
    store: thread.store,
    host: { request: request as HostLink['request'] },
  })
  const use: DynamicToolUse = { name, input }
  // The extras are spread last, so a test can replace the signal, the time left or the open card
  // of the fixture's call.
  const result = await execute({ ...thread.call(use), ...more })
  return { result, asked }
}

test('the main process gets what the validator made of the arguments, and the time the tool needs', async () => {
  // The blanks show which copy goes where: the main process gets the trimmed 'Reviewer', while the
  // timeline keeps the input as the model sent it.
  const title = ' Reviewer '
  const { asked } = await call('create_task', { title, instruction: 'Read it.' }, answer({}))
  const ids = { threadId: 'thread', turnId: 'turn', callId: 'call' }
  expect(asked).toEqual([
    {
      method: 'item/tool/call',
      params: { ...ids, tool: 'create_task', arguments: { title: 'Reviewer', instruction: 'Read it.' } },
      timeoutMs: 60_000,
    },
  ])
  expect(thread.completed()[0]).toMatchObject({ input: { title }, output: '{}', status: 'completed' })

  const fact = { summary: 'Likes tea', provenance: 'user_statement' }
  const memory = await call('memory_commit', { ...fact, extra: 1 }, answer({}))
  expect(memory.asked[0]?.params).toMatchObject({ arguments: fact })
  const browser = await call('browser', { action: 'read' }, answer({}))
  expect(browser.asked[0]?.timeoutMs).toBe(810_000)
})

test('arguments that the tool does not accept are not sent', async () => {
  // Two faults in one call: the title is empty once trimmed, and the unknown key more belongs to
  // no field, so it is reported under (root). The message must name both, so that the model can
  // mend them in one go.
  const { result, asked } = await call('create_task', { title: ' ', instruction: 'a', more: 1 }, answer({}))
  expect(asked).toEqual([])
  expect(result.text).toMatch(
    /^Those arguments do not match what create_task accepts: title .+; \(root\) .+more/,
  )
  expect(thread.completed()).toMatchObject([{ status: 'failed', output: result.text }])
})

test.each([
  [1000, 'denied'],
  [0, 'held'],
])('a call that is cut off with its card open, with %i ms left, is %s', async (left, decision) => {
  const input = { action: 'click', ref: 'a' }
  // Both rows end as interrupted with the card still open; only the time left differs. With 1000
  // ms left the decision is denied, with exactly 0 it is held.
  await call('browser', input, new Error('Aborted'), { awaitsPerson: () => true, timeLeft: () => left })
  expect(thread.completed()).toMatchObject([{ status: 'interrupted', decision }])
})

// Covers an empty answer of either kind, a refusal in words, a request that throws and an answer
// of the wrong shape. The last two leave open whether the tool took effect, so their text tells
// the model to check before it tries again. A plain string given to stringMatching serves as a
// pattern that may match anywhere in the text.
test.each([
  [{ success: true, contentItems: [] }, true, 'Done.'],
  [{ success: false, contentItems: [] }, false, 'read_task did not succeed.'],
  [answer('No such task.', false), false, '"No such task."'],
  [
    new Error('"item/tool/call" timed out after 60000ms'),
    false,
    'read_task did not return a result: "item/tool/call" timed out after 60000ms. It may or may not have taken effect — check current state before retrying.',
  ],
  [{}, false, /^read_task did not return a result: .+ check current state before retrying.$/],
])('%o reaches the model as a sentence', async (given, success, text) => {
  const { result } = await call('read_task', { task_id: TASK }, given)
  expect(result).toMatchObject({ success, text: expect.stringMatching(text) })
})

test('a call that the turn gave up on is interrupted, not failed', async () => {
  // The signal is aborted before the call starts, so the same kind of error that would otherwise
  // count as a failure is put down to the turn.
  const signal = AbortSignal.abort()
  const { result } = await call('read_task', { task_id: TASK }, new Error('aborted'), { signal })
  expect(result.success).toBe(false)
  expect(thread.completed()).toMatchObject([{ status: 'interrupted' }])
})

test('files of an answer are shown to the person and to the model, in their order', async () => {
  const files = ['a.xlsx', 'a.pdf'].map(name => ({ id: name, name }) as ArtifactRef)
  const given = { success: true, contentItems: files.map(artifact => ({ type: 'inputArtifact', artifact })) }
  const sheet = { name: 'A', columns: [{ header: 'n' }], rows: [[{ formula: '=1' }], [null]] }
  const { result } = await call('create_spreadsheet', { sheets: [sheet] }, given)
  expect(result.providerContent).toEqual(files.map(artifact => ({ type: 'ostrel_artifact', artifact })))
  // The first completed item is the tool call itself; the files follow it in the order of the
  // answer.
  expect(thread.completed().slice(1)).toMatchObject(
    files.map(artifact => ({ type: 'artifactCreated', callId: 'call', artifact, status: 'completed' })),
  )
})

test('the timeline tells each piece of news of another task once, and calls only finished work completed', async () => {
  const about = { task_id: TASK }
  const titled = { ...about, title: 'Reviewer' }
  // This answer carries no title, so the timeline falls back to 'Specialist', although the
  // arguments named a Reviewer.
  await call('create_task', { title: 'Reviewer', instruction: 'a' }, answer(about))
  await call('message_task', { ...about, message: 'a' }, answer(titled))
  const outcomes = ['working', 'failed', 'waiting_for_person', 'waiting_for_person', 'stopped', 'completed']
  // Eight waits give four items: working and a missing outcome are no news, and the second
  // waiting_for_person and the second completed repeat what was told last.
  for (const outcome of [...outcomes, 'completed', undefined])
    await call('wait_task', about, answer({ ...titled, action: 'idle', outcome }))
  // An answer without success adds nothing, so the list below holds only one message item.
  await call('message_task', { ...about, message: 'a' }, answer(titled, false))
  const activity = thread.completed().filter(({ type }) => type === 'subAgentActivity')
  expect(activity).toMatchObject([
    { kind: 'spawn', text: 'Specialist started.', taskId: TASK },
    { kind: 'message', text: 'Update sent to Reviewer.' },
    { kind: 'failed', text: 'Reviewer failed.' },
    { kind: 'waiting', text: 'Reviewer is waiting for you.' },
    { kind: 'stopped', text: 'Reviewer was stopped.' },
    { kind: 'result', text: 'Reviewer completed.', agentName: 'Reviewer' },
  ])
})

test('the browser goes to the person only when the main process has put it there', async () => {
  const input = { reason: '2fa', tab_id: 't1', extra: true }
  const refused = await call('request_browser_takeover', input, { acknowledged: false })
  expect(refused.result).toMatchObject({
    success: false,
    text: expect.stringMatching(/^That tab is not the active/),
  })
  const { result, asked } = await call('request_browser_takeover', input, { acknowledged: true })
  expect(asked).toMatchObject([
    {
      method: 'browser/requestTakeover',
      params: { threadId: 'thread', turnId: 'turn', reason: '2fa', tabId: 't1' },
    },
  ])
  expect(result.success).toBe(true)
  // Both calls wrote to the same thread, so a single item here also proves that the refused one
  // left no takeover behind.
  const takeovers = thread.completed().filter(({ type }) => type === 'browserTakeover')
  expect(takeovers).toMatchObject([{ reason: '2fa', state: 'requested' }])
})
