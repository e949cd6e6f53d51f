/*
 * Drives a runtime from a user's message to the stored result, with a scripted model provider in
 * place of a real one, to check how Missions go from segment to segment, wait, resume and end, and
 * how runs of saved tasks are recorded. A test starts its own runtime, queues model steps, sends a
 * message and polls the summary or the run history until it has the expected shape. Steps are
 * served in the order they were queued, whichever conversation asks, so where two conversations
 * share a script the order of the sends matters. A pause holds a step open: its `reached` settles
 * once the step is under way, which lets a quit, crash or archive hit a turn in its middle.
 */
import { existsSync, mkdirSync, rmdirSync, rmSync, symlinkSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { addMissionSpend, missionRunForConversation } from '../../src/main/db/index.ts'
import { steadyNow } from '../../src/node/steady-time.ts'
import type { MissionCheckpoint } from '../../src/shared/tasks/missions.ts'
import { breaksOff, fails } from '../harness/provider/account-service.ts'
import { call, pause, say } from '../harness/provider/model-script.ts'
import { startRuntime } from '../harness/runtime.ts'

/**
 * The limits are 100 US dollars (100,000,000 millionths) and ten minutes of work, so wide that the
 * short scripts here do not meet them. Tests about a limit override the cap, book spending by hand
 * or move the deadline in the database.
 */
const mission = { spendCapMicroUsd: 100_000_000, activeTimeLimitMs: 600_000 }

/** The two steps of a segment that reports. */
const segment = (status: MissionCheckpoint['status'], remaining: string[] = []) => [
  [call('report_checkpoint', { status, accomplished: [], remaining, evidence: [] })],
  [say('Reported.')],
]

// The first segment reports 'continue', and the quit falls into the second while its step is held
// open. After the relaunch that second segment is asked again instead of counted anew, so the
// total stays at two.
test('a Mission that a quit cut short goes on at the next launch, and is charged for all of it', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission })
  const working = pause()
  orvo.service.model(...segment('continue', ['the rest']), [working.here], ...segment('complete'))
  await task.send('Do it all')
  await working.reached
  await orvo.relaunch()
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'completed', segments: 2 } })
  // The same prompt is stored twice: once for the attempt that the quit cut short and once for its
  // repetition.
  expect(task.stored().filter(text => text === 'Continue the Mission. Remaining: the rest')).toHaveLength(2)
  // The query has no condition, so it relies on this test having created a single task. Comparing
  // the thread's total with the Mission's spending would expose a charge that reached only one of
  // them, such as that of the step cut short.
  const [charged] = orvo.db.all('SELECT total_cost_micro_usd AS cost FROM threads')
  expect((await task.summary()).mission?.spendMicroUsd).toBe(charged?.cost)
})

test('a Mission whose budget is too small for a step ends before the provider is asked', async () => {
  const orvo = await startRuntime()
  // The cap of 1000 is a tenth of a cent. The Mission has to end on the estimate alone, because
  // the provider must not be asked even once.
  const task = await orvo.createTask({ mission: { ...mission, spendCapMicroUsd: 1000 } })
  await task.send('Do it all')
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'partial_spend' } })
  expect(orvo.service.asked).toEqual([])
})

test('a Mission that stops at its spend limit stops its specialists', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission })
  const specialist = await orvo.createTask({ parentConversationId: task.id })
  const [leading, helping] = [pause(), pause()]
  // The pause and the report form one answer, so the Mission's first step reports only after its
  // release. The second entry is meant for the specialist, which is why its message is sent only
  // once the first step has been reached.
  orvo.service.model([leading.here, ...(segment('continue')[0] ?? [])], [helping.here])
  await task.send('Do it all')
  await leading.reached
  await specialist.send('Help')
  await helping.reached
  // Books the whole cap as spent while both steps are still open. This must come before the
  // release, so that the Mission finds its budget used up as soon as its step ends.
  addMissionSpend(orvo.db, missionRunForConversation(orvo.db, task.id)?.id ?? '', mission.spendCapMicroUsd)
  leading.release()
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'partial_spend' } })
  await specialist.idle()
  // One request for the Mission and one for the specialist. The specialist's step is never
  // released by the test, so it can become idle only by being stopped.
  expect(orvo.service.asked).toHaveLength(2)
})

