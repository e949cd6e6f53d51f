/*
 * Checks what later requests carry after the provider has refused one, the model has declined one,
 * or an answer was cut off. start() runs a greeting first, so the histories begin with the same
 * two messages and a test's own start at index 2. Failures are queued as steps with the provider's
 * wording, since the daemon has to tell from it whether a file, an old search or the account is at
 * fault. The tests then go on in the same thread, by a new message or by turn/continue, and
 * compare host.history() with what should be left.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { MessagePart } from '../../src/shared/tasks/message-parts.ts'
import {
  call,
  fails,
  type ScriptedHostOptions,
  type Step,
  say,
  search,
  searchResult,
  startScriptedHost,
  stopFor,
  think,
} from '../harness/scripted-host.ts'

async function start(handlers: ScriptedHostOptions['handlers'] = {}) {
  const host = await startScriptedHost({ handlers })
  onTestFinished(host.end)
  const threadId = await host.startThread({ dynamicTools: ['connector'] })
  host.model([say('Hello.')])
  // Takes up the one queued answer, so a test's own script starts with an empty queue.
  await host.run(threadId, 'Hi.')
  return { host, threadId }
}
/**
 * The name is also the id, so the files in one message stay distinct and a notice can be matched
 * by name.
 */
const file = (name: string): MessagePart => ({
  v: 1,
  type: 'artifact',
  artifact: { id: name, name, mime: '', bytes: 1, sha256: '', kind: 'attachment', format: 'pdf' },
})
const greeting = [
  ['user', 'Hi.'],
  ['assistant', 'Hello.'],
]
/**
 * The text that takes the place of the refused file. It names secret.pdf, so a notice about
 * another file does not match.
 */
const leftOut = expect.stringMatching(/refused a request with the file "secret\.pdf"/)

test('a file that the provider refuses costs one turn, also when the history is made anew', async () => {
  const { host, threadId } = await start()
  // The first file is accepted and answered, and the second is refused. So the test can tell
  // leaving out the refused file from leaving out all files.
  host.model([say('I see.')], [fails('400 The PDF specified is password protected.', 400)])
  const read = await host.run(threadId, '', { input: [file('open.pdf')] })
  const refused = await host.run(threadId, '', { input: [file('secret.pdf')] })
  expect([read.status, refused.status]).toEqual(['completed', 'failed'])

  host.model([say('Yes.')])
  expect(await host.run(threadId, 'Still there?')).toMatchObject({ status: 'completed' })
  // The notice stays where the file was, in a message of its own, and the new question follows as
  // a separate one.
  const history = [...greeting, ['user', 'ostrel_artifact'], ['assistant', 'I see.'], ['user', leftOut]]
  expect(host.history()).toEqual([...history, ['user', 'Still there?']])

  const log = join(host.dataFolder, '.orvo-rollouts', `${threadId}.jsonl`)
  // The logs of earlier versions do not say why a turn failed.
  const lines = readFileSync(log, 'utf8')
    .replace(/"failure":{"kind":"\w+"},/g, '')
    .split('\n')
  // Drops the records whose type begins with "provider/" as well, so the restarted daemon has to
  // build the history from the other records of the thread. The log must be changed before the
  // restart, or the old state would be tested.
  writeFileSync(log, lines.filter(line => !line.startsWith('{"recordType":"provider/')).join('\n'))
  await host.restart()
  host.model([say('Yes.')])
  await host.run(threadId, 'And now?')
  // Five entries: the two of the greeting, the good file, its answer and the notice. They must
  // come out as they did before the restart.
  expect(host.history()?.slice(0, 5)).toEqual(history)
})

test('of several files only the one is left out that the provider names', async () => {
  const { host, threadId } = await start()
  // Both positions count from zero. Message 2 is the first after the greeting, and its content 2
  // is the third block, after "Look." and open.pdf, which makes it secret.pdf.
  const refusal = 'messages.2.content.2.pdf.source.base64.data: The PDF specified is password protected.'
  host.model([fails(`400 ${refusal}`, 400)], [say('I see.')])
  const words: MessagePart = { v: 1, type: 'text', text: 'Look.' }
  await host.run(threadId, '', { input: [words, ...['open.pdf', 'secret.pdf', 'other.pdf'].map(file)] })
  await host.run(threadId, 'Go on without it.')
  expect(host.history()?.[2]).toEqual(['user', 'Look.', 'ostrel_artifact', leftOut, 'ostrel_artifact'])
})

