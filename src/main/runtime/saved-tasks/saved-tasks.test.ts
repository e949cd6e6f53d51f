/*
 * Drives the saved-task facade, the scheduler and the closing of runs together on test databases,
 * with faked time. Only creating a task, setting it attended and sending to it are mocked, and the
 * mocked creation still writes a task to the database. A test saves a task, moves the clock or
 * advances the timers, and then reads the runs and the next due time back through the facade.
 * Setting the clock fires no timer, so it stands for sleep or a changed clock, while advancing
 * lets the scheduler make its passes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { steadyNow } from '../../../node/steady-time.ts'
import type { PowerEvents } from '../../../platform/contract.ts'
import { Emitter } from '../../../platform/emitter.ts'
import type { TurnRecord } from '../../../shared/daemon/threads.ts'
import { LOCAL_AGENT_ID, LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import type { ConversationSummary, SendReceipt, ThreadDetail } from '../../../shared/tasks/tasks.ts'
import { startTestTask, testDatabases } from '../../db/databases.fixture.ts'
import { appendMessage, deleteConversation } from '../../db/index.ts'
import type { NewConversation, OutgoingMessage } from '../../ipc/services.ts'
import { savedTasksFacade } from '../facades/saved-tasks-facade.ts'
import { TaskEvents } from '../threads/task-events.ts'
import { bindSavedRuns } from './bind-saved-runs.ts'
import { SavedTaskScheduler } from './scheduler.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
/**
 * Local time, as the schedules go by the local hour. The date is a Monday.
 */
const NINE = new Date(2026, 0, 5, 9).getTime()
const DAILY = { schedule: 'daily', scheduleHour: 9, scheduleMinute: 0 } as const

// Starts at 08:59, so a daily task that is saved at once falls due after one minute.
beforeEach(() => void vi.useFakeTimers({ now: NINE - MINUTE }))
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

function setUp() {
  const stores = testDatabases()
  const db = stores.app
  startTestTask(stores, 'source', 1, {
    webEnabled: true,
    modelAlias: 'lite',
    assistantProfile: 'research',
  })
  // Writes a real task, because later runs look up the assistant profile of the conversations of
  // earlier ones.
  const create = vi.fn(async ({ id, assistantProfile }: NewConversation) => {
    return {
      id,
      threadId: startTestTask(stores, id, 1, { assistantProfile }).thread.id,
    } as ConversationSummary
  })
  const threads = {
    setAttended: vi.fn(async () => ({}) as ThreadDetail),
    send: vi.fn(async (_: OutgoingMessage) => ({}) as SendReceipt),
  }
  const power = new Emitter<PowerEvents>()
  const told: string[][] = []
  // A second call stands for a restart: the new scheduler shares the database but knows of no run
  // that is still starting.
  const launch = () =>
    new SavedTaskScheduler({
      db,
      conversations: { create },
      threads,
      power,
      onNotStarted: (...failure) => told.push(failure),
      log: () => {},
    })
  // Not started here. Saving still arms its timer, but it does not hear the machine wake, and its
  // awake time stays 0, so only a delay of more than a day would make it skip a run.
  const scheduler = launch()
  const savedTasks = savedTasksFacade({ db, scheduler, defaultWorkspace: '/default' })
  const save = (title = 'Report') =>
    savedTasks.save({ conversationId: 'source', title, instruction: 'Sum up', ...DAILY })
  return { db, create, threads, power, told, launch, scheduler, savedTasks, save }
}

test('a due task starts unattended as it was saved, and its run closes once, with its first turn', async () => {
  const { db, create, threads, savedTasks, save } = setUp()
  const { id } = await save()
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(create.mock.calls).toMatchObject([
    [{ title: 'Report', cwd: '/work', tier: 'lite', webEnabled: true, assistantProfile: 'research' }],
  ])
  const conversationId = create.mock.calls[0]?.[0].id ?? ''
  expect(threads.setAttended).toHaveBeenCalledWith({
    threadId: `thread of ${conversationId}`,
    attended: false,
  })
  expect(threads.send.mock.calls).toMatchObject([[{ parts: [{ text: 'Sum up' }], source: 'manager' }]])
  expect(await savedTasks.list()).toMatchObject([{ lastRunAt: NINE, nextRunAt: NINE + DAY }])

  const events = new TaskEvents()
  bindSavedRuns(db, events, { isBusy: () => false, conversationForThread: () => conversationId })
  const end = (turn: Partial<TurnRecord>) =>
    events.raise('turnEnded', { conversationId, threadId: '', turn: turn as TurnRecord })
  // Nothing in the database waits for the person, so this first turn closes the run, and a
  // completed outcome drops the error text. The failed turn after it finds no open run and changes
  // nothing.
  end({ status: 'interrupted', endCause: 'approval_held', error: 'Waits for an approval.' })
  end({ status: 'failed', error: 'A later turn failed.' })
  expect(await savedTasks.runs(id)).toMatchObject([{ conversationId, outcome: 'completed', error: null }])
})