// With a cap of two dollars, the open answer of the Mission leaves too little for the specialist's
// answer, which has to wait. The interrupt frees that money, and this must not let the waiting
// answer start.
test('after a Stop none of the answers begins that waited for the money of others', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission: { ...mission, spendCapMicroUsd: 2_000_000 } })
  const specialist = await orvo.createTask({ parentConversationId: task.id })
  const leading = pause()
  // The second answer is scripted although it should not be used: were the specialist to begin
  // after all, it would be served and the count of requests would be two.
  orvo.service.model([leading.here], [say('Helped.')])
  await task.send('Do it all')
  await leading.reached
  await specialist.send('Help')
  await orvo.services.threads.interrupt({ conversationId: task.id })
  await specialist.idle()
  expect(orvo.service.asked).toHaveLength(1)
})

test('a stop between two segments lets no further one begin', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission })
  const { conversations, threads } = orvo.services
  orvo.service.model(...segment('continue'))
  // The listener is registered before the message is sent, so the end of the first turn cannot be
  // missed. Resolving with the promise of the interrupt makes the test wait for the interrupt as
  // well, not just for the event.
  await new Promise(resolve => {
    conversations.onExecutionEvent(task.id, ({ kind }) => {
      if (kind === 'turnCompleted') resolve(threads.interrupt({ conversationId: task.id }))
    })
    void task.send('Do it all')
  })
  await task.idle()
  expect((await task.summary()).mission).toMatchObject({ state: 'stopped', segments: 1 })
  // A further segment would have left a 'Continue the Mission.' prompt here, so the exact list
  // proves that none was begun.
  expect(task.stored()).toEqual(['Do it all', 'Reported.'])
})

test('a Mission waits for a held action, also across a relaunch, and goes on with the answer', async () => {
  const orvo = await startRuntime()
  // With this policy the shell command needs an answer even in an attended task. The other agent
  // settings are spread in, so that the update changes the policy alone.
  await orvo.runtime.settings.update({
    agent: { ...orvo.runtime.settings.get().agent, approvalPolicy: 'always' },
  })
  const task = await orvo.createTask({ mission })
  orvo.service.model([call('shell_command', { cmd: 'touch made.txt' })], ...segment('complete'))
  await task.send('Do it all')
  await expect.poll(() => orvo.services.approvals.pending()).toHaveLength(1)
  await orvo.relaunch()
  // The relaunch must neither drop the question nor queue a message to get round it: the Mission
  // still waits for the person.
  expect(await task.summary()).toMatchObject({ queuedMessages: 0, mission: { state: 'needs_you' } })
  // A refusal is an answer too. The Mission continues with it and completes without the command
  // having been allowed.
  for (const card of await orvo.services.approvals.pending())
    await orvo.services.approvals.respond({ ...card, decision: 'deny' })
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'completed' } })
})

test('a Mission whose held action has expired goes on from its own report at the next launch', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission })
  await orvo.services.threads.setAttended({ threadId: task.threadId, attended: false })
  // Takes only the reporting step, without the closing words. The command that follows is then
  // held in the same segment, at a time when the checkpoint 'continue' has already been stored.
  const [report = []] = segment('continue', ['the rest'])
  orvo.service.model(report, [call('shell_command', { cmd: 'touch made.txt' })])
  await task.send('Do it all', { source: 'manager' })
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'needs_you' } })
  const checkpoint = (await task.summary()).mission?.lastCheckpoint
  const working = pause()
  // Queued before the relaunch, because the Mission asks the model by itself as soon as the
  // runtime is up again.
  orvo.service.model([working.here])
  // The callback moves the expiry of the held action into the distant past as part of the
  // relaunch, so the new launch finds nothing left to answer.
  await orvo.relaunch(() => orvo.db.exec('UPDATE pending_effects SET expires_at = 1'))
  await working.reached
  // The unchanged checkpoint shows that the Mission resumed from its own report and that the
  // expired action did not overwrite it.
  expect((await task.summary()).mission).toMatchObject({ state: 'running', lastCheckpoint: checkpoint })
})

