/*
 * Plays out the ways in which a turn ends other than by the model's last word: a stop, an approval
 * that is held or declined, a failed answer, a log that cannot be written, a daemon that is killed
 * or shut down, and a retry. `start` prepares a host, two files that hold `before`, and a thread.
 * `host.model` lines up the answers, and a function among their parts runs in the middle of the
 * stream, which places an event at an exact point. `host.history()` shows what the last request
 * carried, so several tests run a further turn to see what the model learns of the ending.
 */
import { mkdirSync, readFileSync, renameSync, rmdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ProviderBlock } from '../../src/agentd/contracts.ts'
import { RpcCallError, RpcError } from '../../src/shared/daemon/rpc.ts'
import type { ApprovalDecision } from '../../src/shared/tasks/approvals.ts'
import { HELD_EFFECT_RESULT } from '../../src/shared/tasks/held-effects.ts'
import {
  call,
  fails,
  type ScriptedHostOptions,
  type Step,
  say,
  search,
  startScriptedHost,
  think,
} from '../harness/scripted-host.ts'

async function start(handlers: ScriptedHostOptions['handlers'] = {}) {
  const host = await startScriptedHost({ handlers })
  onTestFinished(host.end)
  const file = (name: string) => join(host.workspace, name)
  for (const name of ['note.txt', 'other.txt']) writeFileSync(file(name), 'before\n')
  return {
    host,
    threadId: await host.startThread({ webEnabled: true, dynamicTools: ['connector'] }),
    write: (name: string, text: string) => writeFileSync(file(name), text),
    text: (name: string) => readFileSync(file(name), 'utf8'),
  }
}
const read = () => call('read_file', { path: 'note.txt' })
/**
 * The patch applies only where the file still holds `from`, so a second edit with the defaults
 * needs the text `before` to be back in place.
 */
const edit = (path: string, from = 'before', to = 'after') =>
  call('apply_patch', {
    patch: `*** Begin Patch\n*** Update File: ${path}\n@@\n-${from}\n+${to}\n*** End Patch`,
  })
const UNFINISHED =
  'failed: The local runtime restarted before this tool completed. Do not assume it ran; inspect current state before retrying.'

const STOPPED = expect.stringContaining('or ended because Orvo was quit.')

/**
 * Each row holds the moment of the stop, the answer that leads up to it, and what the next request
 * carries after 'Work.'. In the first row only 'I am ' survives: the thought and the call that had
 * not run are gone. In the third the finished read keeps its result and the edit is reported as
 * unfinished.
 */
const stops: [string, (stop: () => unknown, isRead: () => unknown) => Step, string[][]][] = [
  [
    'the model speaks',
    (stop, isRead) => [think('Who?'), say('I am '), read(), isRead, stop, say('still here.')],
    [
      ['assistant', 'I am '],
      ['user', STOPPED, 'Go on.'],
    ],
  ],
  ['the provider searches', stop => [search('s1', 'orvo'), stop], [['user', STOPPED, 'Go on.']]],
  [
    'the person is asked',
    () => [read(), edit('note.txt')],
    [
      ['assistant', 'read_file', 'apply_patch'],
      ['user', 'tool_result', UNFINISHED],
      ['user', STOPPED, 'Go on.'],
    ],
  ],
  [
    'a command runs',
    () => [call('shell_command', { cmd: 'echo begun && sleep 600' }), read()],
    [
      ['assistant', 'shell_command', 'read_file'],
      ['user', UNFINISHED, UNFINISHED, STOPPED, 'Go on.'],
    ],
  ],
]
test.each(stops)('a turn is stopped while %s, and the next one goes on', async (_, step, rest) => {
  const { host, threadId, text } = await start({
    'item/fileChange/requestApproval': () => {
      void stop()
      return new Promise(() => {})
    },
  })
  const stop = () => host.stop(threadId)
  // The command prints `begun` and then sleeps, so its first output stops the turn while it is
  // surely still running.
  host.client.on('item/commandExecution/outputDelta', stop)
  // Holds the stream until a piece of the message has reached the client. Without this wait the
  // stop could come before 'I am ' was passed on, and the expected history would not be certain.
  const isRead = () =>
    expect.poll(() => host.heard.some(({ method }) => method === 'item/agentMessage/delta')).toBe(true)
  host.model(step(stop, isRead))
  expect(await host.run(threadId, 'Work.')).toMatchObject({
    status: 'interrupted',
    error: 'Stopped safely. You can continue from this thread.',
  })
  // Items without a status are passed over; of the others none may be left looking as if it were
  // still at work.
  for (const item of await host.items(threadId)) {
    if ('status' in item) expect(item.status).not.toBe('running')
  }

  host.model([say('On it.')])
  expect(await host.run(threadId, 'Go on.')).toMatchObject({ status: 'completed' })
  expect(host.history()).toEqual([['user', 'Work.'], ...rest])
  expect(text('note.txt')).toBe('before\n')
})

