/*
 * Runs tasks that create, message, wait for, stop, read and integrate one another through their
 * tools, against a started runtime whose model answers from scripts. Each argument to
 * `orvo.service.model` answers one model request, so a test queues its scripts before the turns
 * that take them, and their order has to match the order in which the tasks ask. A `pause()` in a
 * script holds a turn open: `reached` tells that the turn got there, and `release` lets it go on.
 * State is then read back through the runtime's services, the tool output or the disk.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { appendMessage, createConversation } from '../../src/main/db/index.ts'
import { writeReceipt } from '../../src/main/runtime/worktrees/receipts.ts'
import { git, makeRepository } from '../../src/main/runtime/worktrees/repository.fixture.ts'
import { LOCAL_AGENT_ID, LOCAL_USER_ID, MANAGER_CONVERSATION_ID } from '../../src/shared/identifiers.ts'
import { fails, streams } from '../harness/provider/account-service.ts'
import { call, pause, say } from '../harness/provider/model-script.ts'
import { startRuntime } from '../harness/runtime.ts'

/**
 * The helpers returned here share one runtime and one leader. They are used one after the other,
 * since `use` takes the newest tool call in the leader's timeline for its own.
 */
async function startWithLeader({ webEnabled = true } = {}) {
  const orvo = await startRuntime()
  const leader = await orvo.createTask({ title: 'Leader', tier: 'lite', webEnabled })
  // Archived tasks are included, so counts made with this still contain a task that was
  // integrated. It reads one page of 50, so a test with more tasks has to count in another way.
  const tasks = async () =>
    (
      await orvo.services.conversations.list({
        projectId: null,
        includeArchived: true,
        limit: 50,
        cursor: null,
      })
    ).items

  const timeline = async () =>
    (await orvo.services.threads.items({ threadId: leader.threadId, cursor: null, limit: 200 })).items

  /** Has the leader call one tool, and answers the result. `turns` is the number of turns the call starts elsewhere. */
  async function use(tool: string, input: object = {}, turns = 0) {
    // With `turns` = 1 this queues three scripts: the leader's tool call, its closing words after
    // the tool result, and the turn of the other task. The last two are the same text, so it
    // doesn't matter which task asks first.
    orvo.service.model([call(tool, input)], ...Array(1 + turns).fill([say('Done.')]))
    await leader.send('Go')
    await leader.idle()
    // An idle leader says nothing about the turns it has started. Without this wait, a child still
    // at work could take a script that is meant for the next call. A task left running or in error
    // would keep the poll from passing, so such tests leave `turns` at 0.
    if (turns > 0)
      await expect.poll(async () => (await tasks()).every(task => task.status === 'idle')).toBe(true)
    const items = await timeline()
    // Successful calls answer with a JSON object and refusals with plain text. That is why the
    // tests match an object in the first case and a string in the second.
    const { output = '' } = items.findLast(item => item.type === 'dynamicToolCall') ?? {}
    return output.startsWith('{') ? JSON.parse(output) : output
  }
  // `input` is spread last, so a test can replace the title and the instruction as well as add to
  // them.
  const create = (input: object, turns = 0) =>
    use('create_task', { title: 'Child', instruction: 'Help', ...input }, turns)
  return { orvo, leader, tasks, timeline, use, create }
}

test('a task creates a child that cannot delegate or reach the web, and reads what it said', async () => {
  const { orvo, leader, tasks, use, create } = await startWithLeader()
  // The manager's conversation exists from here on. The list further down still has to hold
  // exactly the leader and the child, because `toMatchObject` compares the length of arrays too.
  await orvo.createTask({ id: MANAGER_CONVERSATION_ID })
  const { task_id, ...created } = await create({}, 1)
  expect(created).toMatchObject({ worktree: { isolated: false }, receipt: { kind: 'started' } })
  expect(await tasks()).toContainEqual(
    expect.objectContaining({
      id: task_id,
      parentConversationId: leader.id,
      modelTier: 'lite',
      webEnabled: false,
      workspacePath: null,
    }),
  )
  // The child's request is recognised by its first message. The leader's requests also carry
  // 'Help' in the tool call, but their first message is 'Go'.
  const ofChild = orvo.service.asked.find(({ messages }) => JSON.stringify(messages[0]).includes('Help'))
  expect(ofChild?.tools?.map(({ name }) => name)).not.toContain('create_task')
  // The message is compared as JSON, so a line break appears as a backslash and an n. `[^.]*` lets
  // the note run to its first full stop, which must be followed directly by the closing tag.
  expect(JSON.stringify(ofChild?.messages[0])).toMatch(
    /Another task wrote this message[^.]*\.\\n<\/app-context>/,
  )

  // `written_by` marks a message from another task. One that the person wrote has the same role
  // without that field, as the next test shows.
  expect((await use('read_task', { task_id })).task.recent_messages).toEqual([
    { role: 'person', written_by: 'another task', text: 'Help' },
    { role: 'assistant', text: 'Done.' },
  ])
  expect((await use('list_tasks')).tasks).toMatchObject([{ title: 'Leader' }, { title: 'Child' }])
  expect(await use('read_task', { task_id: leader.id })).toBe('A task cannot act on itself.')
  expect(await use('stop_task', { task_id: MANAGER_CONVERSATION_ID })).toBe(
    'The task manager cannot be acted on.',
  )
})