test.each(['at work', 'waiting for an answer'])(
  'a Mission that is archived while it is %s goes on once the person does, and not before',
  async when => {
    const orvo = await startRuntime()
    const { threads } = orvo.services
    const task = await orvo.createTask({ mission })
    await threads.setAttended({ threadId: task.threadId, attended: false })
    const working = pause()
    orvo.service.model(
      when === 'at work' ? [working.here] : [call('shell_command', { cmd: 'touch made.txt' })],
      ...segment('complete'),
    )
    await task.send('Do it all', { source: 'manager' })
    // One expected shape serves both cases: whether the archiving cut off a working turn or met a
    // Mission that was waiting already, it has to end up idle, with nothing queued and waiting for
    // the person.
    const waiting = { status: 'idle', queuedMessages: 0, mission: { state: 'needs_you' } }
    await (when === 'at work' ? working.reached : expect.poll(task.summary).toMatchObject(waiting))
    // Archives and then takes the task out again. Neither this nor the relaunch below may restart
    // the work; only the person's message does, and it opens the second segment.
    for (const archived of [true, false])
      await orvo.services.conversations.archive({ conversationId: task.id, archived })
    await expect.poll(task.summary).toMatchObject(waiting)
    await orvo.relaunch()
    expect(await task.summary()).toMatchObject(waiting)
    await task.send('Go on')
    await expect.poll(task.summary).toMatchObject({ mission: { state: 'completed', segments: 2 } })
  },
)

test('what the person writes while a Mission is being archived takes it up again', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission })
  const working = pause()
  orvo.service.model([working.here], ...segment('complete'))
  await task.send('Do it all')
  await working.reached
  // Both calls start without waiting for each other, so the message arrives while the archiving is
  // still under way. The message must win: the task ends up unarchived and the Mission goes on
  // with a second segment.
  await Promise.all([
    orvo.services.conversations.archive({ conversationId: task.id, archived: true }),
    task.send('Do go on'),
  ])
  await task.idle()
  expect(await task.summary()).toMatchObject({
    archived: false,
    mission: { state: 'completed', segments: 2 },
  })
})

test('a Mission whose folder was replaced by a link waits, and goes on once it is back', async () => {
  const orvo = await startRuntime()
  const folder = join(orvo.workspace, 'docs')
  mkdirSync(folder)
  const task = await orvo.createTask({ cwd: folder, mission })
  const working = pause()
  const [report = [], end = []] = segment('continue')
  // The pause comes before the report in the same answer, which leaves time to swap the folder
  // while the first segment is running.
  orvo.service.model([working.here, ...report], end, ...segment('complete'))
  await task.send('Do it all')
  await working.reached
  rmdirSync(folder)
  // The path still exists and still leads to a directory, only to a different one. A mere check
  // for existence would let the next segment work in the wrong place.
  symlinkSync(orvo.workspace, folder)
  working.release()
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'needs_you' } })
  expect(missionRunForConversation(orvo.db, task.id)?.endedReason).toContain('was replaced')
  // Removes the link itself, not the workspace it points to. A new, empty directory at the same
  // path is enough for the Mission to go on.
  unlinkSync(folder)
  mkdirSync(folder)
  await task.send('It is back')
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'completed', segments: 2 } })
})

