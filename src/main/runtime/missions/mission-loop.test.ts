/*
 * Drives a real `MissionLoop` and a real `ApprovalBridge` over test databases and checks what
 * becomes of a Mission. `setUp` builds one Mission with a child task, and a clock and thread
 * states that the tests set by hand. A test plays turns through `segment`, with side events in
 * between, and then reads the stored run, the queued messages and the published events. Since
 * nothing runs by itself, the order in which a test closes a card, frees a thread and reports it
 * idle is what it examines.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import type { ExecutionEvent } from '../../../shared/ipc/execution-events.ts'
import { messageText } from '../../../shared/tasks/message-parts.ts'
import type { MissionCheckpoint } from '../../../shared/tasks/missions.ts'
import { ApprovalBridge } from '../../agent/approvals/approval-bridge.ts'
import { commandRequest } from '../../agent/approvals/command-request.fixture.ts'
import { startTestTask, testDatabases } from '../../db/databases.fixture.ts'
import {
  appendMessage,
  createMissionRun,
  deleteQueuedTurn,
  enqueueQueuedTurn,
  getMissionRun,
  listQueuedTurns,
  putToRest,
  tasksOfThreads,
} from '../../db/index.ts'
import { ExecutionStreams } from '../threads/execution-streams.ts'
import { TaskEvents } from '../threads/task-events.ts'
import { MissionLoop } from './mission-loop.ts'
import type { TurnEnding } from './turn-ending.ts'

const THREAD = 'thread of mission'
const CHILD = 'thread of child'
/**
 * Set by hand, because `missionWallDeadlineMs` would allow at least four hours. It lies well
 * beyond the 60,000 ms of work time, so that either limit can be reached without the other.
 */
const DEADLINE = 1_000_000
const COMPLETED: TurnEnding = { outcome: 'completed', error: null }
const FAILED: TurnEnding = { outcome: 'failed', error: 'It broke.' }
/**
 * The same error as `FAILED`: the flag alone decides whether the Mission gets another segment.
 */
const BREAKDOWN: TurnEnding = { ...FAILED, isBreakdown: true }