test('a task that reads only a part of what others said, or of their list, is told so', async () => {
  const { orvo, use } = await startWithLeader()
  const other = await orvo.createTask()
  // An answer is cut at 10,000 characters and a person's message at 2,000, and the rest is
  // counted: 14,300 leaves 4,300, and 2,001 leaves 1.
  orvo.service.model([say('x'.repeat(14_300))])
  await other.send('y'.repeat(2001))
  await other.idle()
  const { task } = await use('read_task', { task_id: other.id })
  expect(task.recent_messages).toEqual([
    { role: 'person', text: `${'y'.repeat(2000)}… (1 more characters)` },
    { role: 'assistant', text: `${'x'.repeat(10_000)}… (4300 more characters)` },
  ])

  const list = join(orvo.workspace, 'list.csv')
  writeFileSync(list, 'Rye')
  const conversationId = other.id
  const [artifact] = await orvo.services.artifacts.importDroppedFiles({ conversationId, paths: [list] })
  // The check narrows the type, as the import returns an array. If nothing were imported, no
  // message would be added and the next expectation would fail.
  if (artifact)
    appendMessage(orvo.db, {
      conversationId,
      authorId: LOCAL_USER_ID,
      parts: [{ v: 1, type: 'artifact', artifact }],
    })
  expect((await use('read_task', { task_id: other.id })).task.recent_messages.at(-1)).toEqual({
    role: 'person',
    text: '',
    files: ['list.csv'],
  })

  // Messages go straight into the database, so no turn runs for them and no script is used. They
  // add up over the three calls below: each one starts from what the earlier ones left behind.
  const recentAfter = async (count: number, authorId: string, text = 'A step.') => {
    const parts = [{ v: 1, type: 'text', text } as const]
    for (let at = 0; at < count; at++) appendMessage(orvo.db, { conversationId, authorId, parts })
    return (await use('read_task', { task_id: other.id })).task.recent_messages
  }
  // The 100 steps push out the long answer, and the 16 newest messages remain. Both messages of
  // the person are older than those and are still given, which makes 18.
  const recent = await recentAfter(100, LOCAL_AGENT_ID)
  expect(recent.map(({ role }: { role: string }) => role)).toEqual([
    ...['person', 'person'],
    ...Array(16).fill('assistant'),
  ])
  expect(recent[0].text).toBe(`${'y'.repeat(2000)}… (1 more characters)`)
  // With the two from before there are now 56 messages of the person: the 16 newest and 40 ahead
  // of them. The very first is still among them and keeps its 2,000 characters, because its
  // neighbours are short.
  const [amongShort] = await recentAfter(38 + 16, LOCAL_USER_ID)
  expect(amongShort.text).toBe(`${'y'.repeat(2000)}… (1 more characters)`)
  // These 56 fill the whole selection, so the message of y's is gone. As they are long, the older
  // ones are cut harder: 300 of 2,001 characters stay, and 1,701 are counted.
  const [amongLong] = await recentAfter(40 + 16, LOCAL_USER_ID, 'z'.repeat(2001))
  expect(amongLong.text).toBe(`${'z'.repeat(300)}… (1701 more characters)`)

  // The leader and the other task exist already, so 98 more make exactly 100 and need no note. One
  // more still gives 100 tasks, now with the note that some are left out.
  const listed = async (more: number) => {
    for (let count = 0; count < more; count++)
      createConversation(orvo.db, { createdByEntityId: LOCAL_USER_ID })
    const { note, tasks } = await use('list_tasks')
    return [tasks.length, note]
  }
  expect(await listed(98)).toEqual([100, undefined])
  expect(await listed(1)).toEqual([100, 'Only the most recently active tasks are listed.'])
})