const MISSED = 'Missed while Orvo was not running.'

// Lateness is measured up to the moment of waking, not to the later pass. Waking at 09:05:00 is
// exactly the five minutes allowed, so the run starts although the wait for the network takes it
// past that. One millisecond more skips it. Two days late still leaves a single run, and a skipped
// hourly one is recorded without a notice.
test.each([
  ['daily', 5 * MINUTE, null, null, []],
  ['daily', 5 * MINUTE + 1, 'skipped', MISSED, [['Report', MISSED]]],
  ['daily', 2 * DAY + MINUTE, 'skipped', MISSED, [['Report', MISSED]]],
  ['hourly', 6 * MINUTE, 'skipped', MISSED, []],
] as const)(
  'a %s task that is %i ms late after sleep gets one run once the network is back, with the outcome %s',
  async (schedule, late, outcome, lastFailure, notices) => {
    const { power, told, scheduler, savedTasks, save } = setUp()
    scheduler.start()
    const { id } = await save()
    await savedTasks.update({ savedTaskId: id, schedule })
    vi.setSystemTime(NINE + late)
    power.raise('resume', { at: steadyNow() })
    await vi.advanceTimersByTimeAsync(19_000)
    // A refresh during the wait must not bring the run forward: the delay is at least what is left
    // of the offline time.
    scheduler.refresh()
    expect(await savedTasks.runs(id)).toEqual([])
    await vi.advanceTimersByTimeAsync(10 * MINUTE)
    expect(await savedTasks.runs(id)).toMatchObject([{ scheduledFor: NINE, outcome }])
    expect(await savedTasks.list()).toMatchObject([{ lastFailure }])
    expect(told).toEqual(notices)
  },
)

test('a task that is late only because the clock was set forward runs, and within a minute', async () => {
  const { scheduler, savedTasks, save } = setUp()
  vi.setSystemTime(NINE - 60 * MINUTE)
  scheduler.start()
  const { id } = await save()
  // Awake since 08:00, the scheduler could not have missed 09:00, so the jump to 10:00 counts as a
  // clock change of one hour late, below the limit of a day. The timer is capped at a minute and
  // so notices soon.
  vi.setSystemTime(NINE + 60 * MINUTE)
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(await savedTasks.runs(id)).toMatchObject([{ scheduledFor: NINE, outcome: null }])
})

test('a clock that was years behind, as after an empty battery, starts nothing when it is set right', async () => {
  const { create, scheduler, savedTasks, save } = setUp()
  await save()
  vi.setSystemTime('2020-01-01T12:00')
  scheduler.start()
  // Lets a pass run under the wrong clock, which moves the next run to 2 January 2020. Once the
  // clock is right, that occurrence is years late and is skipped. Were it still 09:00 in 2026, it
  // would be only 12 hours late and would start.
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  vi.setSystemTime(NINE + DAY / 2)
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(create).not.toHaveBeenCalled()
  expect(await savedTasks.list()).toMatchObject([{ nextRunAt: NINE + DAY }])
})

test('an occurrence does not fire again when the clock is set back, and the schedule goes on', async () => {
  const { create, savedTasks, save } = setUp()
  const { id: savedTaskId } = await save()
  await vi.advanceTimersByTimeAsync(MINUTE)
  vi.setSystemTime(NINE - MINUTE)
  // Saving a change at 08:59 gives the schedule occasion to pick the same 09:00 again.
  await savedTasks.update({ savedTaskId, title: 'Renamed' })
  // Ends exactly at 09:00 the next day, so the second creation belongs to that day.
  await vi.advanceTimersByTimeAsync(MINUTE + DAY)
  expect(create).toHaveBeenCalledTimes(2)
  expect((await savedTasks.runs(savedTaskId)).map(run => run.scheduledFor)).toEqual([NINE + DAY, NINE])
})

test('after a flight, and after a clock that was years ahead is set right, a schedule goes by the new time', async () => {
  // The zone comes first, because the time strings without an offset are read in it.
  vi.stubEnv('TZ', 'America/New_York')
  vi.setSystemTime('2031-01-05T12:00')
  const { scheduler, savedTasks, save } = setUp()
  scheduler.start()
  await save()
  const next = async () => (await savedTasks.list())[0]?.nextRunAt
  for (const [zone, time] of [
    ['Europe/Berlin', '2031-01-05T20:00'],
    ['Europe/Berlin', '2026-01-05T20:00'],
  ] as const) {
    vi.stubEnv('TZ', zone)
    vi.setSystemTime(time)
    await vi.advanceTimersByTimeAsync(MINUTE)
    // Expects 09:00 on the 6th in the new zone. The time first saved, 09:00 in New York, would be
    // 15:00 in Berlin.
    expect(await next()).toBe(new Date(time.replace('05T20', '06T09')).getTime())
  }
})

