/*
 * Runs whole tasks against a scripted model and checks what is stored, queued and shown when
 * messages, stops, failures and restarts cross. A test lines up replies with `service.model`, one
 * array or failure per model request, sends through the task, and lets `task.idle()` settle before
 * it reads `task.stored()`, which gives messages and answers in one list. Where timing matters,
 * `pause()` holds a reply open: after `held.reached` the turn is surely running, and
 * `held.release()` lets it go on. Damage to the database or the log is done in the callback of
 * `relaunch`.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { enqueueQueuedTurn } from '../../src/main/db/index.ts'
import { messageText } from '../../src/shared/tasks/message-parts.ts'
import { fails } from '../harness/provider/account-service.ts'
import { call, pause, say } from '../harness/provider/model-script.ts'
import { startRuntime } from '../harness/runtime.ts'

/**
 * Turned into JSON so that a test can look for a phrase however deeply the content of the message
 * is nested.
 */
const lastAsked = ({ asked }: { asked: { messages: unknown[] }[] }) =>
  JSON.stringify(asked.at(-1)?.messages.at(-1))

test('the person steers a running turn, and whatever else comes meanwhile waits in order', async () => {
  const { createTask, service, runtime } = await startRuntime()
  const task = await createTask()
  // Without the pause the first turn could end before the next messages arrive, and they would
  // start turns of their own.
  const held = pause()
  service.model([held.here, call('list_dir', { path: '.' })], [say('One.')], [say('Two.')], [say('Three.')])
  const started = await task.send('Work.')
  await held.reached
  // Apart from its kind the receipt equals that of 'Work.', so steering joins the running turn and
  // opens no new one.
  expect(await task.send('Hurry.')).toEqual({ ...started, kind: 'steered' })

  // One client id for two sends: the repeat below has to get the first receipt back, still at
  // position 1, instead of taking position 3.
  const twice = { source: 'manager', clientMessageId: randomUUID() } as const
  const queued = await task.send('Report.', twice)
  expect(queued).toMatchObject({ kind: 'queued', position: 1 })
  expect(await task.send('Rest.')).toMatchObject({ kind: 'queued', position: 2 })
  expect(await task.send('Report.', twice)).toEqual(queued)
  // A replacement would cut away turns while one is running, so it is refused and not queued.
  await expect(task.send('Anew.', { replaceFromTurnId: 'any' })).rejects.toMatchObject({ code: 'CONFLICT' })
  expect(runtime.isBusy().reason).toBe('a task is running')

  held.release()
  await task.idle()
  // 'Hurry.' stands before 'One.' because it joined the first turn. The queued messages get a turn
  // each, so 'Rest.' comes after the answer 'Two.', and 'Report.' is there once although it was
  // sent twice.
  expect(task.stored()).toEqual(['Work.', 'Hurry.', 'One.', 'Report.', 'Two.', 'Rest.', 'Three.'])
  expect(runtime.isBusy().busy).toBe(false)
})

test("only the person's own words close a card, and the agent reads them before it asks for anything else", async () => {
  const { createTask, service, services } = await startRuntime()
  const task = await createTask()
  const touch = (name: string) => call('shell_command', { cmd: `touch ${name}` })
  // Gives the command text of the waiting cards. A card of another kind would show up as false and
  // break the comparison.
  const cards = async () =>
    (await services.approvals.pending()).map(({ action }) => action.kind === 'command' && action.command.text)
  const held = pause()
  // 'touch early' belongs to a reply that the person's message overtakes, so it must not become a
  // card. Of the second reply 'touch a' is asked first, and 'touch b' must drop out once the
  // person speaks again.
  service.model([held.here, touch('early')], [touch('a'), touch('b')], [touch('c')])
  await task.send('Work.')
  await held.reached
  await task.send('Call it a.')
  held.release()
  await expect.poll(cards).toEqual(['touch a'])
  await task.send('Call it c.')
  await expect.poll(cards).toEqual(['touch c'])
  // The card for 'touch c' comes from a request that already ended with the person's words, so the
  // model chose it knowing them.
  expect(lastAsked(service)).toContain('Call it c.')
  // The manager's message waits in the queue, as in the test above, and therefore leaves the open
  // card alone.
  await task.send('Report.', { source: 'manager' })
  expect(await cards()).toEqual(['touch c'])
})