test('a task reads where the newest answer of another one comes from', async () => {
  const { orvo, use } = await startWithLeader()
  const other = await orvo.createTask({ webEnabled: true })
  const url = 'https://bern.example/'
  const result = { type: 'web_fetch_result', url, content: { type: 'document', title: 'Bern' } }
  const citation = { type: 'char_location', cited_text: '134,506', document_index: 0, document_title: 'Bern' }
  // The citation itself has no address. It names document 0, the page in the fetch result, and
  // from there the source gets its `url`.
  orvo.service.model([
    { type: 'server_tool_use', id: 'srvtoolu_1', name: 'web_fetch', input: { url } },
    { type: 'web_fetch_tool_result', tool_use_id: 'srvtoolu_1', content: result },
    { ...say('Bern has 134,506 people.'), citations: [citation] },
  ])
  await other.send('How many people live in Bern?')
  await other.idle()
  expect((await use('read_task', { task_id: other.id })).task.recent_messages.at(-1)).toEqual({
    role: 'assistant',
    text: 'Bern has 134,506 people.',
    sources: [{ title: 'Bern', url }],
  })
})

test('a task hands on the web only if it has the web itself', async () => {
  const online = await startWithLeader({ webEnabled: true })
  await online.create({ web_enabled: true }, 1)
  expect(await online.tasks()).toMatchObject([{ webEnabled: true }, { webEnabled: true }])

  const offline = await startWithLeader({ webEnabled: false })
  // The call is refused before a child exists, so no extra turn is scripted, and the leader stays
  // the one task in the list.
  expect(await offline.create({ web_enabled: true })).toContain('This task has no web access')
  expect(await offline.tasks()).toHaveLength(1)
})

test('the child of a task that runs unattended is unattended too', async () => {
  const { orvo, leader, tasks } = await startWithLeader()
  const { threads } = orvo.services
  await threads.setAttended({ threadId: leader.threadId, attended: false })
  const done = [say('Done.')]
  // The scripts are queued by hand because `use` sends its message without a source. They serve
  // the leader's call, then the leader's end and the child's turn, in whichever order those two
  // come.
  orvo.service.model([call('create_task', { title: 'Child', instruction: 'Help' })], done, done)
  await leader.send('Go', { source: 'manager' })
  await leader.idle()
  const threadId = (await tasks()).find(({ title }) => title === 'Child')?.threadId ?? ''
  expect(await threads.get({ threadId })).toMatchObject({ attended: false })
})

test('nothing is done unasked for a message of a task that runs unattended, also where the person works', async () => {
  const orvo = await startRuntime()
  const { approvals, threads } = orvo.services
  const [run, task] = [await orvo.createTask(), await orvo.createTask()]
  await threads.setAttended({ threadId: run.threadId, attended: false })
  // Holding the first turn open makes the two messages that follow wait in the queue, first the
  // one from the unattended run and then the one from the person.
  const working = pause()
  orvo.service.model([working.here, say('Done.')])
  await task.send('Work')
  await working.reached
  orvo.service.model([call('message_task', { task_id: task.id, message: 'Make a note' })], [say('Written.')])
  await run.send('Go', { source: 'manager' })
  await run.idle()
  await task.send('Make mine')

  const patch = '*** Begin Patch\n*** Add File: note.txt\n+Rye\n*** End Patch'
  // The first script answers 'Make a note' and the second 'Make mine'. The patch is held, which
  // ends its turn without another model request, so the queue moves on and the shell command comes
  // to wait beside it.
  orvo.service.model([call('apply_patch', { patch })], [call('shell_command', { cmd: 'touch mine.txt' })])
  working.release()
  // The person has written there since, so what they asked for waits for them as usual.
  await expect.poll(approvals.pending).toMatchObject([{ held: true }, { held: false }])
  expect(task.stored()).toEqual(['Work', 'Done.', 'Make a note', 'Make mine'])
})

test('a task that failed, or waits for the person, is not reported as done, also after a relaunch', async () => {
  const { orvo, timeline, use } = await startWithLeader()
  const { approvals } = orvo.services
  const [failing, asking] = [await orvo.createTask({ title: 'Ada' }), await orvo.createTask({ title: 'Bob' })]
  const signingIn = await orvo.createTask()
  // The first task gets the failure and the second the command. The poll for 'error' below has to
  // pass before the second task is sent anything, or the scripts could change places.
  orvo.service.model(fails(400, 'Bad request'), [call('shell_command', { cmd: 'touch made.txt' })])
  await failing.send('Work')
  await expect.poll(failing.summary).toMatchObject({ status: 'error' })
  await asking.send('Work')
  await expect.poll(approvals.pending).toHaveLength(1)
  // A timeout of 0 makes the call answer at once. The turn is still open, hence 'timed_out', while
  // the outcome already says whom it is waiting for.
  expect(await use('wait_task', { task_id: asking.id, timeout_ms: 0 })).toMatchObject({
    action: 'timed_out',
    outcome: 'waiting_for_person',
  })
  // Holding the request lets the turn end without a decision on the command. The task becomes
  // idle, yet it still counts as waiting for the person.
  for (const card of await approvals.pending()) await approvals.respond({ ...card, decision: 'hold' })
  await asking.idle()

  // By the time the timeline is read, Bob has been waited for twice, once above and once here, and
  // Ada once. Two lines are expected, so the same news is not told again.
  const news = async () => {
    for (const { id } of [failing, asking]) await use('wait_task', { task_id: id })
    return (await timeline()).flatMap(item => (item.type === 'subAgentActivity' ? [item.text] : []))
  }
  expect(await news()).toEqual(['Bob is waiting for you.', 'Ada failed.'])
  // This task was never sent anything. The flag in its row is enough for it to count as waiting
  // for the person after the relaunch.
  const handOver = `UPDATE threads SET awaits_hand_back = 1 WHERE id = '${signingIn.threadId}'`
  await orvo.relaunch(() => orvo.db.exec(handOver))
  expect(await use('read_task', { task_id: failing.id })).toMatchObject({
    task: { status: 'error', outcome: 'failed', reason: expect.any(String) },
  })
  for (const { id } of [asking, signingIn])
    expect(await use('wait_task', { task_id: id })).toMatchObject({ outcome: 'waiting_for_person' })
})