test('a Mission that has handed its browser over waits until it is back, or until it is stopped', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission })
  const { browser, threads } = orvo.services
  const { threadId } = task
  const { activeTabId } = await browser.grant({ threadId })
  // One segment that gives the browser to the person: the request for the takeover, then the
  // closing words. It files no report, so it is the open handover that keeps the Mission waiting.
  const handOver = () => [
    [call('request_browser_takeover', { reason: 'login', tab_id: activeTabId })],
    [say('Please sign in.')],
  ]
  const waiting = (segments: number) => ({ status: 'idle', mission: { state: 'needs_you', segments } })
  orvo.service.model(...handOver(), ...handOver())
  await task.send('Do it all')
  await expect.poll(task.summary).toMatchObject(waiting(1))
  // Granting the browser to the thread again is the handing back, and it starts the second segment
  // without a message. That segment hands the browser over once more, so the count rises to two
  // while the state is the same.
  await browser.grant({ threadId })
  await expect.poll(task.summary).toMatchObject(waiting(2))
  await threads.interrupt({ conversationId: task.id })
  expect(await task.summary()).toMatchObject({ awaitsHandBack: false, mission: { state: 'stopped' } })
  // The stop ends the waiting but does not take the browser away from the person.
  expect(await browser.state({ threadId })).toMatchObject({ control: 'human' })
})

test.each(['before', 'after'])(
  "a specialist's held action, answered %s its Mission's segment ends, does not keep that waiting",
  async when => {
    const orvo = await startRuntime()
    const { approvals } = orvo.services
    const task = await orvo.createTask({ mission })
    const specialist = await orvo.createTask({ parentConversationId: task.id })
    const working = pause()
    const [report = [], ...end] = segment('complete')
    orvo.service.model([working.here, ...report], [call('shell_command', { cmd: 'touch made.txt' })])
    // Both decisions go through the same helper, because a card answered with 'hold' stays
    // pending: the specialist's turn ends, and a later call finds the same card again and can deny
    // it.
    const answer = async (decision: 'hold' | 'deny') => {
      await expect.poll(approvals.pending).toHaveLength(1)
      for (const card of await approvals.pending()) await approvals.respond({ ...card, decision })
      await specialist.idle()
    }
    await task.send('Do it all')
    await working.reached
    await specialist.send('Help')
    await answer('hold')
    orvo.service.model([say('Done without it.')], ...end)
    if (when === 'before') await answer('deny')
    working.release()
    if (when === 'after') {
      // The Mission has reported 'complete' by now, yet it reads as waiting for as long as its
      // specialist's card is open. The refusal is what lets it complete.
      await expect.poll(task.summary).toMatchObject({ mission: { state: 'needs_you' } })
      orvo.service.model([say('Done without it.')])
      await answer('deny')
    }
    await expect.poll(task.summary).toMatchObject({ mission: { state: 'completed' } })
  },
)

test('what the person allows a specialist in the morning is done before its Mission has its last turn', async () => {
  const orvo = await startRuntime()
  const { approvals } = orvo.services
  const task = await orvo.createTask({ mission })
  const specialist = await orvo.createTask({ parentConversationId: task.id })
  const command = () => call('shell_command', { cmd: 'touch made.txt' })
  orvo.service.model([command()])
  await specialist.send('Help')
  await expect.poll(approvals.pending).toHaveLength(1)
  for (const card of await approvals.pending()) await approvals.respond({ ...card, decision: 'hold' })
  await specialist.idle()
  orvo.service.model(...segment('needs_user'))
  await task.send('Do it all')
  await expect.poll(task.summary).toMatchObject({ status: 'idle', mission: { state: 'needs_you' } })

  // Puts the deadline into the past while the Mission waits, so the turn it gets next is its last.
  orvo.db.exec('UPDATE mission_runs SET wall_deadline_at = 1')
  // The order of this script is the order under test. The specialist repeats the command and says
  // 'Made.' first, and only then does the Mission report. If the Mission went first, it would be
  // served the specialist's steps. Its 'continue' has no effect, since the time is up and it ends
  // as 'partial_time'.
  orvo.service.model([command()], [say('Made.')], ...segment('continue'))
  for (const card of await approvals.pending()) await approvals.respond({ ...card, decision: 'allow_once' })
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'partial_time', segments: 2 } })
  expect(specialist.stored().at(-1)).toBe('Made.')
  expect(existsSync(join(orvo.workspace, 'made.txt'))).toBe(true)
})