function setUp() {
  const limits = { spendCapMicroUsd: 50_000, activeTimeLimitMs: 60_000 }
  const stores = testDatabases()
  const db = stores.app
  startTestTask(stores, 'mission')
  startTestTask(stores, 'child', 1, { parentConversationId: 'mission' })
  const { id } = createMissionRun(db, { conversationId: 'mission', limits, wallDeadlineAt: DEADLINE }, 0)
  const tasks = tasksOfThreads(db)
  const events: ExecutionEvent[] = []
  const conversationForThread = (threadId: string) => tasks.get(threadId)
  const streams = new ExecutionStreams(conversationForThread)
  streams.onConversation('mission', event => events.push(event))
  const mayStart = vi.fn()
  const taskEvents = new TaskEvents()
  taskEvents.on('messageQueued', mayStart)
  const cards = new Map<string, string>()
  // The callbacks read `mission`, which is still unassigned when the first loop is built, so the
  // loop may call them only after its construction. They look the fields up at each call, which
  // lets a test replace `busy`, `failed` or `time` at any moment.
  const launch = (): MissionLoop =>
    new MissionLoop({
      db,
      conversationForThread,
      isBusy: (threadId): boolean => mission.busy.includes(threadId),
      hasFailed: (threadId): boolean => mission.failed.includes(threadId),
      awaitsHandBack: () => false,
      hasOpenCards: threadId => [...cards.values()].includes(threadId),
      events: taskEvents,
      streams,
      log: () => {},
      now: (): number => mission.time,
    })
  const nothing = () => {}
  const bridge = new ApprovalBridge({
    db,
    presenter: {
      present: ({ requestId, threadId }) => cards.set(requestId, threadId),
      presentMany: nothing,
      dismiss: requestId => cards.delete(requestId),
    },
    resume: nothing,
    // Goes through `mission.loop` and not a captured loop, so that after a relaunch the new loop
    // hears of it.
    onHeldClosed: ({ threadId }) => mission.loop.noteQuestionClosed(threadId),
    log: nothing,
  })
  const mission = {
    db,
    bridge,
    /** A card for the person, which waits in the store if nobody attends the thread. */
    ask(threadId: string, attended = false) {
      bridge.setThreadContext(threadId, { attended })
      // The request stays open until a test cancels or denies it, hence no await. It is the same
      // command each time, so a second call for a thread asks for the same thing again.
      void bridge.requestCommandApproval(commandRequest('touch a', { threadId }))
    },
    events,
    /** Called when what is queued may start. */
    mayStart,
    busy: [] as string[],
    failed: [] as string[],
    time: 0,
    loop: launch(),
    run: () => getMissionRun(db, id),
    queued: () => listQueuedTurns(db, THREAD).map(({ parts }) => messageText(parts)),
    // Replaces the loop over the same database, so that only what is stored survives.
    // `beforeStart` runs when the new loop already receives events but has not yet taken up its
    // Missions.
    relaunch(beforeStart = () => {}) {
      mission.loop = launch()
      beforeStart()
      mission.loop.takeUp()
    },
    // Plays one whole turn on the Mission's own thread. `meanwhile` comes before the report, so a
    // card that it opens is already there when the model reports. The thread turns idle only after
    // the turn has ended.
    segment(report?: Partial<MissionCheckpoint>, ending = COMPLETED, meanwhile = () => {}) {
      const { loop } = mission
      loop.noteThreadRunning(THREAD, true)
      loop.noteTurnStarted(THREAD, 'turn')
      meanwhile()
      const empty = { accomplished: [], remaining: [], evidence: [], question: null }
      // An empty object is a report that says `continue`; leaving the report out makes the loop
      // synthesize one.
      if (report) loop.noteCheckpoint(THREAD, 'turn', { status: 'continue', ...empty, ...report })
      loop.noteTurnEnded(THREAD, 'turn', ending)
      loop.noteThreadRunning(THREAD, false)
    },
  }
  return mission
}

type Mission = ReturnType<typeof setUp>
/**
 * Looked up by name from the table below, so that the names also read well in the test titles.
 */
const events: Record<string, (mission: Mission) => void> = {
  nothing: () => {},
  hold: ({ ask }) => ask(CHILD),
  refusal: ({ loop }) => loop.noteSpendRefused(CHILD),
  // Exactly the cap: the limit counts as reached at 50,000, not only above it.
  cap: ({ loop }) => loop.noteUsage(CHILD, 50_000),
  stop: ({ loop }) => loop.noteStopped('mission'),
  'stop of a child': ({ loop }) => loop.noteStopped('child'),
  'both limits': mission => {
    mission.time = 60_000
    mission.loop.noteUsage(THREAD, 50_000)
  },
  deadline: mission => {
    // The wait stops the work clock. Otherwise the jump to 1,000,000 would also pass the 60,000 ms
    // of work time, and that limit is checked before the deadline.
    mission.loop.noteApprovalWaiting(THREAD, true)
    mission.time = DEADLINE
  },
}