test.each(['Stop', 'a crash of the daemon', 'the deletion of its leader'])(
  'after %s, no specialist appears that was just being made',
  async end => {
    const { orvo, leader, tasks } = await startWithLeader()
    const { conversations, threads } = orvo.services
    // The pause sits inside the creation itself. Each of the three ends therefore strikes after
    // the leader has asked for the child and before the child exists.
    const making = pause()
    const made: Promise<unknown>[] = []
    // The real method is taken before the spy replaces it, so that the mock can pass the input on
    // to it.
    const { create } = conversations
    vi.spyOn(conversations, 'create').mockImplementationOnce(async input => {
      await making.here()
      const task = create(input)
      made.push(task)
      return task
    })
    orvo.service.model([call('create_task', { title: 'Child', instruction: 'Help' })], [say('Helped.')])
    await leader.send('Go')
    await making.reached
    const of = { conversationId: leader.id }
    if (end === 'Stop') await threads.interrupt(of)
    else await (end === 'a crash of the daemon' ? orvo.killDaemon() : conversations.remove(of))
    // Creation goes on only after the leader has been ended. A release any earlier would test a
    // child that exists already.
    making.release()
    await expect.poll(() => made).toHaveLength(1)
    // Whether the late creation succeeds or is rejected is left open. What counts is that no child
    // remains once it has settled.
    await Promise.allSettled(made)
    await expect.poll(async () => (await tasks()).some(({ title }) => title === 'Child')).toBe(false)
    // The one request is the leader's own. The script 'Helped.' stays unused, which shows that the
    // child never got a turn.
    expect(orvo.service.asked).toHaveLength(1)
  },
)

test.each(['stopped twice', 'deleted'])(
  'a specialist stops with its leader that is %s, and stays',
  async end => {
    const { orvo, leader, tasks } = await startWithLeader()
    const { conversations, threads } = orvo.services
    const child = await orvo.createTask({ parentConversationId: leader.id })
    // Neither pause is released, so both turns can end only by being stopped. The leader has to
    // reach its pause before the child is sent its message, so that each takes its own script.
    const [leading, working] = [pause(), pause()]
    orvo.service.model([leading.here], [working.here])
    await leader.send('Go')
    await leading.reached
    await child.send('Help')
    await working.reached
    const of = { conversationId: leader.id }
    if (end === 'deleted') await conversations.remove(of)
    else await Promise.all([threads.interrupt(of), threads.interrupt(of)])
    await child.idle()
    // Stopping the child must not remove it. It is still listed and not archived, even when its
    // leader was deleted.
    expect(await tasks()).toContainEqual(expect.objectContaining({ id: child.id, archived: false }))
  },
)

test('what an idle specialist has asked the person for ends with its leader', async () => {
  const { orvo, leader } = await startWithLeader()
  const { approvals, threads } = orvo.services
  const child = await orvo.createTask({ parentConversationId: leader.id })
  // As the child is unattended, its request is held and its turn ends. That leaves an idle child
  // with a pending request, which a stop aimed at running turns alone would miss.
  await threads.setAttended({ threadId: child.threadId, attended: false })
  orvo.service.model([call('shell_command', { cmd: 'touch made.txt' })])
  await child.send('Help', { source: 'manager' })
  await expect.poll(approvals.pending).toHaveLength(1)
  await child.idle()
  await threads.interrupt({ conversationId: leader.id })
  await expect.poll(approvals.pending).toEqual([])
})