test("a stop forgets the guardian's verdicts and the task's process groups", async () => {
  const host = await startScriptedHost({ guardian: true })
  onTestFinished(host.end)
  const threadId = await host.startThread({ fileEdits: 'auto-reversible' })
  const groups = join(host.dataFolder, 'runtime-state/process-groups.json')
  const verdict = [say('{"riskLevel":"low","rationale":"A small edit.","outcome":"allow"}')]
  // Puts the old text back first, so that both runs ask for the very same edit and a kept verdict
  // would fit the second one. The answers are used in order: the edit, the guardian's verdict on
  // it, then `last`.
  const editThen = (last: Step) => {
    writeFileSync(join(host.workspace, 'note.txt'), 'before\n')
    host.model([edit('note.txt')], verdict, last)
    return host.run(threadId, 'Edit.')
  }
  // A marker that is no list at all: finding `[]` afterwards proves that the file was written
  // anew, not that it was empty from the start.
  writeFileSync(groups, 'not yet cleared')
  await editThen([() => host.stop(threadId), say('Still here.')])
  await expect.poll(() => readFileSync(groups, 'utf8')).toBe('[]')
  await editThen([say('Done.')])
  const verdicts = host.heard.filter(({ method }) => method === 'guardian/assessed')
  // The second `cached: false` is the point: the same edit is assessed again, since the stop lies
  // between the two.
  expect(verdicts).toMatchObject([{ params: { cached: false } }, { params: { cached: false } }])
})

const answers: [ApprovalDecision, object, string][] = [
  [
    { decision: 'hold' },
    { endCause: 'approval_held', error: 'This turn stopped at a question that is waiting for you.' },
    HELD_EFFECT_RESULT,
  ],
  [
    { decision: 'deny', source: 'person', reason: 'Leave that file alone.' },
    { endCause: 'approval_declined', error: 'This turn stopped because the action it needed was declined.' },
    'Leave that file alone.',
  ],
]
test.each(answers)(
  'the answer %j ends the turn, and the next one knows of it and of what did run',
  async (answer, ending, told) => {
    const { host, threadId } = await start({ 'item/fileChange/requestApproval': () => answer })
    // The three calls meet three fates: the first read runs, the edit gets the answer, and the
    // last read is never begun. The third entry of the history lists their results in that order.
    host.model([read(), edit('note.txt'), read()])
    expect(await host.run(threadId, 'Work.')).toMatchObject({ status: 'interrupted', ...ending })
    host.model([say('Then not.')])
    expect(await host.run(threadId, 'Go on.')).toMatchObject({ status: 'completed' })
    const notRun = 'failed: This has not run, since the turn ended before it.'
    expect(host.history()?.[2]).toEqual(['user', 'tool_result', `failed: ${told}`, notRun])
  },
)