// The columns are report, ending, side event, state and reason. The rows pin the order of the
// rules in `decide`: an interruption beats a held action, a held action beats a complete report,
// and the limits matter only to a Mission that would go on. A blank remaining entry still makes
// for warnings, since only the continuation text leaves blanks out.
test.each<[Partial<MissionCheckpoint> | undefined, TurnEnding, string, string, string | null]>([
  [{ status: 'complete' }, COMPLETED, 'both limits', 'completed', null],
  [{ status: 'complete', remaining: [' '] }, COMPLETED, 'stop of a child', 'completed_warnings', null],
  [{ status: 'complete' }, COMPLETED, 'hold', 'needs_you', 'waiting on you'],
  [{ status: 'needs_user' }, COMPLETED, 'refusal', 'needs_you', 'waiting on you'],
  [{ status: 'needs_user' }, FAILED, 'nothing', 'needs_you', 'blocked'],
  [undefined, FAILED, 'nothing', 'failed', 'It broke.'],
  [undefined, FAILED, 'refusal', 'partial_spend', 'spend limit'],
  [{}, COMPLETED, 'cap', 'partial_spend', 'spend limit'],
  [{}, COMPLETED, 'both limits', 'partial_time', 'active time limit'],
  [{}, COMPLETED, 'deadline', 'partial_time', 'wall clock'],
  [{}, COMPLETED, 'stop', 'stopped', 'stopped'],
  [{}, { outcome: 'interrupted', error: null }, 'hold', 'stopped', 'stopped'],
])(
  'the report %j of a turn that ended %j, with %s meanwhile, leaves it %s',
  (report, ending, event, ...end) => {
    const mission = setUp()
    mission.segment(report, ending, () => events[event]?.(mission))
    const run = mission.run()
    expect([run?.state, run?.endedReason]).toEqual(end)
    expect(mission.queued()).toEqual([])
    // A Mission that waits for the person has not ended, so it has no audit entry yet; each other
    // outcome has exactly one.
    expect(mission.db.all(`SELECT 1 FROM audit_log WHERE kind = 'mission'`)).toHaveLength(
      run?.endedAt === null ? 0 : 1,
    )
  },
)

test('segments that report nothing carry the remaining work on, until there are sixty', () => {
  const mission = setUp()
  mission.segment({ remaining: ['a', ' ', 'b'] })
  // Starts at 1 because one segment has already run: 59 more make sixty, and the sixtieth meets
  // the limit. The blank entry is dropped from the text, while `a` and `b` are handed on through
  // every synthesized checkpoint.
  for (let count = 1; count < 60; count++) {
    expect(mission.queued()).toEqual(['Continue the Mission. Remaining: a; b'])
    mission.segment()
  }
  expect(mission.run()).toMatchObject({
    segments: 60,
    endedReason: 'the Mission ran 60 segments without finishing',
  })
  expect(mission.events.find(({ kind }) => kind === 'itemCompleted')).toMatchObject({
    item: { type: 'missionCheckpoint', status: 'continue', synthesized: true },
  })
})

test("the person's reply takes a waiting Mission up, and a queued message takes the continuation's place", () => {
  const mission = setUp()
  mission.segment({ status: 'needs_user' })
  const guidance = { conversationId: 'mission', threadId: THREAD, clientMessageId: 'guidance' }
  mission.segment({}, COMPLETED, () => {
    enqueueQueuedTurn(mission.db, { ...guidance, parts: [{ v: 1, type: 'text', text: 'Hurry' }] })
  })
  // The reply starts a turn without any call to resume: the start of that turn alone sets the
  // state back to running and clears the reason.
  expect(mission.run()).toMatchObject({ state: 'running', endedReason: null, segments: 2 })
  expect(mission.queued()).toEqual(['Hurry'])
})

test('a continuation that the daemon refuses fails the Mission', () => {
  const mission = setUp()
  mission.segment({})
  for (const queued of listQueuedTurns(mission.db, THREAD)) mission.loop.noteQueuedTurnRefused(queued, 'No.')
  expect(mission.run()).toMatchObject({ state: 'failed', endedReason: 'No.' })
  expect(mission.queued()).toEqual([])
})