test("a message to a running task waits, and a stop ends that task's turn and queue", async () => {
  const { orvo, use } = await startWithLeader()
  const other = await orvo.createTask()
  const working = pause()
  orvo.service.model([working.here])
  await other.send('Work')
  await working.reached
  const task_id = other.id
  // The other task is still inside its paused turn, so the message lines up behind it. The refusal
  // to commit further down counts it as the 1 queued message.
  expect(await use('message_task', { task_id, message: 'Also this' })).toMatchObject({ action: 'queued' })
  expect(await use('wait_task', { task_id, timeout_ms: 300 })).toMatchObject({ action: 'timed_out' })
  expect(await use('commit_task_changes', { task_id, message: 'Work' })).toBe(
    'That task is running with 1 queued message(s). Wait for it to become idle before changing Git state.',
  )
  await use('stop_task', { task_id })
  expect(await use('wait_task', { task_id })).toMatchObject({ action: 'idle', queued_messages: 0 })
  // 'Also this' is not stored: the stop dropped it along with the turn. It was a task that stopped
  // this one, not the person, so the next message starts a turn at once.
  expect(other.stored()).toEqual(['Work'])
  expect(await use('message_task', { task_id, message: 'Again' }, 1)).toMatchObject({ action: 'started' })
})

test('tasks that answer each other end after ten messages to one, until the person goes on there', async () => {
  const orvo = await startRuntime()
  const [ada, bob] = [await orvo.createTask({ title: 'Ada' }), await orvo.createTask({ title: 'Bob' })]
  // The answer is chosen when the request comes in, because the two tasks take turns in no fixed
  // order. A tool result in the last message means that the letter is out, so the turn closes.
  // Otherwise the first message tells who is asking: Ada's is 'Write to Bob'.
  const answerTheOther = (response: ServerResponse) => {
    const { messages = [] } = orvo.service.asked.at(-1) ?? {}
    const hasWritten = JSON.stringify(messages.at(-1)).includes('tool_result')
    const isAda = JSON.stringify(messages[0]).includes('Write to Bob')
    const letter = isAda
      ? { task_id: bob.id, message: 'Write to Ada' }
      : { task_id: ada.id, message: 'Write to Bob' }
    return streams([hasWritten ? say('Written.') : call('message_task', letter)])(response)
  }
  // These are far more answers than the exchange needs, so it is the limit that ends it and not a
  // lack of scripts.
  orvo.service.model(...Array(200).fill(answerTheOther))
  // The person's own message has the same wording and is counted as well. Ada's 11 are that one
  // and ten from Bob.
  const lettersTo = ({ stored }: typeof ada) => stored().filter(text => text.startsWith('Write')).length
  const rest = () => Promise.all([ada.idle(), bob.idle()])

  await ada.send('Write to Bob')
  await expect.poll(() => JSON.stringify([ada.heard, bob.heard])).toContain('until they go on there')
  await rest()
  // The first to Bob came from a turn that the person began.
  expect([lettersTo(ada), lettersTo(bob)]).toEqual([11, 11])

  await orvo.relaunch()
  // The person's message is Bob's twelfth and frees Bob alone. Bob writes to Ada, her twelfth, and
  // she answers with his thirteenth. There it ends, since nobody has gone on at Ada's side and the
  // relaunch has not cleared her limit.
  await bob.send('Write to Ada')
  // Both tasks may look idle before Bob's letter has arrived, so the letter is awaited first and
  // the rest after it.
  await expect.poll(() => lettersTo(ada)).toBe(12)
  await rest()
  expect(lettersTo(bob)).toBe(13)
})

test('a task that the person stopped rests until they go on there, also over a relaunch', async () => {
  const { orvo, use } = await startWithLeader()
  const other = await orvo.createTask()
  const task_id = other.id
  const working = pause()
  orvo.service.model([working.here])
  await other.send('Work')
  await working.reached
  // This stop comes through the service, as the person's own, and not from another task's
  // `stop_task`. That is why later messages are queued with a note instead of starting a turn.
  await orvo.services.threads.interrupt({ conversationId: task_id })

  expect(await use('message_task', { task_id, message: 'Go on' })).toMatchObject({
    action: 'queued',
    note: expect.stringContaining('The person has stopped that task.'),
  })
  expect(await use('wait_task', { task_id })).toMatchObject({ action: 'idle', outcome: 'waiting_for_person' })
  await orvo.relaunch()
  // A queue that rests until the person returns does not count as work, so it does not make the
  // runtime busy.
  expect(orvo.runtime.isBusy().busy).toBe(false)
  expect(await use('message_task', { task_id, message: 'Now' })).toMatchObject({ action: 'queued' })
  expect(other.stored()).toEqual(['Work'])

  // One message from the person sets off three turns: their own first, although it was written
  // last, and then the two that waited, in the order they came.
  orvo.service.model([say('Differently.')], [say('Gone on.')], [say('Now too.')])
  await other.send('Do it differently')
  await other.idle()
  expect(other.stored().slice(1)).toEqual([
    ...['Do it differently', 'Differently.', 'Go on', 'Gone on.', 'Now', 'Now too.'],
  ])
  expect(await use('message_task', { task_id, message: 'More' }, 1)).toMatchObject({ action: 'started' })
})