// The second element is a function because the test needs two separate calls from it. In the last
// row the decision only selects the expected text 'No.'; the refusal itself comes from the
// `item/tool/call` handler below.
test.each<[string, () => ProviderBlock, ApprovalDecision]>([
  ['declined edit', () => edit('note.txt'), { decision: 'deny', source: 'person', reason: 'No.' }],
  ['edit that is put off', () => edit('note.txt'), { decision: 'hold' }],
  ['refused mail', () => call('connector', { action: 'invoke' }), { decision: 'deny' }],
])('after the %s the agent first reads what the person has written meanwhile', async (_, act, answer) => {
  // Sends the direction before the answer is returned, so it is already waiting when the call is
  // settled. `host` and `turn` are assigned further down, so this must not run before `startTurn`
  // has returned.
  const meanwhile = async <T>(result: T) => {
    await host.steer(turn, 'Only read it.')
    return result
  }
  const { host, threadId } = await start({
    'item/fileChange/requestApproval': () => meanwhile(answer),
    'item/tool/call': () =>
      meanwhile({ success: false, contentItems: [{ type: 'inputText', text: 'No.' }], decision: 'denied' }),
  })
  host.model([act(), act()], [say('I only read it.')])
  const turn = await host.startTurn(threadId, 'Work.')
  // In the test before this one a held or declined edit interrupts the turn. Here a message is
  // waiting, so the turn goes on to a second answer and completes.
  expect(await host.ended(turn)).toMatchObject({ status: 'completed' })
  expect(host.history()?.slice(2)).toEqual([
    [
      'user',
      `failed: ${answer.decision === 'hold' ? HELD_EFFECT_RESULT : 'No.'}`,
      'failed: This has not run, since a message from the person came first.',
    ],
    ['user', expect.stringContaining('The person added this direction'), 'Only read it.'],
  ])
})

test('a failed answer fails the turn with its reason, and what the person added is not lost', async () => {
  const { host, threadId } = await start()
  // The direction is taken in while the answer is still streaming, and the failure follows it. It
  // must therefore outlive a turn that has no further step to read it.
  host.model([say('So'), () => host.steer(turn, 'Hurry.'), fails('The model is overloaded.', 529)])
  const turn = await host.startTurn(threadId, 'Work.')
  expect(await host.ended(turn)).toMatchObject({
    status: 'failed',
    error: 'The model is overloaded.',
    errorStatus: 529,
  })
  expect((await host.client.request('thread/read', { threadId })).thread.status).toBe('error')

  // So ends a stream when the main process stops the task, before it says so.
  host.model([say('One, two'), fails('the turn was interrupted')])
  expect(await host.run(threadId, 'Again.')).toMatchObject({ status: 'interrupted' })
  // 'So' from the failed answer is not in the history, but the direction given during it is. What
  // the interrupted answer said, 'One, two', appears only in the next request, checked below.
  expect(host.history()).toEqual([
    ['user', 'Work.'],
    ['user', expect.stringContaining('The person added this direction'), 'Hurry.'],
    ['user', 'Again.'],
  ])
  host.model([say('Three.')])
  await host.run(threadId, 'Go on.')
  expect(host.history()?.slice(3)).toEqual([
    ['assistant', 'One, two'],
    ['user', STOPPED, 'Go on.'],
  ])
})

test('a request that the main process refuses fails the turn with its code', async () => {
  const { host, threadId } = await start({
    'model/request': () => Promise.reject(new RpcCallError(RpcError.PolicyDenied, 'no provider key')),
  })
  expect(await host.run(threadId, 'Work.')).toMatchObject({
    status: 'failed',
    error: 'no provider key',
    errorCode: RpcError.PolicyDenied,
  })
})

test('a turn that can no longer be logged still ends, and none begins until it can', async () => {
  const { host, threadId } = await start()
  const log = join(host.dataFolder, '.orvo-rollouts', `${threadId}.jsonl`)
  // A directory in the place of the log makes each write to it fail with EISDIR, while the real
  // log is kept aside to be put back later.
  const block = () => {
    renameSync(log, `${log}.aside`)
    mkdirSync(log)
  }
  host.model([say('One '), block, say('two.')])
  expect(await host.run(threadId, 'Count.')).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('EISDIR'),
  })
  expect(host.complaints()).toContain('could not write the log of task')

  const clientMessageId = 'message'
  await expect(host.startTurn(threadId, 'Again.', { clientMessageId })).rejects.toThrow('EISDIR')
  const { thread, totalTurns } = await host.client.request('thread/snapshot', { threadId })
  // One turn in total: the refused start has left no second one behind.
  expect([thread.status, totalTurns]).toEqual(['error', 1])
  // The directory has to go first, since a file cannot be renamed over it. `rmdirSync` removes
  // only an empty one, so it would also fail if something had been put inside.
  rmdirSync(log)
  renameSync(`${log}.aside`, log)
  host.model([say('One, two.')])
  // The id of the refused message is used again and now begins a turn, so the refusal did not use
  // it up.
  expect(await host.run(threadId, 'Again.', { clientMessageId })).toMatchObject({ status: 'completed' })
})