test('20 tasks that each send 5 messages at once lose, double and reorder none', async () => {
  const { createTask, service } = await startRuntime()
  const texts = ['1', '2', '3', '4', '5']
  const tasks = await Promise.all(Array.from({ length: 20 }, () => createTask()))
  // 20 tasks times 5 messages makes 100 replies, enough if each message gets its own turn.
  // Messages that steer a running turn need fewer, and the rest stay unused.
  service.model(...Array.from({ length: 100 }, () => [say('Yes.')]))
  await Promise.all(tasks.flatMap(task => texts.map(text => task.send(text))))
  for (const task of tasks) {
    await task.idle()
    // How many answers there are depends on how many messages steered, so they are filtered out
    // and just the order of the five texts is compared.
    expect(task.stored().filter(text => text !== 'Yes.')).toEqual(texts)
  }
})

test('a stop ends the turn, its cards and all that was sent before it', async () => {
  const { createTask, service, services } = await startRuntime()
  const task = await createTask()
  const stop = () => services.threads.interrupt({ conversationId: task.id })
  // The request that follows the command fails, and the card still has to reach the person.
  service.model([call('shell_command', { cmd: 'echo a > a.txt' })], fails(500, 'No guardian.'))
  await task.send('Work.')
  await expect.poll(services.approvals.pending).toHaveLength(1)
  // Both calls go out together, the message first. The stop has to catch it in the queue too, or
  // 'Later.' would start a turn once the first has ended.
  await Promise.all([task.send('Later.', { source: 'manager' }), stop()])
  await task.idle()
  expect(await services.approvals.pending()).toEqual([])

  // Nobody releases this pause, so it is the stop that has to bring the task to idle.
  service.model([pause().here])
  await Promise.all([task.send('Again.'), stop()])
  await task.idle()
  // 'Again.' had begun its own turn and stays on record, while 'Later.' was dropped from the queue
  // and leaves no trace.
  expect(task.stored()).toEqual(['Work.', 'Again.'])
})

test.each(['command', 'browser'])(
  'a stop that crosses a question about a %s leaves nothing waiting for the person',
  async about => {
    const { createTask, service, services } = await startRuntime()
    const { threads, approvals, browser, conversations } = services
    const task = await createTask()
    const { threadId } = task
    const { activeTabId } = await browser.grant({ threadId })
    await threads.setAttended({ threadId, attended: false })
    const question =
      about === 'command'
        ? call('shell_command', { cmd: 'touch made.txt' })
        : call('request_browser_takeover', { reason: 'login', tab_id: activeTabId })
    service.model([question])
    // The listener is in place before the message is sent, so the event cannot be missed.
    // Resolving with the promise of the interrupt makes the test wait until the stop itself is
    // through.
    await new Promise(resolve => {
      conversations.onExecutionEvent(task.id, event => {
        // The daemon tells of a call just before it asks for it.
        if (event.kind === 'itemStarted' && 'status' in event.item)
          resolve(threads.interrupt({ conversationId: task.id }))
      })
      void task.send('Work.', { source: 'manager' })
    })
    await task.idle()
    // The two checks cover both cases: a browser question would leave the hand-back flag set, a
    // command would leave a card.
    expect(await task.summary()).toMatchObject({ awaitsHandBack: false })
    expect(await approvals.pending()).toEqual([])
  },
)

test('a held card that is answered brings the task back to its action', async () => {
  const { createTask, service, services, runtime, workspace } = await startRuntime()
  await runtime.settings.update({ agent: { attendedByDefault: false, approvalPolicy: 'always' } })
  const task = await createTask()
  const act = () => call('shell_command', { cmd: 'echo a > a.txt' })
  // The same call is scripted twice: the first is held and its turn ends, the second is made in
  // the turn that the approval starts, and that one may run.
  service.model([act()], [act()], [say('Done.')])
  await task.send('Work.')
  await task.idle()
  const [card] = await services.approvals.pending()
  if (!card?.held) throw new Error('Nobody watches this task, so its card has to be held.')
  const respond = () => services.approvals.respond({ ...card, decision: 'allow_once' })
  // Polled because an answer may not be accepted at the first try. The call is repeated until it
  // is.
  await expect.poll(respond).toMatchObject({ accepted: true })
  await task.idle()
  expect(task.stored()).toEqual(['Work.', expect.stringContaining('was approved'), 'Done.'])
  // `rmSync` without `force` throws when the file is missing, so deleting it proves that the
  // approved command really ran in the workspace.
  expect(() => rmSync(join(workspace, 'a.txt'))).not.toThrow()
})

