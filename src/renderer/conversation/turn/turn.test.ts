/*
 * Checks how a turn's items become what is shown: which message is the answer, what stands above
 * and below it, the times, the browser sign, the ending, and the line for a message that the
 * system sent. Small builders make items with little more than the fields a case is about, and
 * tables of cases feed them to the derivations. Where the time matters it is passed in as a
 * number, so a limit can be hit to the millisecond. The ending is tested through a view derived
 * from the same items and turn, just as the component does it.
 */
import { expect, test } from 'vitest'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { DisplayTurn } from '../../../shared/daemon/threads.ts'
import { HELD_EFFECT_TTL_MS } from '../../../shared/tasks/held-effects.ts'
import type { TextOrigin } from '../../../shared/tasks/message-parts.ts'
import { answer, commentary, item, mission, turn } from '../items.fixture.ts'
import { systemTurnLine } from './system-turn-line.ts'
import { deriveTurnEnding, type TurnEnding, type TurnFacts } from './turn-ending.ts'
import { deriveTurnView } from './turn-view.ts'

/**
 * The origin stays undefined unless a case is about who sent the message, as in the table of
 * system lines.
 */
const asks = (text: string, origin?: TextOrigin) =>
  item('userMessage', { parts: [{ v: 1, type: 'text', text, origin }] })
const thought = (createdAt: number) => item('reasoning', { summary: '', createdAt })
/**
 * The command is already completed, so the browser cases turn on its age and its text, not on
 * whether it still runs.
 */
const runs = (command: string, createdAt = 0) =>
  item('commandExecution', { command, createdAt, status: 'completed' })
const checkpoint = item('missionCheckpoint', { question: 'Which one?' })
/**
 * The fixture's turn starts at 0, as the expected duration of 9 shows, so the end is also the
 * length.
 */
const done = turn({ status: 'completed', completedAt: 9 })

// The message without parts is passed over, so the request is the first one with content. The
// search comes after the answer but does not displace it, because the turn is completed. The time
// given is 99, yet the duration is 9: a finished turn is measured by its own end.
test('every item has its place, and what was looked up for the answer is a step too', () => {
  const [request, steering, note, final] = [asks('Go'), asks('Faster'), commentary('Looking'), answer('Done')]
  const [empty, call, search] = [item('userMessage', { parts: [] }), runs('ls'), item('webResearch')]
  const items = [empty, request, note, call, steering, final, search, checkpoint]
  expect(deriveTurnView(items, done, 99)).toMatchObject({
    userMessage: request,
    dialogue: [steering],
    steps: [note, call, search],
    answer: final,
    checkpoints: [checkpoint],
    durationMs: 9,
  })
})

test('what the person adds to an answer stands below it, and the answer stays once the agent has taken that up', () => {
  const [first, next] = [commentary('A long report'), answer('With rye')]
  const [request, addition] = [asks('Go'), asks('Add rye')]
  // The request goes first, so that the next message of the person counts as added later. Only the
  // four places are kept, so that toEqual can demand them in full.
  const placesOf = (...items: ThreadItem[]) => {
    const { dialogue, answer, additions, steps } = deriveTurnView([request, ...items], turn(), 0)
    return { dialogue, answer, additions, steps }
  }
  expect(placesOf(first, addition)).toEqual({ dialogue: [], answer: first, additions: [addition], steps: [] })
  // A new message, even an empty one, makes the first an earlier answer: it moves up to the
  // dialogue with its addition, in the order of the items. While the new one is empty, there is no
  // answer at all.
  const taken = { dialogue: [first, addition], additions: [], steps: [] }
  expect(placesOf(first, addition, commentary(''))).toEqual({ ...taken, answer: undefined })
  expect(placesOf(first, addition, next)).toEqual({ ...taken, answer: next })
  // With a command in between, the first message was a remark and belongs to the steps. The
  // addition still goes to the dialogue, since it comes before the new answer.
  const call = runs('ls')
  expect(placesOf(first, addition, call, next)).toMatchObject({ dialogue: [addition], steps: [first, call] })
})

const [said, final] = [commentary('It is done.'), answer('Done')]
const [running, stopped] = [turn(), turn({ status: 'interrupted' })]
/**
 * A tool call that does not end an answer, unlike the command in the same table.
 */
const remembers = item('dynamicToolCall', { tool: 'memory_commit' })

// While a turn runs or after it was stopped, a command that follows the newest message takes away
// its place as the answer. A completed turn instead falls back to the last message with text: a
// remark, a command and a blank final message give the remark.
test.each<[string, DisplayTurn, ThreadItem[], ThreadItem | undefined]>([
  ['the newest message while it may be the last', running, [commentary('Hm'), said], said],
  ['still that one while the model looks something up', running, [said, item('webResearch')], said],
  ['and while it notes a fact and thinks on', running, [said, remembers, commentary('')], said],
  ['none once another tool has followed', running, [said, runs('ls'), commentary('')], undefined],
  ['what was being said when the turn was stopped', stopped, [runs('ls'), said], said],
  ['none when it was stopped in the middle of its work', stopped, [said, runs('ls')], undefined],
  ['the last with text when the final one is empty', done, [said, runs('ls'), answer(' ')], said],
  ['the last final one with text', done, [answer('Looking'), final, said, answer('')], final],
])('the answer is %s', (_, of, items, expected) => {
  // Compared by identity, so a row has to expect the very object that it put among the items.
  expect(deriveTurnView(items, of, 0).answer).toBe(expected)
})