test('archiving stops a task with its specialists, and keeps what waits there until the person goes on', async () => {
  const { orvo, use } = await startWithLeader()
  const { approvals, conversations } = orvo.services
  const task = await orvo.createTask()
  const specialist = await orvo.createTask({ parentConversationId: task.id })
  const [working, helping] = [pause(), pause()]
  // The task stops at its pause. The specialist goes on after its own and asks for approval, so
  // archiving meets a running turn, an open request and a queued message in each of the two.
  orvo.service.model([working.here], [helping.here, call('shell_command', { cmd: 'touch made.txt' })])
  const started = await task.send('Work')
  await working.reached
  await specialist.send('Help')
  await helping.reached
  helping.release()
  await expect.poll(approvals.pending).toHaveLength(1)
  await task.send('Then this', { source: 'manager' })
  await specialist.send('Help more', { source: 'manager' })

  const conversationId = task.id
  expect(await conversations.archive({ conversationId, archived: true })).toMatchObject({ stopped: true })
  await expect.poll(approvals.pending).toEqual([])
  expect(await use('message_task', { task_id: task.id, message: 'Go on' })).toBe(
    'The person has archived this task. Only they can take it up again.',
  )
  // `stopped` tells whether the call ended any work. Taking the task out of the archive ends none,
  // and what was queued keeps waiting.
  expect(await conversations.archive({ conversationId, archived: false })).toMatchObject({ stopped: false })
  await orvo.relaunch()
  expect(await use('message_task', { task_id: specialist.id, message: 'Go on' })).toMatchObject({
    action: 'queued',
  })
  expect(await task.summary()).toMatchObject({ status: 'idle', queuedMessages: 1 })

  // The four answers are for the continued turn, 'Then this', 'Help more' and 'Go on'. The
  // specialist's stopped turn is not taken up again, so 'Help' stays without an answer.
  orvo.service.model(...Array(4).fill([say('Done.')]))
  // What `send` returns has a `turnId` only in some of its forms, so the type has to be narrowed
  // before the turn can be continued.
  const turnId = 'turnId' in started ? started.turnId : ''
  await orvo.services.threads.continue({ conversationId, clientMessageId: randomUUID(), turnId })
  await Promise.all([task.idle(), specialist.idle()])
  expect(task.stored()).toEqual(['Work', 'Done.', 'Then this', 'Done.'])
  expect(specialist.stored()).toEqual(['Help', 'Help more', 'Done.', 'Go on', 'Done.'])
})

test('a specialist that is archived after its leader rests by itself, and keeps what was written there', async () => {
  const orvo = await startRuntime()
  const { conversations } = orvo.services
  const leader = await orvo.createTask()
  const specialist = await orvo.createTask({ parentConversationId: leader.id })
  const working = pause()
  orvo.service.model([working.here], ...Array(3).fill([say('Done.')]))
  await specialist.send('Help')
  await working.reached
  await specialist.send('Help more', { source: 'manager' })
  // The order matters: the leader's archiving stops the specialist first, and then the specialist
  // is archived in its own right. Going on with the leader therefore does not wake what waits at
  // the specialist.
  for (const { id } of [leader, specialist])
    await conversations.archive({ conversationId: id, archived: true })
  await conversations.archive({ conversationId: specialist.id, archived: false })
  await leader.send('Go on')
  await leader.idle()
  await conversations.remove({ conversationId: leader.id })
  // The person's new message runs ahead of 'Help more', which has outlasted both the archiving and
  // the deletion of the leader.
  await specialist.send('You too')
  await specialist.idle()
  expect(specialist.stored()).toEqual(['Help', 'You too', 'Done.', 'Help more', 'Done.'])
})

test('what the person writes while a task is being archived brings it back', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask()
  const working = pause()
  orvo.service.model([working.here], [say('Gone on.')])
  await task.send('Work')
  await working.reached
  // Both calls are made before either has finished, the archiving first. The message is thus the
  // later wish of the two and wins.
  await Promise.all([
    orvo.services.conversations.archive({ conversationId: task.id, archived: true }),
    task.send('Do go on'),
  ])
  await task.idle()
  expect([task.stored().at(-1), (await task.summary()).archived]).toEqual(['Gone on.', false])
})

test('what the person wrote just before they archived a task does not bring it back', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask()
  orvo.service.model([pause().here])
  // Here the message is sent first and the archiving follows, so the archiving is the later wish.
  // The pause is never released, so the turn can end only through it.
  await Promise.all([
    task.send('Work'),
    orvo.services.conversations.archive({ conversationId: task.id, archived: true }),
  ])
  await task.idle()
  expect(await task.summary()).toMatchObject({ archived: true })
})

