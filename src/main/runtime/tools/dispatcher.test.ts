/*
 * These tests drive the dispatcher with requests shaped like the daemon's, against test databases
 * holding a parent task and a child it delegated to. They cover who may call which tool, with and
 * without a declared tool list, how thrown values become failed results, and the one real handler,
 * which stores a memory. Refusals are told apart by their text, so the order of the dispatcher's
 * checks matters to the expectations.
 */
import { expect, test } from 'vitest'
import { BrowserServiceError } from '../../browser/errors.ts'
import { startTestTask, testDatabases } from '../../db/databases.fixture.ts'
import { listMemories, tasksOfThreads } from '../../db/index.ts'
import { toolsForTask } from '../tasks/tool-sets.ts'
import { ToolDispatcher } from './dispatcher.ts'
import { memoryCommitTool } from './memory-commit.ts'
import { dynamicToolResult, type ToolHandlers } from './tool-call.ts'

/**
 * No tools are declared here, which is the state of threads from an earlier launch. Handlers
 * passed by a test are spread last, so they add to the defaults or replace them.
 */
function setUp(handlers: ToolHandlers = {}) {
  const stores = testDatabases()
  const db = stores.app
  startTestTask(stores, 'parent')
  startTestTask(stores, 'child', 1, { parentConversationId: 'parent', delegationDepth: 1 })
  const tasks = tasksOfThreads(db)
  const served = () => dynamicToolResult(true, 'served')
  const dispatcher = new ToolDispatcher({
    db,
    conversationForThread: threadId => tasks.get(threadId),
    handlers: { memory_commit: memoryCommitTool(db), browser: served, create_task: served, ...handlers },
  })
  const call = async (task: string, tool: string, args?: unknown) => {
    // The thread id must match the one the fixture gives the task. For `removed` the map has no
    // entry, so the dispatcher finds no owning conversation.
    const request = { threadId: `thread of ${task}`, turnId: 'turn', callId: 'call', tool, arguments: args }
    const { success, contentItems, decision } = await dispatcher.handleDynamicTool(request)
    return { success, text: contentItems[0]?.type === 'inputText' ? contentItems[0].text : '', decision }
  }
  return { db, dispatcher, call }
}

const CANNOT_DELEGATE = 'This task cannot delegate. A task created by another task cannot create its own.'

// With nothing declared, the dispatcher presumes that a thread was given the tool, so the child's
// `create_task` is stopped by the delegation rules alone. `constructor` checks that names
// inherited by plain objects are not taken for handlers; the dispatcher looks them up in a `Map`.
test.each([
  ['parent', 'create_task', 'served'],
  ['child', 'browser', 'served'],
  ['child', 'create_task', CANNOT_DELEGATE],
  // Not called through the dispatcher.
  ['child', 'request_browser_takeover', 'That coordination action is not available.'],
  ['parent', 'constructor', 'That coordination action is not available.'],
  ['removed', 'memory_commit', 'The task owning this tool call no longer exists.'],
])('after a relaunch, the %s task calling %s hears: %s', async (task, tool, text) => {
  // `toEqual` ignores members that are undefined, so `decision` need not be listed.
  expect(await setUp().call(task, tool)).toEqual({ success: text === 'served', text })
})

test('a task is held to the tools it was given', async () => {
  const { dispatcher, call } = setUp()
  const tools = toolsForTask({ webEnabled: false, anyConnectorConnected: true, mayDelegate: false })
  expect(tools).toEqual(['create_document', 'create_presentation', 'create_spreadsheet', 'memory_commit'])
  // From here on the declared list counts. The parent could otherwise delegate, so its refusal
  // below comes from the list and not from its depth.
  dispatcher.declare('thread of parent', tools)
  // `browser` has a handler, hence the answer that it was not given rather than that it is not
  // available. Delegation is checked before either, so `create_task` gets its own sentence.
  expect((await call('parent', 'browser')).text).toBe('This task was not given the browser tool.')
  expect((await call('parent', 'create_task')).text).toBe(CANNOT_DELEGATE)
})

// A code goes before the message only if it is a string, so -32005 is left out. The last case
// shows the length limit: 48,001 characters become 47,999 and an ellipsis, 48,000 in all.
test.each([
  [
    Object.assign(new Error('Not there.'), { code: 'CONNECTOR_NOT_FOUND' }),
    'CONNECTOR_NOT_FOUND: Not there.',
  ],
  [Object.assign(new Error('Refused.'), { code: -32005 }), 'Refused.'],
  ['no error', 'The action failed.'],
  [
    new BrowserServiceError('MUTATION_APPROVAL_HELD', 'Later.', 'held'),
    'MUTATION_APPROVAL_HELD: Later.',
    'held',
  ],
  [new Error('x'.repeat(48_001)), `${'x'.repeat(47_999)}…`],
])('what a tool throws becomes a failed result (%#)', async (thrown, text, decision?: string) => {
  const { call } = setUp({ connector: () => Promise.reject(thrown) })
  expect(await call('parent', 'connector')).toEqual({ success: false, text, decision })
})

test('every task may remember a fact, which is audited', async () => {
  const { db, call } = setUp()
  const remember = (args: unknown) => call('child', 'memory_commit', args)
  // The blank summary fails before the provenance is looked at; the second call has a good summary
  // and fails on the provenance. Neither may leave a memory behind.
  expect((await remember({ summary: ' ', provenance: 'external' })).text).toBe(
    'summary is missing or too long.',
  )
  expect((await remember({ summary: 'Likes tea', provenance: 'user' })).text).toMatch(
    /^Memory provenance must/,
  )
  expect(listMemories(db)).toEqual([])

  // The double space checks that the summary is stored with its whitespace collapsed.
  const { text } = await remember({ summary: 'Likes  tea', provenance: 'user_statement' })
  const { memory, note } = JSON.parse(text)
  expect(memory).toMatchObject({ summary: 'Likes tea', auto_injected: true })
  expect(note).toBe('This fact will be included in future tasks.')
  expect(db.all('SELECT kind, subject, thread_id FROM audit_log')).toEqual([
    { kind: 'memory_commit', subject: memory.path, thread_id: 'thread of child' },
  ])
})
