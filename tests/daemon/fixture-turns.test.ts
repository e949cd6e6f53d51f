/*
 * Runs the daemon's built-in fixture journeys, which stand in for the model while files, tools,
 * approvals and items pass through a host as in other turns. open() starts a host with the fixture
 * switch on and a journey chosen by name; serving() answers the tools that a journey calls and
 * records the order of the calls. The tests then compare the stored items, the files in the
 * workspace and the final answer. Many expected values are call ids and texts fixed in the
 * journeys, so a change there has to be made here too.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ItemOf, ThreadItem } from '../../src/shared/daemon/thread-items.ts'
import { type ScriptedHostOptions, say, startScriptedHost } from '../harness/scripted-host.ts'

/**
 * A test's own env is spread last and wins over the defaults: one test turns the switch back to 0,
 * another slows the stream from 300 to 1500.
 */
async function open(journey: string, { env, handlers }: ScriptedHostOptions = {}) {
  const host = await startScriptedHost({
    handlers,
    env: { ORVO_DEV_FIXTURES: '1', ORVO_AGENT_FIXTURE: journey, ORVO_FIXTURE_STREAM_MS: '300', ...env },
  })
  onTestFinished(host.end)
  return host
}

/**
 * Keeps the order of the items, which the tests rely on when they pick one by index. The type
 * guard gives the result the fields of that one kind.
 */
const of = <T extends ThreadItem['type']>(items: ThreadItem[], type: T): ItemOf<T>[] =>
  items.filter((item): item is ItemOf<T> => item.type === type)

/**
 * Undefined means that there is no agent message, while an empty string means that there is one
 * without text.
 */
const answerIn = (items: ThreadItem[]) => of(items, 'agentMessage').at(-1)?.text

/** Plays the tools that the main process serves: each answers with the record given for it. */
function serving(answers: Record<string, object>) {
  // One list for the whole life of the host, so calls from several threads and from after a
  // restart follow each other in it.
  const calls: string[] = []
  const handlers: ScriptedHostOptions['handlers'] = {
    'item/tool/call': ({ callId, tool }) => {
      calls.push(callId)
      // The call id is looked up before the tool name, so a single call can get an answer of its
      // own. With no entry for either, the tool still succeeds, with an empty record.
      const text = JSON.stringify(answers[callId] ?? answers[tool] ?? {})
      return { success: true, contentItems: [{ type: 'inputText', text }] }
    },
  }
  return { calls, handlers }
}

test('without the switch, turns ask the model', async () => {
  // The journey stays named, so the switch alone decides that the scripted model is asked.
  const host = await open('mission', { env: { ORVO_DEV_FIXTURES: '0' } })
  host.model([say('Hello')])
  const thread = await host.startThread()
  await host.run(thread, 'Hi')
  expect(answerIn(await host.items(thread))).toBe('Hello')
})

test('the usual reply quotes the message and the latest direction', async () => {
  // The slower stream leaves time for both directions to arrive while the reply is still being
  // written.
  const host = await open('', { env: { ORVO_FIXTURE_STREAM_MS: '1500' } })
  const threadId = await host.startThread()
  const turn = await host.startTurn(threadId, 'Plan a trip')
  // The text doubles as the message id, which works because the two directions differ. The
  // expected turn id ties each to the turn that is running.
  const steer = (text: string) => {
    const input = [{ v: 1, type: 'text', text } as const]
    const message = { threadId, expectedTurnId: turn.id, clientMessageId: text, input }
    return host.client.request('turn/steer', message)
  }
  // Together: the reply does not wait for them.
  await Promise.all(['To Rome', ' No, \n Paris '].map(steer))
  expect(await host.ended(turn)).toMatchObject({ status: 'completed' })
  const answer = answerIn(await host.items(threadId))
  expect(answer).toMatch(/^Orvo is working end to end. I received “Plan a trip”\./)
  // The second direction wins, and its white space is tidied: " No, \n Paris " becomes "No,
  // Paris".
  expect(answer).toMatch(/\n\nI adjusted to your latest direction: “No, Paris”\.$/)
  // Other notifications count as empty text, so joining the list yields the streamed reply alone.
  // It must equal the stored answer, with no piece lost or sent twice.
  const deltas = host.heard.map(({ method, params }) =>
    method === 'item/agentMessage/delta' ? params.text : '',
  )
  expect(deltas.join('')).toBe(answer)
})