test('a failed turn is told in our words, holds the queue back, and can be retried in place', async () => {
  const { createTask, service, services } = await startRuntime()
  const task = await createTask()
  const message = 'Claude is busy right now. Try again in a moment.'
  service.model(fails(429, 'secret wire text'))
  await task.send('Work.')
  await expect.poll(task.summary).toMatchObject({ status: 'error', lastError: message })
  const [turn] = (await services.conversations.snapshot(task.id)).turns
  expect(turn).toMatchObject({ error: message, errorAction: 'retry' })
  // Neither the text from the provider nor the status field may get out, be it in the events the
  // task has heard or in the stored turn.
  expect(JSON.stringify([task.heard, turn])).not.toMatch(/secret wire text|errorStatus/)

  service.model([say('Done.')])
  // Replacing from the failed turn discards it together with 'Work.', which is why the stored list
  // starts with 'Work well.'.
  await task.send('Work well.', { replaceFromTurnId: turn?.id })
  await task.idle()
  expect(task.stored()).toEqual(['Work well.', 'Done.'])
  // The replaced turn no longer exists, so its id cannot serve as a starting point a second time.
  await expect(task.send('Anew.', { replaceFromTurnId: turn?.id })).rejects.toMatchObject({
    code: 'CONFLICT',
  })
})

test('a request goes on before the messages that wait behind its failure', async () => {
  const { createTask, service, services, runtime } = await startRuntime()
  const task = await createTask()
  const held = pause()
  // The tool call in the first reply makes a second request necessary within the same turn, and
  // that is the one that fails, with 'Report.' already queued behind it.
  service.model(
    [held.here, call('list_dir', { path: '.' })],
    fails(500, 'No.'),
    [say('Done.')],
    [say('Sent.')],
  )
  const started = await task.send('Work.')
  await held.reached
  await task.send('Report.', { source: 'manager' })
  held.release()
  // A failure stops the queue: the message stays counted, yet nothing runs, so the runtime is not
  // busy.
  await expect.poll(task.summary).toMatchObject({ status: 'error', queuedMessages: 1 })
  expect(runtime.isBusy().busy).toBe(false)

  // Receipts differ by kind and not all have a turn id, so it has to be narrowed first.
  const turnId = 'turnId' in started ? started.turnId : ''
  const goOn = () =>
    services.threads.continue({ conversationId: task.id, clientMessageId: randomUUID(), turnId })
  expect(await goOn()).toMatchObject({ kind: 'started' })
  await task.idle()
  // Going on repeats the request, so 'Work.' is stored twice, and 'Report.' gets its turn after
  // that.
  expect(task.stored()).toEqual(['Work.', 'Work.', 'Done.', 'Report.', 'Sent.'])
  // `goOn` makes a new client id at each call, so this refusal concerns the turn, which is no
  // longer the failed one at the end, and not a repeated message.
  await expect(goOn()).rejects.toMatchObject({ code: 'CONFLICT' })
})

test('the cards of an attempt go with it', async () => {
  const { createTask, service, services, runtime } = await startRuntime()
  await runtime.settings.update({ agent: { attendedByDefault: false, approvalPolicy: 'always' } })
  const task = await createTask()
  service.model([call('shell_command', { cmd: 'echo a > a.txt' })], [say('Then not.')])
  const started = await task.send('Work.')
  await task.idle()
  expect(await services.approvals.pending()).toHaveLength(1)
  await task.send('Only look.', { replaceFromTurnId: 'turnId' in started ? started.turnId : '' })
  // The card is gone as soon as the send has returned, before the new turn is idle. Otherwise the
  // person could still approve a command of the discarded attempt.
  expect(await services.approvals.pending()).toEqual([])
  await task.idle()
})

test('each request reads the remembered facts once, and hears when the last one is forgotten', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ cwd: null })
  // Sends one message and returns all matches in the whole request, history included, so a fact
  // that was added again with each message would show up twice. Without a match the result is
  // null.
  const read = async () => {
    orvo.service.model([say('Yes.')])
    await task.send('Hello.')
    await task.idle()
    return JSON.stringify(orvo.service.asked.at(-1)?.messages).match(/Ada likes tea|no remembered facts/g)
  }
  expect(await read()).toBeNull()
  const { path } = await orvo.services.memories.commit({ summary: 'Ada likes tea.' })
  expect([await read(), await read()]).toEqual([['Ada likes tea'], ['Ada likes tea']])
  await orvo.relaunch()
  expect(await read()).toEqual(['Ada likes tea'])
  await orvo.services.memories.remove({ path })
  // What was said earlier stays in the history, so the old fact still matches once. The notice
  // that nothing is remembered follows it, and the second request must not add another.
  expect([await read(), await read()]).toEqual(Array(2).fill(['Ada likes tea', 'no remembered facts']))
})