test('work time leaves out approvals and sleep, unless a child works meanwhile', () => {
  const mission = setUp()
  const { loop } = mission
  mission.segment({}, COMPLETED, () => {
    mission.time = 1000
    loop.noteApprovalWaiting(THREAD, true)
    mission.time = 5000
    loop.noteThreadRunning(CHILD, true)
    mission.time = 5200
    loop.noteThreadRunning(CHILD, false)
    mission.time = 9000
    loop.noteApprovalWaiting(THREAD, false)
    mission.time = 500_000
    // The event carries its own time, so a late notice does not count the sleep as work. The sum
    // is 1000 before the approval, 200 of the child, 30 from 9000 to 9030, and 4 after waking:
    // 1234.
    loop.noteSystemSuspended(true, 9030)
    loop.noteSystemSuspended(false, 500_000)
    mission.time = 500_004
  })
  expect(mission.run()).toMatchObject({ state: 'running', activeMs: 1234 })
})

test("a child's spending counts, is published by the cent, and is held to the cap also after the end", () => {
  // These `events` are the ones published for the Mission's conversation, not the table of side
  // events above.
  const { loop, events } = setUp()
  loop.noteThreadRunning(CHILD, true)
  for (let count = 0; count < 12; count++) loop.noteUsage(CHILD, 999)
  // Ten charges make 9,990, just under a cent; the eleventh makes 10,989 and is published. The
  // twelfth adds only 999 to the next cent, so there is a single event.
  expect(events).toMatchObject([{ kind: 'mission', mission: { spendMicroUsd: 10_989 } }])
  loop.noteStopped('mission')
  loop.noteUsage(CHILD, 0.2)
  // 12 × 999 is 11,988, and the further 0.2 is rounded up to a whole unit.
  expect(loop.budgetForThread(CHILD)).toMatchObject({ capMicroUsd: 50_000, spentMicroUsd: 11_989 })
  expect(loop.snapshot('child')).toBeNull()
})

// The held action first makes every row wait; closing it has the report judged again. `needs_user`
// then goes on, because the child's card was open when the model reported and so counts as the
// reason for asking. `blocked` has a cause of its own and stays.
test.each<[Partial<MissionCheckpoint> | undefined, string, number]>([
  [undefined, 'running', 1],
  [{ status: 'complete' }, 'completed', 0],
  [{ status: 'needs_user' }, 'running', 1],
  [{ status: 'blocked' }, 'needs_you', 0],
])(
  'once the last held action of a child is closed, the report %j leaves a Mission %s',
  (report, state, next) => {
    const mission = setUp()
    mission.segment(report, COMPLETED, () => mission.ask(CHILD))
    expect([mission.run()?.state, mission.queued()]).toEqual(['needs_you', []])
    mission.bridge.cancelThreadHolds(CHILD, 'It was deleted.')
    expect([mission.run()?.state, mission.queued().length]).toEqual([state, next])
  },
)

test('a Mission goes on that waits for an action which was answered while its turn was still ending', () => {
  const mission = setUp()
  mission.segment({ status: 'complete' }, COMPLETED, () => mission.ask(CHILD))
  mission.busy = [THREAD]
  mission.bridge.cancelThreadHolds(CHILD, 'It was deleted.')
  expect(mission.run()?.state).toBe('needs_you')
  mission.busy = []
  // The closing came while the thread was busy and changed nothing, so this idle signal has to
  // make up for it.
  mission.loop.noteThreadRunning(THREAD, false)
  expect(mission.run()?.state).toBe('completed')
})

test('a question of its own keeps a Mission waiting, whatever its specialists do', () => {
  // No card of the child is open at the report, so the question counts as the Mission's own, and
  // only the person can settle it.
  const mission = setUp()
  mission.segment({ status: 'needs_user' })
  mission.loop.noteThreadRunning(CHILD, true)
  mission.loop.noteThreadRunning(CHILD, false)
  expect([mission.run()?.state, mission.queued()]).toEqual(['needs_you', []])
})