test('a reply on hold can be stopped before it says anything', async () => {
  const host = await open('', { env: { ORVO_FIXTURE_HOLD_AFTER_REASONING: '1' } })
  const threadId = await host.startThread()
  const turn = await host.startTurn(threadId, 'Hi')
  const summary = async () => of(await host.items(threadId), 'reasoning')[0]?.summary
  // The stop has to fall within the hold, so the test first waits until the reasoning has been
  // written to its last word.
  await expect.poll(summary).toMatch(/path\.$/)
  await host.client.request('turn/interrupt', { threadId })
  expect(await host.ended(turn)).toMatchObject({ status: 'interrupted' })
  // Empty and not undefined: the message was already there when the stop came, but nothing had
  // been put into it.
  expect(answerIn(await host.items(threadId))).toBe('')
})

test('local work changes and tests a file through the approvals of a real turn', async () => {
  const host = await open('m1-local-work', { env: { ORVO_GUARDIAN_FIXTURE: 'allow-low-risk' } })
  const note = join(host.workspace, 'note.txt')
  writeFileSync(note, 'before\n')
  // With this setting the patch is decided by the guardian, whose verdict the fixture variable
  // supplies, and so no approval handler is given.
  const thread = await host.startThread({ fileEdits: 'auto-reversible' })
  expect(await host.run(thread, 'Go')).toMatchObject({ status: 'completed' })
  expect(readFileSync(note, 'utf8')).toBe('after\n')
  const items = await host.items(thread)
  expect(of(items, 'fileChange')).toMatchObject([{ callId: 'fixture-patch-note', decision: 'guardian' }])
  expect(of(items, 'commandExecution')).toMatchObject([{ callId: 'fixture-test-note', exitCode: 0 }])
})

test('research ends in two files and an answer that cites its source', async () => {
  const host = await open('m2-artifact')
  // The thread has no folder of its own, and still both files come into being as artifacts.
  const thread = await host.startThread({ workspaceRoot: null })
  expect(await host.run(thread, 'Go')).toMatchObject({ status: 'completed' })
  const items = await host.items(thread)
  // The same title is expected in the search result, in both files and in the citation, so the
  // source is followed all the way through.
  const source = { title: 'Primary public source' }
  expect(of(items, 'webResearch')).toMatchObject([{ status: 'completed', results: [source] }])
  // Matching an array also compares its length, so a third file would fail this.
  expect(of(items, 'artifactCreated')).toMatchObject([
    { callId: 'fixture-artifact', status: 'completed', sourceReferences: [source] },
    { callId: 'fixture-markdown-artifact', status: 'completed', sourceReferences: [source] },
  ])
  const citedText = 'Fixture evidence retained across relaunch.'
  expect(of(items, 'agentMessage')[0]?.citations).toMatchObject([{ ...source, citedText }])
})

test('the capabilities run writes files, reads a connector and presses the button it sees', async () => {
  // Only e2 carries the label that is wanted, in its name and not in its text. The click on e2
  // below shows that the target was found in this snapshot, not taken by position.
  const elements = [
    { ref: 'e1', name: '', text: 'Cancel' },
    { ref: 'e2', name: 'Mark verified', text: '' },
  ]
  const { calls, handlers } = serving({ 'fixture-browser-snapshot': { elements } })
  const env = { ORVO_E2E_BROWSER_URL: 'http://localhost/' }
  const host = await open('m3-capabilities', { handlers, env })
  const dynamicTools = ['create_document', 'create_presentation', 'connector', 'browser']
  const thread = await host.startThread({ dynamicTools })
  expect(await host.run(thread, 'Go')).toMatchObject({ status: 'completed' })
  expect(calls).toEqual([
    'fixture-create-document',
    'fixture-create-presentation',
    'fixture-connectors-list',
    'fixture-connector-read',
    'fixture-browser-open',
    'fixture-browser-snapshot',
    'fixture-browser-click',
    'fixture-browser-read',
    'fixture-browser-screenshot',
  ])
  // Index 6, counted from zero, is the seventh call in the list above, the click. A call added
  // before it moves the index.
  const click = of(await host.items(thread), 'dynamicToolCall')[6]
  expect(click?.input).toEqual({ action: 'click', ref: 'e2' })
})