test('a killed daemon fails its turn with a sentence, and the queue goes on with the next one', async () => {
  const { createTask, service, services, killDaemon } = await startRuntime()
  const task = await createTask()
  const held = pause()
  service.model([held.here], [say('Two.')], [say('Three.')])
  await task.send('Work.')
  await held.reached
  await task.send('Next.', { source: 'manager' })
  await killDaemon()
  // Read right after the kill: 'Next.' was waiting, but the failure holds it back until another
  // message comes.
  expect(await task.summary()).toMatchObject({
    status: 'error',
    lastError: 'The execution runtime restarted. This thread is safe to continue.',
  })
  await task.send('Last.', { source: 'manager' })
  await task.idle()
  // 'Last.' sets the queue going again, yet 'Next.' was there first and is answered first. The
  // reply held at the kill is used up, so 'Two.' goes to 'Next.'.
  expect(task.stored()).toEqual(['Work.', 'Next.', 'Two.', 'Last.', 'Three.'])
  expect((await services.conversations.snapshot(task.id)).turns[0]?.error).toMatch(/^The .* Send again to/)
})

test('a queued message that the daemon had already taken is stored, and not run again', async () => {
  const { createTask, service, relaunch, db } = await startRuntime()
  const task = await createTask()
  const clientMessageId = randomUUID()
  service.model([say('Done.')])
  await task.send('Work.', { clientMessageId })
  await task.idle()
  // Imitates a crash between the daemon taking a message and the database noting it: the same
  // client id is back in the queue and the messages are gone. The queued row has no parts, so
  // 'Work.' can only return from the daemon's log.
  await relaunch(() => {
    db.exec('DELETE FROM messages')
    enqueueQueuedTurn(db, { conversationId: task.id, threadId: task.threadId, clientMessageId, parts: [] })
  })
  await task.idle()
  expect(task.stored()).toEqual(['Work.', 'Done.'])
  // One request in all shows that the message was recognised by its client id and not put to the
  // model again.
  expect(service.asked).toHaveLength(1)
})

test('a task whose log is destroyed stays readable, and goes on from its stored messages', async () => {
  const orvo = await startRuntime()
  const { service, relaunch, paths } = orvo
  const task = await orvo.createTask()
  // Counts what the person and the agent said, leaving out other items such as tool calls.
  const shown = async () =>
    (await orvo.services.conversations.snapshot(task.id)).items.filter(({ type }) => type.endsWith('Message'))
      .length
  service.model([say('Noted.')], [say('Seven.')])
  await task.send('The number is 7.')
  await task.idle()
  await relaunch(() => writeFileSync(join(paths.rollouts, `${task.threadId}.jsonl`), '\0garbage{'))
  expect(await shown()).toBe(2)

  await task.send('Which number?')
  await task.idle()
  // The model gets the earlier words together with a mention of `read_file`, in either order. JSON
  // escapes line breaks, so the dot can span the whole request.
  expect(JSON.stringify(service.asked.at(-1))).toMatch(
    /read_file.*The number is 7|The number is 7.*read_file/,
  )
  await relaunch()
  // After another start the rebuilt history and the new turn have to add up to four, with nothing
  // lost or doubled.
  expect(await shown()).toBe(4)
  expect(task.stored()).toEqual(['The number is 7.', 'Noted.', 'Which number?', 'Seven.'])
})

test('stored messages go with a turn that was discarded, and come back when the log has merely lost theirs', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask()
  const log = join(orvo.paths.rollouts, `${task.threadId}.jsonl`)
  const turn = async (text: string, replaceFromTurnId?: string) => {
    orvo.service.model([say('Noted.')])
    const receipt = await task.send(text, { replaceFromTurnId })
    await task.idle()
    return 'turnId' in receipt ? receipt.turnId : ''
  }
  const first = await turn('Discarded.')
  // The trigger makes deletions from the table fail, so the rows of the discarded turn outlive the
  // replacement. They must not be mistaken later for messages that the log has lost.
  orvo.db.exec("CREATE TRIGGER stuck BEFORE DELETE ON messages BEGIN SELECT RAISE(FAIL, 'no'); END")
  await turn('Kept.', first)
  orvo.db.exec('DROP TRIGGER stuck')
  // Cutting the log back to this length removes exactly what the following turn appends, while its
  // stored messages stay.
  const { size } = statSync(log)
  await turn('Lost with the power.')
  await orvo.relaunch(() => truncateSync(log, size))

  const { items } = await orvo.services.conversations.snapshot(task.id)
  const said = items.flatMap(item => (item.type === 'userMessage' ? messageText(item.parts) : []))
  expect(said).toEqual(['Kept.', 'Lost with the power.'])
  expect(task.stored()).toEqual(['Kept.', 'Noted.', 'Lost with the power.', 'Noted.'])
  await turn('Go on.')
  // The restored message has to reach the model as well, not just the screen.
  expect(JSON.stringify(orvo.service.asked.at(-1))).toContain('Lost with the power.')
})