test('a Mission that waits for a live card of its specialist goes on when that has ended its turn', () => {
  const mission = setUp()
  const { loop, bridge } = mission
  loop.noteThreadRunning(CHILD, true)
  // Attended, so this card is live and not held in the store. The child counts as done only when
  // it turns idle, not as soon as the card is denied.
  mission.segment({ status: 'needs_user' }, COMPLETED, () => mission.ask(CHILD, true))
  expect([mission.run()?.state, mission.queued()]).toEqual(['needs_you', []])
  bridge.denyThreadPending(CHILD, 'No.')
  loop.noteThreadRunning(CHILD, false)
  expect([mission.run()?.state, mission.queued().length]).toEqual(['running', 1])
})

test('a specialist that asks for the same again does not take its Mission up', () => {
  const mission = setUp()
  mission.segment({}, COMPLETED, () => mission.ask(CHILD))
  mission.busy = [CHILD]
  // The question is now open on a live card. The held one giving way to it is not an answer.
  mission.ask(CHILD, true)
  expect([mission.run()?.state, mission.queued()]).toEqual(['needs_you', []])
})

test('an answer takes up a Mission that is past its deadline for one segment, once all of it is done', () => {
  const mission = setUp()
  mission.segment({}, COMPLETED, () => mission.ask(CHILD))
  mission.time = DEADLINE
  const answer = { conversationId: 'child', threadId: CHILD, clientMessageId: 'answer', parts: [] }
  const { item } = enqueueQueuedTurn(mission.db, answer)
  // The answer is queued before the hold closes, which sets this apart from a question that is
  // merely cleared away. The Mission still waits until that message has left the queue and the
  // child is idle.
  mission.bridge.cancelThreadHolds(CHILD, 'It was answered.')
  const state = () => [mission.run()?.state, mission.queued().length]
  expect(state()).toEqual(['needs_you', 0])
  deleteQueuedTurn(mission.db, item.id)
  mission.busy = [CHILD]
  mission.loop.noteThreadRunning('another child', false)
  expect(state()).toEqual(['needs_you', 0])
  mission.busy = []
  mission.loop.noteThreadRunning(CHILD, false)
  expect(state()).toEqual(['running', 1])
  // The answer lifted the deadline for one segment only; at the end of that segment it applies
  // again.
  mission.segment({})
  expect(mission.run()).toMatchObject({ state: 'partial_time', endedReason: 'wall clock' })
})

test.each(['deleted', 'archived'])(
  'a Mission that is past its deadline ends when its asking specialist is %s',
  how => {
    const mission = setUp()
    mission.segment({}, COMPLETED, () => mission.ask(CHILD))
    mission.time = DEADLINE
    if (how === 'archived') putToRest(mission.db, CHILD, 'child')
    // No answer is queued on the child's thread, so the deadline is not lifted as in the test
    // above.
    mission.bridge.cancelThreadHolds(CHILD, 'It was cleared away.')
    mission.loop.noteThreadRunning(CHILD, false)
    expect(mission.run()).toMatchObject({ state: 'partial_time', endedReason: 'wall clock' })
    expect(mission.queued()).toEqual([])
  },
)

test('a Mission goes on whose turn was broken off by sleep, once the network is back', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const mission = setUp()
  // Moves the loop's clock and the fake timers together. `sleep` moves only the clock, as timers
  // stand still while a machine sleeps.
  const pass = (ms: number) => {
    mission.time += ms
    vi.advanceTimersByTime(ms)
  }
  const sleep = () => {
    mission.loop.noteSystemSuspended(true, mission.time)
    mission.time += 100_000
    mission.loop.noteSystemSuspended(false, mission.time)
  }
  mission.segment(undefined, BREAKDOWN, sleep)
  expect([mission.run()?.state, mission.queued().length]).toEqual(['running', 1])
  pass(15_000)
  sleep()
  pass(15_000)
  // Thirty seconds awake have passed, but only fifteen since the second sleep: each waking begins
  // the wait anew.
  expect(mission.mayStart).not.toHaveBeenCalled()
  pass(5000)
  expect(mission.mayStart).toHaveBeenCalled()
  // The network is later than that.
  mission.segment(undefined, BREAKDOWN)
  // A breakdown put down to sleep does not count as one, so this is not the second in a row.
  expect(mission.run()?.state).toBe('running')
  mission.segment(undefined, FAILED)
  expect(mission.run()?.state).toBe('failed')
})