test('a run that cannot start fails by itself and is told, and a task deleted meanwhile does not run', async () => {
  const { create, told, savedTasks, save } = setUp()
  const [broken, deleted, sound] = [await save('Broken'), await save('Deleted'), await save('Sound')]
  // Removes the second task while the first is being started. The pass asks for the next due task
  // after each start, so it goes straight on to the third.
  create.mockImplementationOnce(async () => {
    await savedTasks.remove(deleted.id)
    throw new Error('The folder is gone.')
  })
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(create.mock.calls.map(([task]) => task.title)).toEqual(['Broken', 'Sound'])
  expect(await savedTasks.runs(broken.id)).toMatchObject([
    { outcome: 'failed', error: 'The folder is gone.' },
  ])
  expect(told).toEqual([['Broken', 'The folder is gone.']])
  expect(await savedTasks.runs(sound.id)).toMatchObject([{ startedAt: NINE, outcome: null }])
})

test('a paused task runs on request only, and a run that a quit cut short reads as interrupted', async () => {
  const { launch, savedTasks, save } = setUp()
  const { id: savedTaskId } = await save()
  expect(await savedTasks.update({ savedTaskId, state: 'paused', scheduleWeekday: null })).toMatchObject({
    ...DAILY,
    nextRunAt: null,
  })
  await savedTasks.runNow(savedTaskId)
  // The faked clock has not moved, so both requests claim the same occurrence and the second is
  // refused.
  await expect(savedTasks.runNow(savedTaskId)).rejects.toThrow('That run has already started.')
  launch().closeInterruptedRuns()
  await vi.advanceTimersByTimeAsync(2 * DAY)
  expect(await savedTasks.runs(savedTaskId)).toMatchObject([{ outcome: 'interrupted', error: null }])
})

test('a run begins like those before it once the task that it was saved from is deleted', async () => {
  const { db, create, savedTasks, save } = setUp()
  const { id } = await save()
  await savedTasks.runNow(id)
  deleteConversation(db, 'source')
  // Gives the second run a moment of its own, as two requests at the same time would clash. Its
  // profile can now come only from the first run's conversation.
  vi.setSystemTime(NINE)
  await savedTasks.runNow(id)
  expect(create.mock.calls.map(([task]) => task.assistantProfile)).toEqual(['research', 'research'])
})

test('what is saved again as it is gives the saved task that is there, unless that is paused', async () => {
  const { savedTasks, save } = setUp()
  const { id: savedTaskId } = await save()
  const { id: onMondays } = await savedTasks.save({
    ...{ conversationId: 'source', title: 'Report', instruction: 'Sum up' },
    ...{ ...DAILY, schedule: 'weekly', scheduleWeekday: 1 },
  })
  expect((await save()).id).toBe(savedTaskId)
  await savedTasks.update({ savedTaskId, state: 'paused' })
  expect([savedTaskId, onMondays]).not.toContain((await save()).id)
})

test('a run that waits for the daemon to begin is not taken for one that ended with the last', async () => {
  const { launch, threads, savedTasks, save } = setUp()
  const { id } = await save()
  await savedTasks.runNow(id)
  vi.setSystemTime(NINE - 1000)
  const scheduler = launch()
  // The promise stays pending, which holds the run in its starting state. Awaiting that run would
  // hang the test.
  threads.send.mockReturnValueOnce(new Promise(() => {}))
  void scheduler.runNow(id)
  // Lets the creation finish without moving the clock, so the run is already recorded as started
  // when the others are closed.
  await vi.advanceTimersByTimeAsync(0)
  scheduler.closeInterruptedRuns()
  expect(await savedTasks.runs(id)).toMatchObject([{ outcome: null }, { outcome: 'interrupted' }])
})

test("without an instruction, the person's first text is saved, however far into the task it comes", async () => {
  const { db, savedTasks } = setUp()
  const write = (authorId: string, part: MessagePart) =>
    appendMessage(db, { conversationId: 'source', authorId, parts: [part] })
  write(LOCAL_USER_ID, { v: 1, type: 'image', path: '/a.png', mime: 'image/png' })
  // Puts 150 replies before the person's first text, so looking only at the beginning of the task
  // would not find it.
  for (let count = 0; count < 150; count++) write(LOCAL_AGENT_ID, { v: 1, type: 'text', text: 'Hello' })
  const save = () => savedTasks.save({ conversationId: 'source' })
  await expect(save()).rejects.toThrow('This task has no instruction to repeat yet.')

  // The first text is trimmed and the second ignored.
  for (const text of [' First ', 'Second']) write(LOCAL_USER_ID, { v: 1, type: 'text', text })
  expect(await save()).toMatchObject({ title: 'source', instruction: 'First', schedule: 'manual' })
})