test('a daemon killed in the middle of a turn comes back with all that was said', async () => {
  const { host, threadId } = await start({
    'item/fileChange/requestApproval': () => new Promise(() => {}),
  })
  // Listens before the turn starts; a listener added later could miss the event and wait for ever.
  const begins = new Promise(resolve => host.client.on('item/fileChange/patchUpdated', resolve))
  host.model([say('I change it.'), edit('note.txt')])
  const turn = await host.startTurn(threadId, 'Work.')
  await begins
  // The approval stays open, so no further step can read this direction before the restart. It has
  // to come back from what was stored.
  await host.steer(turn, 'Hurry.')
  await host.restart()
  const { thread } = await host.client.request('thread/resume', { threadId })
  expect(thread.status).toBe('error')
  const { turns } = await host.client.request('thread/turns/list', { threadId })
  expect(turns).toMatchObject([
    { id: turn.id, status: 'failed', error: expect.stringContaining('Send again') },
  ])

  host.model([say('Where was I?')])
  expect(await host.run(threadId, 'Go on.')).toMatchObject({ status: 'completed' })
  // The unanswered edit is reported as unfinished, and 'Hurry.' stands beside that result, ahead
  // of the new request.
  expect(host.history()).toEqual([
    ['user', 'Work.'],
    ['assistant', 'I change it.', 'apply_patch'],
    ['user', UNFINISHED, 'Hurry.'],
    ['user', 'Go on.'],
  ])
})

test('a daemon that is asked to end stops its turns first', async () => {
  const { host, threadId } = await start()
  host.model([say('I am '), () => host.client.request('shutdown', {}), say('still here.')])
  expect(await host.run(threadId, 'Work.')).toMatchObject({ status: 'interrupted' })
  await host.restart()
  const { thread, turns } = await host.client.request('thread/snapshot', { threadId })
  // After an orderly shutdown the thread is `idle` and the turn `interrupted`; after the kill in
  // the test above they were `error` and `failed`.
  expect([thread.status, turns[0]?.status]).toEqual(['idle', 'interrupted'])
})

test('a retry takes back the attempt that it replaces, or tells the model what stays of it', async () => {
  const { host, threadId, write, text } = await start()
  host.model([say('Hello.')], [edit('note.txt')], [say('Done.')])
  await host.run(threadId, 'Hi.')
  const clientMessageId = 'message'
  // This turn uses the two answers that are left, the edit and 'Done.', because the first turn
  // took only 'Hello.'.
  const first = await host.run(threadId, 'Work.', { clientMessageId })
  expect(text('note.txt')).toBe('after\n')

  // The edit of `note.txt` looks for `before` again, so it can succeed only once the replaced
  // attempt's change has been taken back.
  host.model([edit('note.txt'), edit('other.txt')], [call('shell_command', { cmd: 'true' })], [say('Done.')])
  const again = { clientMessageId, replaceFromTurnId: first.id }
  const second = await host.run(threadId, 'Work.', again)
  expect(host.history()?.slice(0, 4)).toEqual([
    ['user', 'Hi.'],
    ['assistant', 'Hello.'],
    ['user', 'Work.'],
    ['assistant', 'apply_patch', 'apply_patch'],
  ])
  // The same retry sent again is refused, since `first` has already been replaced. With the
  // message id alone, the next line gets the existing second turn back and no new one.
  await expect(host.startTurn(threadId, 'Work.', again)).rejects.toThrow('no longer the latest turn')
  expect((await host.startTurn(threadId, 'Work.', { clientMessageId })).id).toBe(second.id)

  // The person's own text now stands where the agent's change was, so taking that change back
  // would destroy it.
  write('other.txt', 'mine\n')
  host.model([say('I see.')])
  await host.run(threadId, 'Work.', { replaceFromTurnId: second.id })
  const [, note] = host.history()?.at(-1) ?? []
  expect(note).toContain(
    `remain applied: ${join(host.workspace, 'other.txt')}, ${join(host.workspace, 'note.txt')}. Shell commands`,
  )
  // Neither file is touched. `note.txt` stays at `after` although nobody else changed it, and the
  // note to the model names both files, so the attempt is kept as a whole.
  expect([text('note.txt'), text('other.txt')]).toEqual(['after\n', 'mine\n'])
})