test('a child works only in folders that the person has opened to a task', async () => {
  const { orvo, leader, tasks, create } = await startWithLeader()
  const { workspace } = orvo
  const repository = makeRepository(`${workspace}-beside`, { 'secret.txt': '' })
  // Only this subfolder is opened by a task, not the repository around it. The link in the
  // workspace leads to that repository by another path.
  const opened = join(repository, 'opened')
  mkdirSync(opened)
  symlinkSync(repository, join(workspace, 'link'))
  await orvo.createTask({ cwd: opened })
  await orvo.createTask({ cwd: null })
  // A task that works in the home folder can write such a file.
  await writeReceipt(orvo.paths.managedWorktrees, {
    kind: 'integration',
    taskId: leader.threadId,
    path: repository,
    repositoryRoot: repository,
    commonGitDir: join(repository, '.git'),
    branch: 'orvo/managed/forged',
    baseCommit: '0'.repeat(40),
  })

  // These cover a parent of the opened folder, a link and a `..` that lead out of the workspace, a
  // missing path and the application's own folder. The forged receipt must not open the repository
  // either.
  const closed = ['/', repository, `${workspace}/link`, `${workspace}/..`, '/not/there', orvo.paths.workspace]
  for (const workspace_path of closed)
    expect(await create({ workspace_path })).toMatch(/Ask them to start a task in that folder\.$/)
  // The folder itself is open, but an isolated worktree would be made from the repository that
  // contains it, and that one is not.
  expect(await create({ workspace_path: opened, isolate_worktree: true })).toContain(
    `not opened ${repository} `,
  )
  // With this file the opened folder passes for the root of a worktree. The Git folder it points
  // to is then what has to be open, and the refusal names it.
  writeFileSync(join(opened, '.git'), `gitdir: ${repository}/.git`)
  expect(await create({ workspace_path: opened, isolate_worktree: true })).toContain(
    `not opened ${repository}/.git `,
  )
  // The three are the leader and the two tasks made above, so none of the refused calls left a
  // child behind.
  expect(await tasks()).toHaveLength(3)
  expect(await create({ workspace_path: opened }, 1)).toMatchObject({ action: 'created' })
})

test('isolated tasks: three at most, a conflict keeps the work, and no worktree outlives its task', async () => {
  const { orvo, tasks, use, create } = await startWithLeader()
  const workspace_path = makeRepository(orvo.workspace, { 'a.txt': 'before\n' })
  const isolate = (more = {}, turns = 0) => create({ workspace_path, isolate_worktree: true, ...more }, turns)
  const [first, second] = [await isolate({ base_ref: 'main' }, 1), await isolate({}, 1)]
  expect(await isolate({ base_ref: 'main' })).toMatch(/^base_ref can only be set for the first/)

  // Creation fails once here, with two isolated tasks in place. The three folders counted below
  // show that this attempt left no worktree, and the third child that it used up no place.
  vi.spyOn(orvo.services.conversations, 'create').mockRejectedValueOnce(new Error('The disk is full.'))
  expect(await isolate()).toBe('The disk is full.')
  const third = await isolate({}, 1)
  expect(await isolate()).toMatch(/^A manager can have at most three/)
  expect(readdirSync(join(third.worktree.path, '..'))).toHaveLength(3)

  // Integration is refused while the change is uncommitted and tried again after the commit. Each
  // task writes its own id into the same line of `a.txt`, so the second one conflicts with the
  // first.
  const integrate = async ({ task_id, worktree }: typeof first) => {
    writeFileSync(join(worktree.path, 'a.txt'), `${task_id}\n`)
    expect(await use('integrate_task', { task_id })).toMatchObject({ action: 'refused' })
    await use('commit_task_changes', { task_id, message: 'Change it' })
    return use('integrate_task', { task_id })
  }
  const { integration, ...landed } = await integrate(first)
  expect(landed).toMatchObject({ action: 'integrated', task_archived: true })
  expect(await integrate(second)).toMatchObject({ action: 'conflict', task_archived: false })
  expect(await use('review_task_changes', { task_id: second.task_id })).toMatchObject({ commits: [{}] })
  expect(await use('message_task', { task_id: first.task_id, message: 'More' })).toMatch(
    /^This isolated task was/,
  )
  expect(await create({ workspace_path: integration.path }, 1)).toMatchObject({ action: 'created' })

  const working = pause()
  orvo.service.model([working.here])
  const conversationId = third.task_id
  const { conversations, threads } = orvo.services
  await threads.send({
    conversationId,
    clientMessageId: 'more',
    parts: [{ v: 1, type: 'text', text: 'More' }],
  })
  await expect(conversations.remove({ conversationId })).rejects.toMatchObject({
    code: 'CONFLICT',
    message: 'That task is running. Stop it first, then delete it.',
  })
  await threads.interrupt({ conversationId })
  writeFileSync(join(third.worktree.path, 'unsaved.txt'), '')
  expect(await conversations.remove({ conversationId })).toEqual({ filesRemoved: 2 })
  expect(existsSync(third.worktree.path)).toBe(false)
  // The four are the leader, the integrated first task, which is archived but still listed, the
  // second one with its conflict, and the one in the integration worktree.
  expect(await tasks()).toHaveLength(4)
})

