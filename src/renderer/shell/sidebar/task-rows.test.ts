/*
 * Pins how sidebarRows gives tasks their group, mark and parent name, and how rowsFor limits what
 * a group shows. The tasks come from one factory, so a test states only the facts it is about.
 * Expected lists depend on order: rows come out by group, needs-you before working before ready,
 * and within a group children follow their parent.
 */
import { expect, test } from 'vitest'
import { rowsFor, sidebarRows } from './task-rows.ts'

type Task = Parameters<typeof sidebarRows>[0][number]

/**
 * By default the last turn ended at 5. That is no later than a Mission ending at 5, so such a
 * Mission still decides; a test that wants the thread to decide moves one of the two times.
 */
const task = (id: string, facts: Partial<Task> = {}): Task => ({
  id,
  title: id,
  status: 'idle',
  threadId: `thread of ${id}`,
  lastActivityAt: 1,
  lastTurnEndedAt: 5,
  parentConversationId: null,
  mission: null,
  awaitsHandBack: false,
  ...facts,
})

test.each([
  // thread, mission, approval: group, mark
  ['running', null, true, 'needs-you', 'blocked'],
  ['interrupting', null, false, 'working', 'working'],
  ['error', null, false, 'needs-you', 'error'],
  ['error', 'partial_spend', false, 'ready', 'idle'],
  ['idle', 'failed', false, 'ready', 'error'],
  ['running', 'failed', false, 'working', 'working'],
  ['idle', 'needs_you', false, 'needs-you', 'blocked'],
  ['idle', 'running', false, 'working', 'idle'],
] as const)('thread %s, mission %s, approval %s: in "%s" as "%s"', (thread, state, waits, group, status) => {
  // Both times are 5, and 5 > 5 is false, so an ended Mission counts unless the thread is working
  // again. A null state stays null and means no Mission.
  const tasks = [task('a', { status: thread, mission: state && { state, endedAt: 5 } })]
  expect(sidebarRows(tasks, new Set(waits ? ['thread of a'] : []))).toMatchObject([{ group, status }])
})

test('a Mission whose first message was refused is not at work', () => {
  // With no ended turn the Mission is ignored although its state is running, which leaves the idle
  // thread to decide.
  const unbegun = task('a', { mission: { state: 'running', endedAt: null }, lastTurnEndedAt: null })
  expect(sidebarRows([unbegun], new Set())).toMatchObject([{ group: 'ready', status: 'idle' }])
})

test('a turn that ended after its Mission did tells by itself how the task is', () => {
  // The default turn end of 5 is later than 4, so the failed state is dropped and only the thread
  // status counts.
  const mission = { state: 'failed', endedAt: 4 } as const
  const rows = sidebarRows(
    [task('done', { mission }), task('broken', { mission, status: 'error' })],
    new Set(),
  )
  // "broken" was passed in second but comes first, because needs-you precedes ready.
  expect(rows).toMatchObject([
    { id: 'broken', group: 'needs-you', status: 'error' },
    { id: 'done', group: 'ready', status: 'idle' },
  ])
})

test('a task needs the person until they hand its browser back', () => {
  const rows = sidebarRows([task('a', { awaitsHandBack: true })], new Set())
  expect(rows).toMatchObject([{ group: 'needs-you', status: 'blocked' }])
})

test('a specialist stands under its parent, one level deep and only within one group', () => {
  // "busy child" is in the working group, away from its parent, so it gets no parent name.
  // "grandchild" hangs on a task that is itself a child, so it goes last as an ordinary row. "own
  // parent" names itself, which does not count as a child.
  const tasks = [
    task('grandchild', { parentConversationId: 'child' }),
    task('child', { parentConversationId: 'parent' }),
    task('parent', { title: '' }),
    task('own parent', { parentConversationId: 'own parent' }),
    task('busy child', { parentConversationId: 'parent', status: 'running' }),
  ]
  expect(sidebarRows(tasks, new Set()).map(({ id, parentName }) => [id, parentName])).toEqual([
    ['busy child', undefined],
    ['parent', undefined],
    ['child', 'Untitled task'],
    ['own parent', undefined],
    ['grandchild', undefined],
  ])
})

test('six recent tasks show, and the open one; all working ones do', () => {
  // Ids are single digits, so the joined string reads as the list of rows. Task 9 sits beyond the
  // first six and shows only when open; task 3 is already among them and adds no seventh row.
  const shown = (status: Task['status'], group: 'ready' | 'working', open: string) => {
    const rows = sidebarRows(
      [...'123456789'].map(id => task(id, { status })),
      new Set(),
    )
    return rowsFor(rows, group, open)
      .map(row => row.id)
      .join('')
  }
  expect(shown('idle', 'ready', '3')).toBe('123456')
  expect(shown('idle', 'ready', '9')).toBe('1234569')
  expect(shown('running', 'working', '3')).toBe('123456789')
})