test('a refused request that is tried again goes out without what may have been at fault, and stays once', async () => {
  const { host, threadId } = await start()
  // Unlike the refusal above, this one names no block, so any file in the history may be at fault.
  const tooLarge = [fails('413 Request exceeds the maximum size', 413)]
  // The file is accepted at first. "Sum up." and the first continuation are both refused for size,
  // and the second continuation gets through.
  host.model([say('I see.')], tooLarge, tooLarge, [say('Yes.')])
  await host.run(threadId, '', { input: [file('secret.pdf')] })
  let { id: turnId } = await host.run(threadId, 'Sum up.')
  for (const clientMessageId of ['second', 'third']) {
    const { turn } = await host.client.request('turn/continue', { threadId, turnId, clientMessageId })
    // The next round has to go on from the attempt just made, so the id moves along with it.
    turnId = (await host.ended(turn)).id
  }
  // The file gives way to the notice even in a message that was answered before. Of the three
  // attempts, the first and the last are left, so the request does not pile up.
  expect(host.history()?.slice(2)).toEqual([
    ['user', leftOut],
    ['assistant', 'I see.'],
    ['user', 'Sum up.'],
    ['user', expect.stringContaining('the same request'), 'Sum up.'],
  ])
})

test('a request that is refused for one reason after the other heeds each of them', async () => {
  const { host, threadId } = await start()
  // A search, its result and an answer; the id keeps the searches of two attempts apart.
  const found = (id: string) => [
    search(id, 'rye'),
    searchResult(id, 'https://example.com/'),
    say('It is rye.'),
  ]
  const foreign = [fails('400 Invalid `encrypted_content` in `search_result` block', 400)]
  const tooLarge = [fails('413 Request exceeds the maximum size', 413)]
  const noCredit = [fails('400 Your credit balance is too low to access the API.', 400)]
  // The question takes the first search, and the message with the file is refused as too large.
  // The continuations then meet a foreign search, a new search with a connector call that ends for
  // want of credit, a foreign search again, and at last "Yes."
  host.model(found('s1'), tooLarge, foreign, [...found('s2'), call('connector')], noCredit, foreign)
  host.model([say('Yes.')])
  await host.run(threadId, 'Which grain?')
  let { id: turnId } = await host.run(threadId, '', { input: [file('secret.pdf')] })
  for (const clientMessageId of ['2', '3', '4', '5']) {
    const { turn } = await host.client.request('turn/continue', { threadId, turnId, clientMessageId })
    turnId = (await host.ended(turn)).id
  }
  const history = host.history()
  // The latest refusal was about searches, yet the file refused four attempts earlier is still
  // left out. A reason must not be forgotten when another one follows.
  expect(history?.slice(2, 5)).toEqual([
    ['user', 'Which grain?'],
    ['assistant', 'It is rye.'],
    ['user', leftOut],
  ])
  // Covers the search of the later attempt as well as the first one, wherever they stood.
  expect(history?.flat()).not.toContain('web_search')
})

test('for want of credit no file is blamed', async () => {
  const { host, threadId } = await start()
  // The same status 400 as for an unreadable file, so only the wording tells the two apart.
  host.model([fails('400 Your credit balance is too low to access the API.', 400)], [say('I see.')])
  await host.run(threadId, '', { input: [file('plan.pdf')] })
  await host.run(threadId, 'Now?')
  // The file goes out again with the next message and has no notice in its place.
  expect(host.history()).toContainEqual(['user', 'ostrel_artifact'])
})

test('a turn that the model declined leaves its history, but not what was done in it', async () => {
  const { host, threadId } = await start()
  writeFileSync(join(host.workspace, 'note.txt'), 'before\n')
  const patch = '*** Begin Patch\n*** Update File: note.txt\n@@\n-before\n+after\n*** End Patch'
  // The patch is applied in the first step, and the refusal comes in the second, after a word was
  // already said. So the turn has both a real effect and half an answer.
  host.model([think('Hm.'), call('apply_patch', { patch })], [say('Then'), fails('refusal:cyber — No.')])
  expect(await host.run(threadId, 'Break in.')).toMatchObject({ status: 'failed' })

  host.model([say('Gladly.')], [say('Sure.')])
  await host.run(threadId, 'Bake a cake.')
  // The s flag lets the pattern run over several lines, and without the m flag its end is the end
  // of the whole text, so the edit is the last thing told.
  const trace = expect.stringMatching(/declined.*stays:\n- edited .*note\.txt$/s)
  // An exact match: the declined message, the thought and the half answer are all gone, and the
  // trace alone stands for the turn.
  expect(host.history()).toEqual([...greeting, ['user', trace], ['user', 'Bake a cake.']])
  // The person still sees the message in the thread; it is kept from the model only.
  expect(await host.items(threadId)).toContainEqual(
    expect.objectContaining({ type: 'userMessage', parts: [expect.objectContaining({ text: 'Break in.' })] }),
  )
})