test('checks of the combined work leave room for isolated tasks, and its worktree goes with the last user', async () => {
  const { orvo, leader, use, create } = await startWithLeader()
  const { conversations } = orvo.services
  const repository = makeRepository(orvo.workspace, { 'a.txt': '', 'lock.json': '' })
  const isolate = (turns = 1) => create({ workspace_path: repository, isolate_worktree: true }, turns)
  const { task_id, worktree } = await isolate()
  writeFileSync(join(worktree.path, 'a.txt'), 'after')
  await use('commit_task_changes', { task_id, message: 'Change it' })
  const { integration } = await use('integrate_task', { task_id })
  const checks: string[] = []
  for (let count = 0; count < 3; count++)
    checks.push((await create({ workspace_path: integration.path }, 1)).task_id)

  // An uncommitted file in the integration worktree blocks new isolated tasks. A task that works
  // in there can review and commit it, which clears the way again.
  writeFileSync(join(integration.path, 'lock.json'), '{}')
  expect(await isolate(0)).toMatch(/^The integration worktree must be clean/)
  const about = { task_id: checks[0] }
  expect(await use('review_task_changes', about)).toMatchObject({ status: [{ path: 'lock.json' }] })
  expect(await use('commit_task_changes', { ...about, message: 'Lock' })).toMatchObject({
    action: 'committed',
  })
  const last = await isolate()
  expect(last).toMatchObject({ action: 'created' })

  // The last isolated task is left out of the loop. It still needs the integration worktree, so
  // that must stay through the other deletions and go with this one.
  for (const conversationId of [leader.id, ...checks]) {
    await conversations.remove({ conversationId })
    expect(existsSync(integration.path)).toBe(true)
  }
  await conversations.remove({ conversationId: last.task_id })
  expect(existsSync(integration.path)).toBe(false)
  expect(git(repository, 'log', '--format=%s', integration.branch)).toMatch(/^Lock\nChange it\n/)
})

test('of a task that is deleted while it is integrated, only the commits are reported', async () => {
  const { orvo, use, create } = await startWithLeader()
  const { conversations } = orvo.services
  const workspace_path = makeRepository(orvo.workspace, { 'a.txt': '' })
  const { task_id, worktree } = await create({ workspace_path, isolate_worktree: true }, 1)
  writeFileSync(join(worktree.path, 'a.txt'), 'after')
  await use('commit_task_changes', { task_id, message: 'Change it' })
  const { archive } = conversations
  // The deletion is slipped in after the commits have landed and just before the task would be
  // archived, so the real `archive` is called for a task that is gone.
  vi.spyOn(conversations, 'archive').mockImplementationOnce(async input => {
    await conversations.remove({ conversationId: task_id })
    return archive(input)
  })
  expect(await use('integrate_task', { task_id })).toMatchObject({
    action: 'integrated',
    task_archived: false,
    note: 'The commits landed. The task was deleted meanwhile.',
  })
})

test('tasks that ask for isolated children in the same moment get three between them', async () => {
  const { orvo, tasks } = await startWithLeader()
  const workspace_path = makeRepository(orvo.workspace, { 'a.txt': '' })
  const leaders = await Promise.all(Array.from({ length: 4 }, () => orvo.createTask()))
  const asking = leaders.map(pause)
  const input = { title: 'Child', instruction: 'Help', workspace_path, isolate_worktree: true }
  // Each leader takes one script that pauses and then asks for a child. The eight closing answers
  // cover the four leaders and three children, with one to spare.
  orvo.service.model(
    ...asking.map(({ here }) => [here, call('create_task', input)]),
    ...Array(8).fill([say('Done.')]),
  )
  await Promise.all(leaders.map(leader => leader.send('Go')))
  // No leader is released before all four have reached their pause. Their calls then overlap, and
  // the limit of three has to hold without one call seeing the finished result of another.
  await Promise.all(asking.map(({ reached }) => reached))
  for (const { release } of asking) release()
  await Promise.all(leaders.map(leader => leader.idle()))
  expect((await tasks()).filter(({ title }) => title === 'Child')).toHaveLength(3)
})