test('a task has another one work in a worktree, and takes its work over after a relaunch', async () => {
  const task_id = '01890a5d-ac96-774b-bcce-b302099a8057'
  // Most entries go by tool name; the specialist's second wait goes by call id, so that it differs
  // from the first. The wanted task is second in the list, after one without an id, so it has to
  // be found by its title.
  const { calls, handlers } = serving({
    create_task: { task_id },
    'fixture-specialist-wait-1': { action: 'idle' },
    review_task_changes: { head: 'abc' },
    commit_task_changes: { result: { commit: 'def' } },
    list_tasks: { tasks: [{ title: 'Another' }, { title: 'Parallel feature task', task_id }] },
    integrate_task: { integration: { path: '/combined', branch: 'orvo/all' } },
  })
  const host = await open('m4-worktrees', { handlers, env: { ORVO_E2E_WORKTREE_REPO: '/repository' } })
  const dynamicTools = [
    'create_task',
    'wait_task',
    'review_task_changes',
    'commit_task_changes',
    'list_tasks',
    'integrate_task',
  ]
  const manager = await host.startThread({ workspaceRoot: null, dynamicTools })
  // A failed turn yields its error in place of the answer, so a mismatch shows the reason.
  const answerTo = async (thread: string, text: string) => {
    const turn = await host.run(thread, text)
    return turn.error ?? answerIn(await host.items(thread))
  }

  // The id comes from the answer to create_task and "def" from the answer to commit_task_changes.
  expect(await answerTo(manager, 'Go')).toBe(
    `Prepared isolated task ${task_id} at def. Relaunch before integration.`,
  )
  // The manager's thread lives on, but its next turn runs in a new process and has to find the
  // task again.
  await host.restart()
  expect(await answerTo(manager, 'Integrate it')).toMatch(/ready at \/combined on orvo\/all\.$/)
  expect(await answerTo(manager, 'Bring in a specialist')).toMatch(/^The specialist finished\./)
  // The first wait gets an empty record and is followed by another; the second hears "idle", and
  // the waiting ends.
  expect(calls.slice(-3)).toEqual([
    'fixture-specialist-create',
    'fixture-specialist-wait-0',
    'fixture-specialist-wait-1',
  ])

  // The same journey takes another course in threads without the task tools: with no folder it
  // does research, and with a folder it edits feature.txt.
  expect(await answerTo(await host.startThread({ workspaceRoot: null }), 'Go')).toMatch(
    /^Research complete\./,
  )
  const feature = join(host.workspace, 'feature.txt')
  writeFileSync(feature, 'before\n')
  await answerTo(await host.startThread(), 'Go')
  expect(readFileSync(feature, 'utf8')).toBe('after from isolated child\n')
})

test('a mission is half done after its first turn and complete after its second', async () => {
  const host = await open('mission')
  const mission = { spendCapMicroUsd: null, activeTimeLimitMs: 60_000 }
  const thread = await host.startThread({ workspaceRoot: null, mission })
  await host.run(thread, 'Go')
  await host.run(thread, 'Go on')
  const items = await host.items(thread)
  // One checkpoint per turn, in order. The artifact is counted over both turns, so the second must
  // not make it again.
  expect(of(items, 'missionCheckpoint').map(({ status }) => status)).toEqual(['continue', 'complete'])
  expect(of(items, 'artifactCreated')).toHaveLength(1)
})

test('a patch that came back as an error is put right', async () => {
  const host = await open('tool-error-recovery')
  const thread = await host.startThread()
  expect(await host.run(thread, 'Go')).toMatchObject({ status: 'completed' })
  expect(readFileSync(join(host.workspace, 'memo.md'), 'utf8')).toMatch(/^# Notarization\n\n\*\*Date:\*\*/)
  // The parentheses must hold some text, so the answer has to quote the error and not merely
  // mention that there was one.
  expect(answerIn(await host.items(thread))).toMatch(
    /^The first patch came back as an error I could read \(.+\)\./,
  )
})
