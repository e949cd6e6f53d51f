/*
 * Follows turns from the first request to the last answer: the order of events and items,
 * directions given on the way, the limits on steps and tool calls, Missions, browser calls and web
 * searches. The tests line up answers with `host.model`, one array for each step, and functions
 * inside an array run while that answer streams. They then compare three views: `host.items` for
 * what the thread keeps, `host.heard` for what the client was told, and `host.history()` for what
 * the last request gave the model. That request precedes the last answer, so the closing words are
 * not in the history.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { uuidv7 } from '../../src/shared/identifiers.ts'
import {
  call,
  type Step,
  say,
  search,
  searchResult,
  startScriptedHost,
  think,
} from '../harness/scripted-host.ts'

async function start() {
  const host = await startScriptedHost()
  onTestFinished(host.end)
  writeFileSync(join(host.workspace, 'note.txt'), 'before\n')
  return host
}
const read = () => call('read_file', { path: 'note.txt' })

test('a turn works with its tools until the model has nothing more to ask for', async () => {
  const host = await start()
  const threadId = await host.startThread()
  const patch = '*** Begin Patch\n*** Update File: note.txt\n@@\n-before\n+after\n*** End Patch'
  host.model(
    [think('First I look.'), say('I read the note.'), read()],
    [call('apply_patch', { patch }), call('shell_command', { cmd: 'grep after note.txt' })],
    [say('It says after.')],
  )
  const context = { additionalContext: { environment: 'Platform: test' } }
  const started = await host.startTurn(threadId, 'Change the note.', context)
  // Checked as soon as `startTurn` has returned: the person's message is already a completed item,
  // and nothing of the answer has been heard yet.
  expect(host.heard.map(({ method }) => method)).toEqual([
    'thread/started',
    'thread/status/changed',
    'turn/started',
    'item/started',
    'item/completed',
  ])
  // The usage is that of the whole turn, which took three answers, and not of the last one alone.
  expect(await host.ended(started)).toMatchObject({
    id: started.id,
    status: 'completed',
    usage: { inputTokens: 300, outputTokens: 150 },
  })
  expect(readFileSync(join(host.workspace, 'note.txt'), 'utf8')).toBe('after\n')
  // Three steps, one row for each. The second row has a reasoning and a message item too, although
  // that answer holds nothing but two calls.
  expect((await host.items(threadId)).map(item => item.type)).toEqual([
    'userMessage',
    ...['reasoning', 'agentMessage', 'localToolCall'],
    ...['reasoning', 'agentMessage', 'fileChange', 'commandExecution'],
    ...['reasoning', 'agentMessage'],
  ])
  expect(host.history()).toEqual([
    ['user', expect.stringContaining('Platform: test'), 'Change the note.'],
    ['assistant', 'thinking', 'I read the note.', 'read_file'],
    ['user', 'tool_result'],
    ['assistant', 'apply_patch', 'shell_command'],
    ['user', 'tool_result', 'tool_result'],
  ])
  expect(host.complaints()).toBe('')
})

test('direction from the person reaches the model, or is refused', async () => {
  const host = await start()
  const accepted: boolean[] = []
  // Builds a part of an answer that sends a direction and notes whether it was taken. `turn` is
  // assigned only after `host.model` has been called, so it may be read when the part runs, but
  // not earlier.
  const steer = (text: string) => async () => void accepted.push(await host.steer(turn, text))
  host.model(
    // In the middle of what would be the model's last word, and twice because the first answer was lost.
    [say('All '), steer('Shorter.'), steer('Shorter.'), say('done.')],
    ...Array.from({ length: 6 }, (): Step => [read()]),
    [say('Done, in short.'), steer('Too late.')],
  )
  const turn = await host.startTurn(await host.startThread(), 'Write.')
  await expect(host.startTurn(turn.threadId, 'Read.')).rejects.toThrow('already running')
  expect(await host.ended(turn)).toMatchObject({ status: 'completed' })
  // One answer, six reads and the closing answer make eight steps, the limit that the next test
  // reaches. 'Too late.' comes during the eighth, when no step is left to read it, and is refused.
  expect(accepted).toEqual([true, true, false])
  // 'Shorter.' was accepted twice but stands here once, so the repeated direction is not told
  // twice.
  expect(host.history()?.slice(0, 3)).toEqual([
    ['user', 'Write.'],
    ['assistant', 'All ', 'done.'],
    ['user', expect.stringContaining('The person added this direction'), 'Shorter.'],
  ])
  const said = (await host.items(turn.threadId)).flatMap(item => (item.type === 'agentMessage' ? item : []))
  // The first message looked like the last word until the direction came, so it ends up as
  // `commentary`; only the closing one is `final`.
  expect([said[0]?.phase, said.at(-1)?.phase]).toEqual(['commentary', 'final'])
  expect(await host.steer(turn, 'Hello?')).toBe(false)
})

test('a turn that never comes to an end is brought to one', async () => {
  const host = await start()
  const threadId = await host.startThread()
  // Passes both limits: 17 calls in the first step against 16 allowed, then seven more steps,
  // which makes eight.
  host.model(Array.from({ length: 17 }, read), ...Array.from({ length: 7 }, (): Step => [read()]))
  expect(await host.run(threadId, 'Read on.')).toMatchObject({ status: 'completed' })
  const results = host.history()?.filter(([role]) => role === 'user') ?? []
  // `results[0]` is the request itself, so `results[1]` belongs to the first step. Its 16th call
  // has a result and its 17th is refused.
  expect(results[1]?.slice(-2)).toEqual(['tool_result', 'failed: The turn reached its 16-tool safety limit.'])
  expect(results.at(-1)?.at(-1)).toContain('This turn is out of tool steps.')
  // The scripted answers contain no text at all, so this closing message comes from the daemon.
  expect((await host.items(threadId)).at(-1)).toMatchObject({
    phase: 'final',
    text: expect.stringContaining('This turn reached its 8-step safety limit'),
  })
  // The limits hold for one turn only, so the thread can be used again.
  host.model([say('Enough.')])
  expect(await host.run(threadId, 'And now?')).toMatchObject({ status: 'completed' })
})

test('a Mission that reports in its last step, as it was told to, is not called partial', async () => {
  const host = await start()
  const mission = { spendCapMicroUsd: 1_000_000, activeTimeLimitMs: 600_000 }
  const threadId = await host.startThread({ mission })
  const report = { status: 'complete', accomplished: [], remaining: [], evidence: [] }
  // Seven reads and the report fill all eight steps. The last item is the model's own checkpoint,
  // with the status that it gave.
  host.model(...Array.from({ length: 7 }, (): Step => [read()]), [
    say('All is done.'),
    call('report_checkpoint', report),
  ])
  expect(await host.run(threadId, 'Work.')).toMatchObject({ status: 'completed' })
  expect((await host.items(threadId)).at(-1)).toMatchObject({ type: 'missionCheckpoint', status: 'complete' })
})

test('a Mission that has used up its calls can still wait and report, but not beside calls that were refused', async () => {
  const host = await start()
  const mission = { spendCapMicroUsd: 1_000_000, activeTimeLimitMs: 600_000 }
  const threadId = await host.startThread({ mission, dynamicTools: ['wait_task'] })
  const report = (status: string) =>
    call('report_checkpoint', { status, accomplished: [], remaining: [], evidence: [] })
  const wait = call('wait_task', { task_id: uuidv7() })
  // The first step asks for 17 reads, so the last one is refused, and the report behind it as
  // well. The second step has no calls left, yet its wait and its report go through.
  host.model(
    [...Array.from({ length: 17 }, read), report('complete')],
    [wait, report('continue')],
    [say('So far.')],
  )
  await host.run(threadId, 'Work.')
  // Skips the request and the two assistant entries; what remains are the results of the first and
  // of the second step.
  const [, , refused, , accepted] = host.history() ?? []
  expect(refused?.slice(-2)).toEqual([
    'failed: The turn reached its 16-tool safety limit.',
    'failed: This report was not recorded, since an earlier call of the same step has not run. Report again.',
  ])
  expect(accepted).toEqual(['user', 'tool_result', 'tool_result'])
  const reports = (await host.items(threadId)).filter(({ type }) => type === 'missionCheckpoint')
  // A single checkpoint with `continue` shows that the refused `complete` was not stored.
  expect(reports).toMatchObject([{ status: 'continue' }])
})

test('once a browser call has failed, no click or key of the same step follows it', async () => {
  const host = await startScriptedHost({
    handlers: {
      'item/tool/call': ({ arguments: input }) => ({
        success: (input as { ref: string }).ref !== 'end',
        contentItems: [],
      }),
    },
  })
  onTestFinished(host.end)
  const threadId = await host.startThread({ dynamicTools: ['browser'] })
  const use = (action: string, ref: string) => call('browser', { action, ref })
  const save = () => use('click', 'save')
  // More than a turn's calls: the model must be able to make them again.
  const leftOut = [use('press', 'name'), ...Array.from({ length: 15 }, save)]
  // Filling `end` fails. After that the second fill and the read still run, while the press and
  // the 15 clicks are held back. Only four of the 20 calls run, so the 16 refused ones cannot have
  // used up the limit, and the click in the next step succeeds.
  host.model(
    [save(), use('fill', 'end'), use('fill', 'name'), ...leftOut, use('read', '')],
    [save()],
    [say('Booked.')],
  )
  await host.run(threadId, 'Book the kitchen from 7 to 9.')
  const notRun = leftOut.map(
    () => 'failed: This has not run, since an earlier browser call of the same step failed.',
  )
  expect(host.history()?.filter(([role]) => role === 'user')).toEqual([
    ['user', 'Book the kitchen from 7 to 9.'],
    ['user', 'tool_result', 'failed: browser did not succeed.', 'tool_result', ...notRun, 'tool_result'],
    ['user', 'tool_result'],
  ])
})

test('what the provider looks up is shown, counted and never cut in two', async () => {
  const host = await start()
  const threadId = await host.startThread({ webEnabled: true })
  const steer = () => host.steer(turn, 'Be short.')
  host.model(
    // What the person adds here waits until the provider has gone on with its search.
    [search('s1', 'orvo'), searchResult('s1', 'https://example.com/a'), steer, search('s2', 'more')],
    [searchResult('s2', 'https://example.com/b'), say('Found both.')],
    [say('In short: found.')],
  )
  const turn = await host.startTurn(threadId, 'Look it up.')
  expect(await host.ended(turn)).toMatchObject({ status: 'completed' })
  // The assistant's continuation follows its first answer directly, with no user entry between
  // them. The direction comes after it, since `s2` was still without a result when the first
  // answer ended.
  expect(host.history()?.slice(2)).toEqual([
    ['assistant', 'web_search_tool_result', 'Found both.'],
    ['user', expect.any(String), 'Be short.'],
  ])
  const lookups = host.heard.flatMap(({ method, params }) =>
    'item' in params && params.item.type === 'webResearch'
      ? [[method, params.item.input, params.item.results.map(({ url }) => url)]]
      : [],
  )
  // Each search is started twice, first with an empty query and then with the real one.
  expect(lookups).toEqual([
    ['item/started', '', []],
    ['item/started', 'orvo', []],
    ['item/completed', 'orvo', ['https://example.com/a']],
    ['item/started', '', []],
    ['item/started', 'more', []],
    // The end of each answer tells once more of what it found.
    ['item/completed', 'orvo', ['https://example.com/a']],
    ['item/completed', 'more', ['https://example.com/b']],
    ['item/completed', 'more', ['https://example.com/b']],
  ])
  // Two searches have been made by now, and the last request still allows three.
  expect(host.asked.at(-1)?.tools).toContainEqual(
    expect.objectContaining({ name: 'web_search', max_uses: 3 }),
  )
})

test('an answer that the provider only paused is not its last', async () => {
  const host = await start()
  const threadId = await host.startThread({ webEnabled: true })
  // The first answer ends with a search that has no result yet. The turn must go on to the second
  // answer without a new request from the person.
  host.model([search('s1', 'orvo')], [searchResult('s1', 'https://example.com/a'), say('Found.')])
  expect(await host.run(threadId, 'Look it up.')).toMatchObject({ status: 'completed' })
  expect((await host.items(threadId)).at(-1)).toMatchObject({ phase: 'final', text: 'Found.' })
})

test('what is said after a search is a new paragraph, and what a citation cut in two is one sentence', async () => {
  const host = await start()
  const threadId = await host.startThread({ webEnabled: true })
  const lookup = [search('s1', 'rye'), searchResult('s1', 'https://example.com/a')]
  // The two last pieces follow each other directly and are joined as they are. The search before
  // them is what brings in the blank line.
  host.model([say('I will look.'), ...lookup, say('Rye costs '), say('1.10 a kilo.')])
  await host.run(threadId, 'Look it up.')
  expect(await host.items(threadId)).toContainEqual(
    expect.objectContaining({ text: 'I will look.\n\nRye costs 1.10 a kilo.' }),
  )
})

test('what is no part of a message does not reach the model', async () => {
  const host = await start()
  host.model([say('Hello.')])
  // The cast gets a `null` past the type check, as a faulty client might send it. It is dropped,
  // and so is the empty text given to `run`; only 'Hi.' is left.
  const input = [null as never, { v: 1, type: 'text', text: 'Hi.' } as const]
  expect(await host.run(await host.startThread(), '', { input })).toMatchObject({ status: 'completed' })
  expect(host.history()).toEqual([['user', 'Hi.']])
})