test('a Mission whose turn was broken off by sleep goes on, and nobody is told that it failed', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission })
  const working = pause()
  orvo.service.model(breaksOff([say('I look around in the folder. '), working.here, say('Then I write.')], 6))
  await task.send('Do it all')
  await working.reached
  // Sleep and waking are both signalled while the answer is still open. Only afterwards is it
  // released to break off, so the failure falls into a turn that was interrupted by sleep.
  for (const event of ['suspend', 'resume'] as const) orvo.platform.power.raise(event, { at: steadyNow() })
  working.release()
  // The two levels differ on purpose: the turn has failed, but the Mission is still running. Hence
  // there is no queued message and no notice of a failure.
  await expect.poll(task.summary).toMatchObject({ status: 'error', mission: { state: 'running' } })
  expect(await orvo.services.threads.queue({ threadId: task.threadId, limit: 5 })).toEqual({ items: [] })
  expect(orvo.platform.calls.map(([name]) => name)).not.toContain('notices.show')
  orvo.service.model(...segment('complete'))
  await task.send('Go on')
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'completed', segments: 2 } })
})

test('a Mission that is retried from its held action goes on with the retry alone', async () => {
  const orvo = await startRuntime()
  const { approvals } = orvo.services
  const task = await orvo.createTask({ mission })
  orvo.service.model([call('shell_command', { cmd: 'touch made.txt' })], ...segment('complete'))
  const receipt = await task.send('Do it all')
  await expect.poll(approvals.pending).toHaveLength(1)
  for (const card of await approvals.pending()) await approvals.respond({ ...card, decision: 'hold' })
  await expect.poll(task.summary).toMatchObject({ status: 'idle', mission: { state: 'needs_you' } })
  // The receipt does not have a turn id in each of its forms, so it is checked before use.
  // Replacing from that turn discards the held action together with the message that led to it.
  await task.send('Do half of it', { replaceFromTurnId: 'turnId' in receipt ? receipt.turnId : '' })
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'completed' } })
  await task.idle()
  // Neither the first message nor a 'Continue' prompt is left, so the Mission did not also resume
  // from the discarded turn.
  expect(task.stored()).toEqual(['Do half of it', 'Reported.'])
})

test('after a crash of the daemon a Mission goes on, and a run that was cut short reads interrupted', async () => {
  const orvo = await startRuntime()
  const { savedTasks } = orvo.services
  const task = await orvo.createTask({ mission })
  const [running, working] = [pause(), pause()]
  // The first pause is for the saved run and the second for the Mission. The run must therefore be
  // reached before the Mission's message is sent.
  orvo.service.model([running.here], [working.here])
  const { id } = await savedTasks.save({ conversationId: task.id, instruction: 'Sum up' })
  await savedTasks.runNow(id)
  await running.reached
  await task.send('Do it all')
  await working.reached
  // Must be queued before the daemon is killed, since the Mission takes these steps by itself
  // after the restart.
  orvo.service.model(...segment('complete'))
  await orvo.killDaemon()
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'completed' } })
  const { turns } = await orvo.services.conversations.snapshot(task.id)
  // The turn that was cut off keeps its error although the Mission completes later. The run has no
  // Mission to take it up again, so it is closed as interrupted.
  expect(turns[0]?.error).toBe('The execution runtime restarted before this turn finished.')
  expect(await savedTasks.runs(id)).toMatchObject([{ outcome: 'interrupted' }])
})

test('the model is told that nothing follows by itself on what is asked after its Mission', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission })
  orvo.service.model(...segment('continue', ['the rest']), ...segment('complete'), [say('Done.')])
  await task.send('Do it all')
  await expect.poll(task.summary).toMatchObject({ status: 'idle', mission: { state: 'completed' } })
  // Searches the whole latest request as text, wherever in it the note may stand. The check before
  // 'And this' shows that the Mission's own last step did not carry the note yet.
  const isTold = () =>
    JSON.stringify(orvo.service.asked.at(-1)).includes('The Mission of this task has ended')
  expect(isTold()).toBe(false)
  await task.send('And this')
  await task.idle()
  expect(isTold()).toBe(true)
})

