/*
 * Pins the wording that a reader sees for a turn: the rows of its steps, the live sentence, the
 * summary of the finished work and the order in which thoughts and steps are merged. Small
 * builders make items with plain defaults, and the tables override just the fields that matter to
 * a case. Most expectations are whole strings, so a change of copy or punctuation shows up here.
 */
import { expect, test } from 'vitest'
import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { commentary, item } from '../items.fixture.ts'
import { describeItem } from './describe-item.ts'
import { itemResult } from './item-result.ts'
import { liveLabel, liveStatusFor } from './live-status.ts'
import { finishedLine, mergeProcessEntries, workStepsOf } from './work-steps.ts'

/**
 * The fields are spread last, here and in the builders like it, so that a case can override any
 * default.
 */
const read = (fields = {}) =>
  item('localToolCall', { tool: 'read_file', paths: ['/a/b.md'], status: 'completed', ...fields })
const command = (fields = {}) =>
  item('commandExecution', {
    action: 'unknown',
    argvTokens: ['npm'],
    status: 'completed',
    decision: 'auto',
    ...fields,
  })
/**
 * The two rows that use it differ only in stderrTail: exit code 1 with nothing there reads as a
 * search without hits, with text there as a failure.
 */
const foundNothing = command({
  action: 'search',
  status: 'failed',
  exitCode: 1,
  resultSummary: 'exit code: 1',
})
const web = (fields = {}) =>
  item('webResearch', { tool: 'search', input: '', results: [], status: 'completed', ...fields })
/**
 * It is still running, so itemResult adds no ending and the row shows the title and detail alone.
 */
const tool = (name: string, output?: string) =>
  item('dynamicToolCall', { tool: name, output, status: 'running' })
/**
 * The default patch loses a line but does not mark the file as deleted, so its verb is "Update".
 */
const change = (paths: string[], patchPreview = '--- a.md\n@@\n-rye') =>
  item('fileChange', { paths, patchPreview, status: 'pending' })
const applied = (paths: string[]) => ({ ...change(paths), status: 'completed' as const })
/**
 * The agent is "Ada" each time, so only the taskId tells specialists apart.
 */
const specialist = (kind: ItemOf<'subAgentActivity'>['kind'], taskId: string) =>
  item('subAgentActivity', { kind, taskId, agentName: 'Ada' })

// Each row is title, detail and result, joined by bars. The pair with 2000 and 2001 ms holds the
// limit, which is exclusive: only the longer one shows its time. The two patches with "(deleted)"
// in a removed line or in the file name must stay "Update".
test.each<[string, ThreadItem]>([
  ['Read | b.md', read({ resultSummary: 'read_file completed.', durationMs: 2000 })],
  ['Read | b.md | 2s', read({ resultSummary: 'read_file completed.', durationMs: 2001 })],
  ['Read | b.md | No such file.', read({ status: 'failed', resultSummary: ' No such file. ' })],
  ['Running a command', command({ command: 'git push --force', networkRequested: true })],
  ['Running a check | Waiting for you — nothing ran.', command({ decision: 'held', resultSummary: 'Held.' })],
  ['Running a check', command({ exitCode: 0, resultSummary: 'exit code: 0\nstdout:\nrye' })],
  [
    'Running a check | exit code: 1',
    command({ status: 'failed', resultSummary: 'exit code: 1\nstderr:\nNo rye' }),
  ],
  ['Searching your files', { ...foundNothing, stderrTail: '' }],
  ['Searching your files | exit code: 1', { ...foundNothing, stderrTail: 'No such file' }],
  [
    'Running a check | Stopped',
    command({ status: 'interrupted', resultSummary: 'The command was stopped.' }),
  ],
  ['Add | a.md', change(['/x/a.md'], '+++ a.md (new file)\n+rye')],
  ['Update | a.md', { ...applied(['a.md']), resultSummary: 'Applied to a.md (+1 / -1).' }],
  ['Update | a.md | Undone', { ...change(['a.md']), resultSummary: 'Applied.', undoStatus: 'undone' }],
  ['Delete | a.md', change(['/x/a.md'], '--- a.md (deleted)')],
  ['Update | a.md', change(['/x/a.md'], '--- a.md\n@@\n-- rye (deleted)')],
  ['Update | a (deleted)', change(['/x/a (deleted)'], '--- a (deleted)\n@@\n-rye')],
  ['Update 2 files', change(['a', 'b'])],
  ['Searched web | rye | 1 source', web({ input: 'rye', results: [{}] })],
  [
    'Web fetch failed | Address too long',
    web({ tool: 'fetch', status: 'failed', error: 'Failed: url_too_long.' }),
  ],
  ['Remembered | Likes rye', tool('memory_commit', '{"memory":{"summary":"Likes rye"}}')],
  ['Remembered', tool('memory_commit', 'The memory is full.')],
  ['Made a deck | Failed', { ...tool('create_presentation'), status: 'failed' }],
  ['Made a deck | Stopped', { ...tool('create_presentation'), status: 'interrupted' }],
  ['Used a connection | Not run', { ...tool('connector'), status: 'failed', decision: 'denied' }],
  [
    'Used a connection | read messages in Gmail',
    { ...tool('connector'), input: { connector_id: 'gmail', operation: 'messages.read' } },
  ],
  [
    'Used the browser | Waiting for you — nothing ran.',
    { ...tool('browser'), status: 'failed', decision: 'held' },
  ],
  ['Foo bar baz', tool('fooBar-baz')],
  ['', tool('wait_task')],
  ['Ada failed', specialist('failed', 'a')],
])('a row reads %j', (row, step) => {
  // An item without a row has no descriptor; the empty object lets the case with wait_task come
  // out as an empty string.
  const { title, detail } = describeItem(step) ?? {}
  expect([title, detail, itemResult(step)].filter(Boolean).join(' | ')).toBe(row)
})