test('a declined request that goes on hears of what failed before, and of what never reported back', async () => {
  // The connector's handler rejects, so the call was sent out but no result ever came. It may have
  // taken effect, which is why it is told differently from the command that failed.
  const { host, threadId } = await start({ 'item/tool/call': () => Promise.reject(new Error('gone')) })
  const mail = { action: 'invoke', connector_id: 'gmail', operation: 'send', input: { to: 'ada' } }
  // The command creates its file and then exits with 1, so a failed command, too, can have left
  // something behind.
  host.model(
    [call('shell_command', { cmd: 'touch sent; exit 1' }), call('connector', mail)],
    [fails('refusal:bio')],
    [say('Gladly.')],
  )
  const { id: turnId } = await host.run(threadId, 'Tell Ada.')
  const again = { threadId, turnId, clientMessageId: 'again' }
  await host.ended((await host.client.request('turn/continue', again)).turn)
  const work = expect.stringMatching(
    /\n- ran touch sent; exit 1 \(failed\)\n- connector .*ada.* \(never reported back\)/,
  )
  // The declined turn leaves its trace as a message, and the continuation tells the same work once
  // more before the request.
  expect(host.history()?.slice(2)).toEqual([
    ['user', work],
    ['user', work, 'Tell Ada.'],
  ])
})

test('a declined request that goes on brings its files along again', async () => {
  const { host, threadId } = await start()
  host.model([call('shell_command', { cmd: 'true' })], [fails('refusal:bio')], [say('Gladly.')])
  // The message with the file leaves the history along with the declined turn, so the next attempt
  // cannot lean on an earlier copy and has to bring the file itself.
  const { id: turnId } = await host.run(threadId, '', { input: [file('plan.pdf')] })
  const again = { threadId, turnId, clientMessageId: 'again' }
  const { turn } = await host.client.request('turn/continue', again)
  expect(await host.ended(turn)).toMatchObject({ status: 'completed' })
  expect(host.history()?.at(-1)).toContain('ostrel_artifact')
})

// Each row gives the name, the start of the answer, the stop reason and the text expected. A code
// block left open is closed first, or the notice would become part of the code. An answer that was
// all thought has no text, so the notice is the whole message.
test.each<[string, Step, string, RegExp]>([
  ['in a word', [say('One two')], 'max_tokens', /^One two\n\nThis answer was cut off/],
  ['in code', [say('So:\n```js\nlet a')], 'max_tokens', /let a\n```\n\nThis answer was cut off/],
  ['in a thought', [think('Hm')], 'model_context_window_exceeded', /^This answer .* Start a new task/],
])(
  'an answer that is cut off %s says so, and the next message goes through',
  async (_, step, reason, text) => {
    const { host, threadId } = await start()
    // The stop reason is put at the end of the same step, so the answer ends there, as a cut-off
    // one and not as a failed request.
    host.model([...step, stopFor(reason)], [say('Two three.')])
    await host.run(threadId, 'Count.')
    expect(await host.items(threadId)).toContainEqual(
      expect.objectContaining({ type: 'agentMessage', phase: 'final', text: expect.stringMatching(text) }),
    )
    // What is left of the cut-off answer goes out with this request, so it must be something the
    // history can hold.
    expect(await host.run(threadId, 'Go on.')).toMatchObject({ status: 'completed' })
  },
)

test('a tool call that is cut off does not run, and the model hears that it was too long', async () => {
  const { host, threadId } = await start()
  const touch = (name: string) => call('shell_command', { cmd: `touch ${name}` })
  // The cut falls on the last call. The one before it was complete and may run.
  host.model([touch('a.txt'), touch('b.txt'), stopFor('max_tokens')], [say('In parts, then.')])
  await host.run(threadId, 'Make two files.')
  // The listing is exact: a.txt shows that the whole call ran, and the lack of b.txt that the cut
  // one did not.
  expect(readdirSync(host.workspace)).toEqual(['a.txt'])
  // Both calls get a result, the one that never ran included, and its text tells the model why.
  expect(host.history()?.at(-1)).toEqual([
    'user',
    'tool_result',
    expect.stringMatching(/^failed: This call was cut off/),
  ])
})