test('a turn that a crash cut short after its Mission has ended counts as the later of the two', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission })
  orvo.service.model(...segment('complete'))
  await task.send('Do it all')
  await expect.poll(task.summary).toMatchObject({ status: 'idle', mission: { state: 'completed' } })
  const working = pause()
  orvo.service.model([working.here])
  await task.send('Go on')
  await working.reached
  await orvo.killDaemon()
  await expect.poll(task.summary).toMatchObject({ lastError: expect.stringContaining('before this turn') })
  const { lastTurnEndedAt, mission: ended } = await task.summary()
  // With Infinity as the fallback, a missing end time of the Mission makes the comparison fail
  // instead of passing unnoticed.
  expect(lastTurnEndedAt).toBeGreaterThan(ended?.endedAt ?? Infinity)
})

test('a Mission that is stopped while the daemon restarts does not go on with the next one', async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission })
  const working = pause()
  orvo.service.model([working.here], ...segment('complete'))
  await task.send('Do it all')
  await working.reached
  await orvo.killDaemon()
  await orvo.services.threads.interrupt({ conversationId: task.id })
  // Without waiting for the daemon to be healthy, the checks below could pass merely because
  // nothing had had time to restart. The steps for completing are still scripted, so a Mission
  // that went on would show up as a second request.
  await expect.poll(orvo.services.system.runtimeHealth).toMatchObject({ state: 'healthy' })
  expect(await task.summary()).toMatchObject({ queuedMessages: 0, mission: { state: 'stopped' } })
  expect(orvo.service.asked).toHaveLength(1)
})

test('each run of a saved task is a new task, and its history tells how it ended', async () => {
  const orvo = await startRuntime()
  const source = await orvo.createTask({ title: 'Report' })
  const working = pause()
  orvo.service.model([say('First.')], [say('Second.')], [working.here])
  await source.send('Sum up the week')
  await source.idle()
  const { id } = await orvo.services.savedTasks.save({ conversationId: source.id })
  const runNow = () => orvo.services.savedTasks.runNow(id)
  // The history is read newest first and reversed here, so the expected lists follow the order in
  // which the runs were started.
  const outcomes = async () => (await orvo.services.savedTasks.runs(id)).map(run => run.outcome).reverse()

  const run = await orvo.services.conversations.get((await runNow()).conversationId)
  await expect.poll(outcomes).toEqual(['completed'])
  const isToldOfRun = orvo.service.asked.map(asked =>
    JSON.stringify(asked).includes('This is a run of a saved task.'),
  )
  // The first request belongs to the source task and the second to the run, so only the run is
  // told what it is.
  expect(isToldOfRun).toEqual([false, true])
  expect(run).toMatchObject({ title: 'Report', workspacePath: orvo.workspace })
  expect(await orvo.services.threads.get({ threadId: run.threadId ?? '' })).toMatchObject({ attended: false })

  await runNow()
  await working.reached
  // The folder disappears during the relaunch, which also cuts off the second run. The third then
  // cannot start: the caller gets the error, and the history still gains a 'failed' entry.
  await orvo.relaunch(() => rmSync(orvo.workspace, { recursive: true }))
  await expect(runNow()).rejects.toThrow(`The folder ${orvo.workspace} does not exist.`)
  expect(await outcomes()).toEqual(['completed', 'interrupted', 'failed'])
})