// A pending change is not yet running, and a takeover ahead of the newest message no longer
// counts, so both give "Thinking…". The long inputs hold the cuts: 41 letters of a program name
// become 40 and the ellipsis, while 61 of a search become 59 and the ellipsis, 60 in all.
test.each<[string | undefined, ThreadItem[]]>([
  [undefined, []],
  ['Thinking…', [read(), commentary(' ')]],
  ['Thinking…', [commentary('Now'), change(['a'])]],
  ['Thinking…', [item('browserTakeover', { state: 'requested' }), commentary('')]],
  ['Running npm…', [commentary('Now'), command({ status: 'running' })]],
  [`Running ${'p'.repeat(40)}…`, [command({ status: 'running', argvTokens: ['p'.repeat(41)] })]],
  ['Reading x.example', [web({ tool: 'fetch', status: 'running', input: 'https://www.x.example/a' })]],
  [`Searching the web for “${'q'.repeat(59)}…”`, [web({ status: 'running', input: 'q'.repeat(61) })]],
  ['Running list tasks', [tool('list_tasks')]],
  ['Waiting for you in the browser', [item('browserTakeover', { state: 'requested' })]],
])('the live sentence is %j', (sentence, items) => {
  expect(liveStatusFor(items)).toBe(sentence)
})

test('"Writing…" and "Waiting for your go-ahead" stand only while they are true', () => {
  // The command is pending, not running, so the first sentence comes from asksPerson alone.
  const items = [commentary('Now'), command({ status: 'pending' })]
  expect(liveStatusFor(items, { asksPerson: true })).toBe('Waiting for your go-ahead')
  expect(liveStatusFor(items.slice(0, 1), { isWriting: true })).toBe('Writing…')
  expect(liveStatusFor(items.slice(0, 1))).toBe('Thinking…')
  // A running step wins over isWriting.
  expect(liveStatusFor([commentary('Now'), web({ status: 'running' })], { isWriting: true })).toBe(
    'Searching the web',
  )
})

test('the first sentence of the newest thought replaces only "Thinking…"', () => {
  // The leading space is trimmed, and the dot in "v1.2" ends no sentence because no space follows
  // it.
  const thoughts = ['Old.', ' Check v1.2 first. Then build.'].map(summary => item('reasoning', { summary }))
  expect(liveLabel('Thinking…', thoughts)).toBe('Check v1.2 first.')
  expect(liveLabel('Writing…', thoughts)).toBe('Writing…')
  expect(liveLabel(undefined, [])).toBe('Working')
})

test('the steps are all that was said and done, also by a model that calls its tools without a word', () => {
  // The three that must remain, in their order. The thought, the change without paths and the
  // empty message drop out.
  const [early, said, wordless] = [command(), commentary('First'), read()]
  const items = [early, item('reasoning'), said, change([]), commentary(''), wordless]
  expect(workStepsOf(items)).toEqual([early, said, wordless])
})

// Only completed work gets a name of its own: pending, undone, failed, held and denied items count
// as plain steps. A file changed twice counts once, so "a", "b" and "a" again make 2. A specialist
// counts once by its newest news: "b" is spawned twice but started once, and "c" failed before it
// waited, so it "needed you".
test.each<[string, ThreadItem[]]>([
  ['2 searches, 1 page read, 1 command, 1 step', [read(), command(), web(), web({ tool: 'fetch' }), web()]],
  ['2 files changed, 1 step', [applied(['a', 'b']), applied(['a']), change(['c'])]],
  ['1 file changed, 1 step', [applied(['a']), { ...applied(['b']), undoStatus: 'undone' }]],
  ['1 step', [web({ tool: 'fetch', status: 'failed' })]],
  ['1 command, 2 steps', [command(), command({ decision: 'held' }), command({ decision: 'denied' })]],
  ['Done', [commentary('Asking'), tool('create_task')]],
  [
    '1 specialist completed, 1 specialist needed you, 1 specialist started',
    [
      ...['a', 'b', 'b', 'c'].map(id => specialist('spawn', id)),
      specialist('result', 'a'),
      specialist('failed', 'c'),
      specialist('waiting', 'c'),
    ],
  ],
])('the work is summed up as %j', (summary, steps) => {
  // No duration is passed, so the summary stands alone, even with hasThoughts set.
  expect(finishedLine({ steps, hasThoughts: true })).toEqual([summary])
})

// The defaults below give 4000 ms, no steps and no thoughts, and each case overrides some of them.
// A turn that only spoke gets no count of steps.
test.each([
  [['Worked for 4s', '1 step'], { steps: [read()] }],
  [['Thought for 2s'], { hasThoughts: true, thinkingMs: 2000 }],
  [['Worked for 4s'], {}],
  [['Worked for 4s'], { steps: [commentary('Asking')] }],
  [['Worked for 4s', 'Stopped'], { endedEarly: 'interrupted' as const }],
  [['Worked for 4s', 'Failed'], { endedEarly: 'failed' as const }],
])('a finished turn reads %j', (line, turn) => {
  expect(finishedLine({ steps: [], hasThoughts: false, durationMs: 4000, ...turn })).toEqual(line)
})

test('thoughts that say something are merged in by time, ahead of a step of the same moment', () => {
  // The late step shares its moment with the thought, so the expected order also fixes who goes
  // first in a tie. The blank thought has to vanish.
  const [early, late] = [read({ createdAt: 1 }), read({ createdAt: 2 })]
  const thought = item('reasoning', { summary: 'Hm', createdAt: 2 })
  expect(mergeProcessEntries([item('reasoning', { summary: ' ' }), thought], [early, late])).toEqual([
    early,
    thought,
    late,
  ])
})