// Counted from the first thought to the first action: 5 - 1 = 4. An action in the same millisecond
// gives no length, so the last thought is used instead: 9 - 1 = 8. A single thought has no later
// end, hence undefined.
test.each<[number | undefined, ThreadItem[]]>([
  [4, [thought(1), runs('ls', 5), thought(9)]],
  [8, [thought(1), runs('ls', 1), thought(9)]],
  [undefined, [thought(1)]],
])('the agent thought for %s ms', (thinkingMs, items) => {
  expect(deriveTurnView(items, done, 0).thinkingMs).toBe(thinkingMs)
})

// At 11,000 a command from 1000 is exactly 10,000 ms old and still counts; one from 999 is a
// millisecond too old. A semicolon may stand before the word "browser", a hyphen may not. A
// thought after the browser call changes nothing, but a newer command takes its place.
test.each<[boolean, ThreadItem[]]>([
  [true, [item('dynamicToolCall', { tool: 'browser' }), thought(1)]],
  [false, [item('dynamicToolCall', { tool: 'browser' }), runs('ls')]],
  [true, [runs('cd a;browser open', 1000)]],
  [false, [runs('browser open', 999)]],
  [false, [runs('my-browser open', 1000)]],
])('"Using browser" shows: %s (%#)', (shows, items) => {
  expect(deriveTurnView(items, turn(), 11_000).isUsingBrowser).toBe(shows)
})

const made = (status: 'completed' | 'failed') => item('artifactCreated', { status })
const edited = item('fileChange', { status: 'completed', paths: ['a'] })
const NOW = 1e12
/**
 * Ends exactly one waiting period before NOW, which is not yet too late. The row that takes off
 * one more millisecond gets the note about a week without an answer.
 */
const held = turn({ status: 'interrupted', endCause: 'approval_held', completedAt: NOW - HELD_EFFECT_TTL_MS })
const HELD_NOTE = 'Paused — waiting on your answer.'
/**
 * Matches on the number of files made and ignores whatever else the receipt holds. An edit alone
 * gives a receipt with 0.
 */
const receipt = (filesCreated: number) => expect.objectContaining({ filesCreated })

// A row names the facts that differ from the defaults in the test body, then the parts of the
// ending that differ from an empty one. An empty last column means that nothing is shown at the
// end.
test.each<[string, Partial<TurnFacts>, Partial<TurnEnding>]>([
  [
    'made a file',
    { items: [made('completed'), checkpoint, answer('a')] },
    { receipt: receipt(1), followUps: ['Make this shorter'] },
  ],
  [
    'has made a file and still writes',
    { items: [made('completed'), answer('a')], turn: turn() },
    { expectsReceipt: true },
  ],
  ['failed to make one', { items: [made('failed'), answer('a')] }, {}],
  [
    'edited a file',
    { items: [edited, answer('a')] },
    { receipt: receipt(0), followUps: ['Explain what changed'] },
  ],
  ['made an edit that was undone', { items: [{ ...edited, undoStatus: 'undone' }, answer('a')] }, {}],
  ['is not the last', { items: [made('completed'), checkpoint, answer('a')], isLastTurn: false }, {}],
  [
    'asks in a checkpoint',
    { items: [checkpoint] },
    { checkpoints: [{ checkpoint, question: 'Which one?' }] },
  ],
  ['asked for something that is answered by now', { turn: held }, {}],
  [
    'asked for something that nobody answered within a week',
    { turn: { ...held, completedAt: NOW - HELD_EFFECT_TTL_MS - 1 } },
    { endedNote: 'Nobody answered within a week, so this was not done. Write "Go on" to be asked again.' },
  ],
  [
    'ends its mission',
    { turn: held, openQuestion: 'held', mission: mission({ state: 'stopped' }) },
    { receipt: receipt(0), endedNote: HELD_NOTE },
  ],
  [
    'is held at a checkpoint',
    { turn: held, openQuestion: 'held', items: [checkpoint] },
    { checkpoints: [{ checkpoint, summary: HELD_NOTE }] },
  ],
  [
    'says nothing',
    { items: [runs('ls'), answer('')], isLastTurn: false },
    { endedNote: 'Orvo ended here without an answer. Write "Go on" to get one.' },
  ],
  ['was stopped', { turn: turn({ status: 'interrupted', error: 'Stopped.' }) }, { paused: true }],
  [
    'was cut short by a quit, and its question waits',
    { turn: turn({ status: 'interrupted' }), openQuestion: 'held' },
    { endedNote: HELD_NOTE },
  ],
  ['was stopped long ago', { turn: turn({ status: 'interrupted' }), isLastTurn: false }, {}],
  [
    'failed',
    { turn: turn({ status: 'failed', error: 'No.', errorAction: 'none' }) },
    { error: { message: 'No.', action: 'none' } },
  ],
])('the end of a turn that %s', (_, given, rows) => {
  // The row is spread last, so it can replace any default, the completed turn included.
  const facts = { items: [], turn: done, isLastTurn: true, conversationId: 'task', ...given }
  // toEqual fails on a field that was not expected, so a row that names no receipt, note or error
  // also proves that there is none.
  expect(deriveTurnEnding(deriveTurnView(facts.items, facts.turn, 0), facts, NOW)).toEqual({
    checkpoints: [],
    expectsReceipt: false,
    followUps: [],
    paused: false,
    ...rows,
  })
})

// The origin decides, not the wording: "Remaining:" from the person or from a task gives no line.
// For a mission, what follows "Remaining:" is added after the dash, and without it the line stands
// alone.
test.each([
  [null, asks('Remaining: mine')],
  [null, asks('Remaining: theirs', 'task')],
  ['Orvo continued — a; b', asks('Continue the Mission. Remaining: a; b', 'mission')],
  ['Orvo continued', asks('Continue the Mission.', 'mission')],
  ['You declined this, so Orvo carried on without it.', asks('…', 'approval_declined')],
])('the system line is %j', (line, message) => {
  expect(systemTurnLine(message)).toBe(line)
})