test('an answer is shown whole when the log breaks off in it, and when the stored messages are damaged', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask()
  orvo.service.model([say('It rises for an hour.')])
  await task.send('How long?')
  await task.idle()
  const log = join(orvo.paths.rollouts, `${task.threadId}.jsonl`)
  // Searched in the raw buffer, because `truncateSync` counts bytes. The cut falls just before the
  // last piece of the answer, so the log ends in the middle of it.
  const lastWord = readFileSync(log).lastIndexOf('{"method":"item/agentMessage/delta"')
  await orvo.relaunch(() => truncateSync(log, lastWord))
  const shown = async () => (await orvo.services.conversations.snapshot(task.id)).items
  const answer = expect.objectContaining({ text: 'It rises for an hour.' })
  expect(await shown()).toContainEqual(answer)
  // With the table renamed, queries for it fail, so the snapshot has to show the answer without
  // it.
  orvo.db.exec('ALTER TABLE messages RENAME TO damaged')
  expect(await shown()).toContainEqual(answer)
})

test('a task whose workspace was deleted still answers', async () => {
  const { createTask, service, workspace } = await startRuntime()
  const task = await createTask()
  rmSync(workspace, { recursive: true })
  service.model([say('It is gone.')])
  await task.send('Look.')
  await task.idle()
  // The model is told that the folder is gone, so it can answer instead of the turn failing.
  expect(lastAsked(service)).toContain('no longer exists')
  expect(task.stored()).toEqual(['Look.', 'It is gone.'])
})

test('on a full disk a message is refused, a stop still works, and the next message runs', async () => {
  const { createTask, service, services, db } = await startRuntime()
  const task = await createTask()
  const held = pause()
  service.model([held.here], [say('Done.')])
  await task.send('Work.')
  await held.reached
  // SQLite does not go below the present size, so this forbids growth: small writes may still fit
  // into existing pages, 200,000 characters do not.
  db.all('PRAGMA max_page_count = 1')
  await expect(task.send('x'.repeat(200_000))).rejects.toThrow('disk is full')
  await services.threads.interrupt({ conversationId: task.id })
  await task.idle()

  // The daemon's log still takes it, so the page has to hear of it.
  await task.send('y'.repeat(200_000))
  await task.idle()
  // The two are 'Work.' and the message of y's. The refused one must not have been announced.
  expect(
    task.heard.filter(event => event.kind === 'itemStarted' && event.item.type === 'userMessage'),
  ).toHaveLength(2)
})

test('a failed task stays failed when its next message cannot be written down', async () => {
  const { createTask, service, paths } = await startRuntime()
  const task = await createTask()
  service.model(fails(500, 'No.'))
  await task.send('Work.')
  await expect.poll(task.summary).toMatchObject({ status: 'error' })
  const log = join(paths.rollouts, `${task.threadId}.jsonl`)
  // A directory in place of the log makes writing fail whatever rights the user has.
  rmSync(log)
  mkdirSync(log)
  await expect(task.send('Go on.')).rejects.toThrow()
  // The refused message must not have cleared the earlier error, since no new turn came of it.
  expect(await task.summary()).toMatchObject({ status: 'error' })
})

test('a file that has gone from the store fails the turn that brings it, by name, and no later one', async () => {
  const { createTask, service, services, workspace, paths } = await startRuntime()
  const task = await createTask()
  const file = join(workspace, 'notes.txt')
  writeFileSync(file, 'Tea.')
  const files = await services.artifacts.importDroppedFiles({ conversationId: task.id, paths: [file] })
  const parts = files.map(artifact => ({ v: 1, type: 'artifact', artifact }) as const)
  const held = pause()
  // The turn that brings the file fails without using a reply, which leaves the second one for 'Go
  // on without it.'.
  service.model([held.here, say('Ready.')], [say('It is gone.')])
  await task.send('Get ready.')
  await held.reached
  await task.send('', { parts, source: 'manager' })
  // Removed while the message waits in the queue: the import has succeeded, and the loss shows
  // when its turn begins.
  rmSync(paths.artifacts, { recursive: true })
  held.release()
  await expect
    .poll(task.summary)
    .toMatchObject({ lastError: 'Attachment notes.txt is unavailable in this task.' })

  await task.send('Go on without it.')
  await task.idle()
  // The file is still part of the history, so later requests name it as unavailable instead of
  // failing over it again.
  expect(JSON.stringify(service.asked.at(-1)?.messages)).toMatch(/notes\.txt.*no longer available/)
})