test.each(['writes', 'allows', 'declines'])(
  'a run in which the person %s is attended from then on',
  async what => {
    const orvo = await startRuntime()
    const { approvals, conversations, savedTasks, threads } = orvo.services
    const source = await orvo.createTask()
    const { id } = await savedTasks.save({ conversationId: source.id, instruction: 'Sum up' })
    // Two answers, each with a command of its own. The first is held because the run is
    // unattended; the second comes after the person has acted and shows how a question is put from
    // then on.
    orvo.service.model(...['a', 'b'].map(name => [call('shell_command', { cmd: `touch ${name}` })]))
    const { conversationId } = await savedTasks.runNow(id)
    await expect.poll(approvals.pending).toMatchObject([{ held: true, grantOffer: null }])
    await expect.poll(() => conversations.get(conversationId)).toMatchObject({ status: 'idle' })
    expect(await savedTasks.runs(id)).toMatchObject([{ outcome: null, awaitsPerson: true }])
    const parts = [{ v: 1, type: 'text', text: 'Go on' } as const]
    if (what === 'writes') await threads.send({ conversationId, clientMessageId: 'direction', parts })
    else
      for (const card of await approvals.pending())
        await approvals.respond({ ...card, decision: what === 'allows' ? 'allow_once' : 'deny' })
    // Looks for a matching card among those pending instead of comparing the whole list, because a
    // written message does not itself answer the first card.
    await expect
      .poll(approvals.pending)
      .toContainEqual(expect.objectContaining({ held: false, grantOffer: expect.anything() }))
  },
)

test('a run whose browser the person hands back is attended from then on', async () => {
  const orvo = await startRuntime()
  const { approvals, browser, conversations, savedTasks } = orvo.services
  const source = await orvo.createTask()
  const { id } = await savedTasks.save({ conversationId: source.id, instruction: 'Sum up' })
  const working = pause()
  // The tab is known only once the run has started, so this object is filled in later. The
  // scripted call refers to the same object, and the id must be set before the pause is released.
  const takeover = { reason: 'login', tab_id: '' }
  orvo.service.model(
    [working.here, call('request_browser_takeover', takeover)],
    [say('Please sign in.')],
    [call('shell_command', { cmd: 'touch made.txt' })],
  )
  const { conversationId } = await savedTasks.runNow(id)
  await working.reached
  const threadId = (await conversations.get(conversationId)).threadId ?? ''
  takeover.tab_id = (await browser.grant({ threadId })).activeTabId ?? ''
  working.release()
  await expect
    .poll(() => conversations.get(conversationId))
    .toMatchObject({ status: 'idle', awaitsHandBack: true })
  await browser.grant({ threadId })
  // The question is not held and offers a grant, so handing back the browser counts as the person
  // being present, just as writing or answering does.
  await expect.poll(approvals.pending).toMatchObject([{ held: false, grantOffer: expect.anything() }])
})

test.each([
  ['is allowed while the daemon restarts', 'failed'],
  ['has expired', 'interrupted'],
  ['is stopped', 'interrupted'],
])('a run whose question %s ends as %s, and not before', async (answer, outcome) => {
  const orvo = await startRuntime()
  const source = await orvo.createTask()
  const { id } = await orvo.services.savedTasks.save({ conversationId: source.id, instruction: 'Sum up' })
  // The failing second answer tells the cases apart: only an allowed command leads to another
  // request, so 'failed' proves that the run really went on, while the other two end as
  // 'interrupted' without it.
  orvo.service.model([call('shell_command', { cmd: 'touch made.txt' })], fails(529, 'Overloaded.'))
  const run = await orvo.services.savedTasks.runNow(id)
  await expect
    .poll(() => orvo.services.conversations.get(run.conversationId))
    .toMatchObject({ status: 'idle' })
  await orvo.relaunch()
  const runs = () => orvo.services.savedTasks.runs(id)
  // An idle run with an open question has no outcome yet, and a relaunch must not give it one.
  expect(await runs()).toMatchObject([{ outcome: null, awaitsPerson: true }])

  if (answer === 'is stopped') await orvo.services.threads.interrupt(run)
  else if (answer === 'has expired')
    await orvo.relaunch(() => orvo.db.exec('UPDATE pending_effects SET expires_at = 1'))
  else {
    // The permission is given right after the kill, so it has to survive the restart of the daemon
    // and take effect afterwards.
    await orvo.killDaemon()
    for (const card of await orvo.services.approvals.pending())
      await orvo.services.approvals.respond({ ...card, decision: 'allow_once' })
  }
  await expect.poll(runs).toMatchObject([{ outcome, awaitsPerson: false }])
})