test('a Mission goes on after a breakdown, but not from one to the next', () => {
  const mission = setUp()
  // The completed segment in between clears the first breakdown, so the third ending is again
  // tolerated.
  for (const ending of [BREAKDOWN, COMPLETED, BREAKDOWN]) {
    mission.segment(undefined, ending)
    expect([mission.run()?.state, mission.queued().length]).toEqual(['running', 1])
  }
  mission.segment(undefined, BREAKDOWN)
  expect(mission.run()).toMatchObject({ state: 'failed', endedReason: 'It broke.' })
})

test('the next segment after a breakdown begins however late its thread turns free', () => {
  const { loop, mayStart } = setUp()
  loop.noteTurnStarted(THREAD, 'turn')
  loop.noteTurnEnded(THREAD, 'turn', BREAKDOWN)
  // Forgets any signal given when the turn ended, since the thread was not free yet. The one that
  // counts must come when it turns idle.
  mayStart.mockClear()
  loop.noteThreadRunning(THREAD, false)
  expect(mayStart).toHaveBeenCalled()
})

test('a relaunch continues a Mission that has begun, but not past a held action or its deadline', () => {
  const mission = setUp()
  // Without a message in the conversation the Mission has not begun, and there is nothing to
  // continue.
  mission.relaunch()
  expect(mission.queued()).toEqual([])
  appendMessage(mission.db, { conversationId: 'mission', authorId: LOCAL_USER_ID, parts: [] })
  mission.relaunch()
  expect(mission.queued()).toEqual(['Continue the Mission from where the last segment stopped.'])
  // The action is held before the loop takes up its Missions, so the continuation queued by the
  // earlier launch has to go.
  mission.relaunch(() => mission.ask(CHILD))
  mission.relaunch()
  expect(mission.run()).toMatchObject({ state: 'needs_you', segments: 0 })
  expect(mission.queued()).toEqual([])
  mission.time = DEADLINE
  // The child's action is still held, yet at a launch the deadline goes before it.
  mission.relaunch()
  expect(mission.run()).toMatchObject({ state: 'partial_time', endedReason: 'wall clock' })
  expect(mission.queued()).toEqual([])
})

test('a Mission whose turn failed while its specialist asked goes on with the answer', () => {
  const mission = setUp()
  const { loop, bridge } = mission
  loop.noteThreadRunning(CHILD, true)
  mission.segment({ status: 'needs_user' }, FAILED, () => mission.ask(CHILD, true))
  // The reason is the same as for a `blocked` report, but this one goes on after the answer,
  // because it asked only on behalf of the specialist.
  expect(mission.run()).toMatchObject({ state: 'needs_you', endedReason: 'blocked' })
  bridge.denyThreadPending(CHILD, 'No.')
  loop.noteThreadRunning(CHILD, false)
  expect([mission.run()?.state, mission.queued().length]).toEqual(['running', 1])
})

test('a Mission goes on once its specialist has failed, though another answer is queued there', () => {
  const mission = setUp()
  mission.segment({}, COMPLETED, () => mission.ask(CHILD))
  const answer = { conversationId: 'child', threadId: CHILD, clientMessageId: 'answer', parts: [] }
  enqueueQueuedTurn(mission.db, answer)
  // A message behind a failed turn may never be sent, so it must not hold the Mission back as a
  // queued answer otherwise does.
  mission.failed = [CHILD]
  mission.bridge.cancelThreadHolds(CHILD, 'It was answered.')
  expect([mission.run()?.state, mission.queued().length]).toEqual(['needs_you', 0])
  mission.loop.noteThreadRunning(CHILD, false)
  expect([mission.run()?.state, mission.queued().length]).toEqual(['running', 1])
})