test('a run whose task is deleted while it works does not stay open', async () => {
  const orvo = await startRuntime()
  const { savedTasks, conversations } = orvo.services
  const source = await orvo.createTask()
  const working = pause()
  orvo.service.model([working.here])
  const { id } = await savedTasks.save({ conversationId: source.id, instruction: 'Sum up' })
  const run = await savedTasks.runNow(id)
  await working.reached
  await conversations.remove(run)
  // The entry in the history outlives its conversation: the reference becomes null, and the
  // outcome is set so that the run does not look as if it were still working.
  expect(await savedTasks.runs(id)).toMatchObject([{ conversationId: null, outcome: 'interrupted' }])
})

test("a Mission's clock stops when the only child that runs is deleted", async () => {
  const orvo = await startRuntime()
  const task = await orvo.createTask({ mission })
  const child = await orvo.createTask({ parentConversationId: task.id })
  const working = pause()
  orvo.service.model([working.here])
  // Only the child is sent a message. What the Mission's clock counts here is thus the child's
  // work alone, and deleting the child has to stop it.
  await child.send('Help')
  await working.reached
  await orvo.services.conversations.remove({ conversationId: child.id })
  const workTime = async () => (await task.summary()).mission?.activeMs
  const before = await workTime()
  // Moves the time a minute ahead. A clock still running would add those 60,000 milliseconds to
  // the earlier reading, whereas a stopped one returns exactly the same number.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  expect(await workTime()).toBe(before)
})

test('a person who is away is told how the work ended, once, and nothing of what goes on', async () => {
  const orvo = await startRuntime()
  // Collects the titles of the notices shown so far. The lists below are compared in full, so a
  // repeated or superfluous notice from an earlier step also makes a later check fail.
  const told = () =>
    orvo.platform.calls.flatMap(([name, notice]) =>
      name === 'notices.show' ? [(notice as { title: string }).title] : [],
    )
  const task = await orvo.createTask({ mission })
  const cutOff = breaksOff([say('I look around.')], 3)
  orvo.service.model(cutOff, ...segment('continue', ['the rest']), ...segment('complete'))
  await task.send('Do it all')
  // Three segments are the one that broke off, the one that reported 'continue' and the one that
  // completed. Only the last of these ends is worth a notice.
  await expect.poll(task.summary).toMatchObject({ mission: { state: 'completed', segments: 3 } })
  await expect.poll(told).toEqual(['Orvo finished'])

  const failing = await orvo.createTask()
  orvo.service.model(fails(529, 'Overloaded.'))
  await failing.send('Work')
  await expect.poll(told).toEqual(['Orvo finished', 'Orvo could not finish'])

  const limited = await orvo.createTask({ mission })
  // The deadline passes before the first message, so the segment's 'continue' leads to
  // 'partial_time', which is told as not finished. The question asked afterwards is an ordinary
  // turn and gets its own 'Orvo finished'.
  orvo.db.exec('UPDATE mission_runs SET wall_deadline_at = 1')
  orvo.service.model(...segment('continue', ['the rest']), [say('It was long.')])
  await limited.send('Do it all')
  await expect.poll(limited.summary).toMatchObject({ status: 'idle', mission: { state: 'partial_time' } })
  await limited.send('Why did it stop?')
  await limited.idle()
  // Leaves out the two notices already checked, so the lists from here on hold only what came
  // after them.
  const since = () => told().slice(2)
  await expect.poll(since).toEqual(['Orvo could not finish', 'Orvo finished'])

  // The choice "When needed": only what waits for the person is told.
  await orvo.runtime.settings.update({ notifications: { turnCompleted: false } })
  const asking = await orvo.createTask()
  await orvo.services.threads.setAttended({ threadId: asking.threadId, attended: false })
  orvo.service.model([call('shell_command', { cmd: 'touch made' })], [say('It waits.')])
  await asking.send('Work', { source: 'manager' })
  // The turn ends with the words 'It waits.', but it adds only 'Orvo needs you': with notices for
  // completed turns switched off, a held action is still told.
  await expect.poll(since).toEqual(['Orvo could not finish', 'Orvo finished', 'Orvo needs you'])
})
