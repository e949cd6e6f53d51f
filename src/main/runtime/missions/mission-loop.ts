import { steadyNow } from '../../../node/steady-time.ts'
import { errMessage } from '../../../shared/err-message.ts'
import { now, uuidv7 } from '../../../shared/identifiers.ts'
import {
  isMissionTerminal,
  type MissionCheckpoint,
  type MissionSnapshot,
} from '../../../shared/tasks/missions.ts'
import type { AgentLog } from '../../agent/agent-log.ts'
import type { MissionBudget } from '../../agent/model/mission-budgets.ts'
import {
  addMissionSpend,
  appendAudit,
  countQueuedTurns,
  type DbHandle,
  deleteQueuedTurn,
  enqueueQueuedTurn,
  getMissionRun,
  getThread,
  listLiveMissionRuns,
  listMessages,
  listQueuedThreadIds,
  listQueuedTurns,
  type MissionRun,
  missionRootRun,
  missionRunForConversation,
  type QueuedTurn,
  recordMissionSegment,
  setMissionActiveMs,
  setMissionState,
  threadForConversation,
  threadIdsOfTree,
} from '../../db/index.ts'
import { OFFLINE_AFTER_SLEEP_MS } from '../threads/after-sleep.ts'
import type { ExecutionStreams } from '../threads/execution-streams.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import { ActiveClock } from './active-clock.ts'
import { continuationParts, isContinuation, synthesizeCheckpoint } from './checkpoints.ts'
import {
  type Decision,
  type DecisionContext,
  decide,
  PAST_DEADLINE,
  STOPPED,
  WAITING,
} from './decision-table.ts'
import { type LiveMission, missionSnapshot } from './live-mission.ts'
import { hasAskingSpecialist, hasHeldEffect, type Questions } from './open-questions.ts'
import type { TurnEnding } from './turn-ending.ts'

/** A live Mission's spending reaches the interface in steps of a cent, not with every answer of the model. */
const SPEND_PUBLISH_MICRO_USD = 10_000

const NO_FAILURE: TurnEnding = { outcome: 'completed', error: null }

export interface MissionLoopOptions extends Questions {
  db: DbHandle
  conversationForThread: (threadId: string) => string | undefined
  /** Whether a turn of the thread is under way, or asked for. */
  isBusy: (threadId: string) => boolean
  /** Whether the thread's latest turn has failed. */
  hasFailed: (threadId: string) => boolean
  events: TaskEvents
  streams: ExecutionStreams
  log: AgentLog
  now?: () => number
}

/**
 * Works a task with limits as a series of segments, one for each turn of its own thread. At the end of each it records
 * what the segment took and decides whether the Mission goes on, waits for the person or ends. Spending, work time and
 * held actions count for the whole tree: the Mission's task and the tasks that it created.
 *
 * No timer ends a Mission. The limits are looked at when a segment ends and when a daemon starts; in between, the model
 * proxy keeps each request within the budget.
 */
export class MissionLoop {
  readonly #db: DbHandle
  readonly #options: MissionLoopOptions
  readonly #now: () => number
  /** By the id of the Mission's task. */
  readonly #live = new Map<string, LiveMission>()
  #asleep = false
  /** The machine has only just woken before this, and mostly has no network. */
  #offlineUntil = 0

  constructor(options: MissionLoopOptions) {
    this.#db = options.db
    this.#options = options
    this.#now = options.now ?? steadyNow
  }

  /** Takes up the Missions that were cut short with the last daemon, by a quit or a crash. */
  takeUp(): void {
    const at = this.#now()
    for (const run of listLiveMissionRuns(this.#db)) {
      this.#dropQueuedContinuation(run)
      if (at >= run.wallDeadlineAt) this.#finish(run, PAST_DEADLINE)
      else if (run.state === 'running') this.#resume(run)
      else this.#reconsider(run, { isAnswered: false })
    }
  }

  /** Of the task's own Mission: a child task has none to show. */
  snapshot(conversationId: string): MissionSnapshot | null {
    const run = missionRunForConversation(this.#db, conversationId)
    return run ? this.#snapshotOf(run) : null
  }

  /** The cap goes on applying after the Mission has ended. */
  budgetForThread(threadId: string): MissionBudget | null {
    const run = this.#runForThread(threadId)
    return run ? { key: run.id, capMicroUsd: run.spendCapMicroUsd, spentMicroUsd: run.spendMicroUsd } : null
  }

  /** Whether the thread works for a Mission that has not ended. */
  isWorkingForMission(threadId: string): boolean {
    return this.#liveForThread(threadId) !== undefined
  }

  noteUsage(threadId: string, microUsd: number): void {
    const run = this.#runForThread(threadId)
    if (!run) return
    addMissionSpend(this.#db, run.id, microUsd)
    const live = this.#live.get(run.conversationId)
    if (live) live.spendSincePublish += microUsd
    if (!live || live.spendSincePublish >= SPEND_PUBLISH_MICRO_USD) this.#publish(run.id)
  }

  noteSpendRefused(threadId: string): void {
    const live = this.#liveForThread(threadId)
    if (live) live.spendRefused = true
  }

  /** All waiting Missions look again: the question's task may have been deleted, and then belongs to none any more. */
  noteQuestionClosed(threadId: string): void {
    // The answer is queued there and begins a turn at once, even after a failed one. The Mission looks again at its end.
    if (listQueuedThreadIds(this.#db).includes(threadId)) return
    for (const run of listLiveMissionRuns(this.#db))
      if (run.state === 'needs_you') this.#reconsider(run, { isAnswered: false })
  }

  noteThreadRunning(threadId: string, running: boolean): void {
    this.#liveForThread(threadId)?.clock.setRunning(threadId, running, this.#now())
    const run = running ? undefined : this.#runForThread(threadId)
    // The next segment was queued while the thread still counted as busy, and after a failure no queue goes on by itself.
    if (run?.state === 'running' && this.#ownLiveRun(threadId))
      this.#startQueued(run.conversationId, threadId)
    if (run?.state !== 'needs_you') return
    // The person may have answered what the Mission waits for: in a specialist, or while its own turn was still ending.
    // Anything else that its own turn has ended in, such as a failure, stands.
    if (run.endedReason === WAITING.reason || !this.#ownLiveRun(threadId))
      this.#reconsider(run, { isAnswered: getThread(this.#db, threadId)?.restsWith === null })
  }

  noteApprovalWaiting(threadId: string, waiting: boolean): void {
    this.#liveForThread(threadId)?.clock.setBlocked(threadId, waiting, this.#now())
  }

  /** Falling asleep is only heard of on waking, so `at` says when it happened. */
  noteSystemSuspended(asleep: boolean, at: number): void {
    this.#asleep = asleep
    if (!asleep) this.#offlineUntil = at + OFFLINE_AFTER_SLEEP_MS
    for (const { clock } of this.#live.values()) clock.setAsleep(asleep, at)
  }

  noteTurnStarted(threadId: string, turnId: string): void {
    const run = this.#ownLiveRun(threadId)
    if (!run) return
    // It is this turn, or the person has begun another in its place: it would then run even after the Mission's end.
    this.#dropQueuedContinuation(run)
    const at = this.#now()
    const live = this.#ensureLive(run)
    live.segment = {
      threadId,
      turnId,
      startedAt: at,
      activeAtStart: live.clock.read(at),
      spendAtStart: run.spendMicroUsd,
    }
    live.spendRefused = false
    if (run.state === 'needs_you')
      setMissionState(this.#db, run.id, 'running', { endedAt: null, endedReason: null })
    this.#publish(run.id)
  }

  noteCheckpoint(threadId: string, turnId: string, checkpoint: MissionCheckpoint): void {
    const run = this.#ownLiveRun(threadId)
    const segment = run && this.#live.get(run.conversationId)?.segment
    if (!run || segment?.turnId !== turnId) return
    const { status, accomplished, remaining, evidence, question } = checkpoint
    segment.checkpoint = { status, accomplished, remaining, evidence, question }
    segment.asksForSpecialist =
      status === 'needs_user' &&
      !this.#options.awaitsHandBack(threadId) &&
      hasAskingSpecialist(this.#db, run.conversationId, this.#options)
  }

  noteTurnEnded(threadId: string, turnId: string, turnEnding: TurnEnding): void {
    const run = this.#ownLiveRun(threadId)
    const live = run && this.#live.get(run.conversationId)
    if (!run || live?.segment?.turnId !== turnId) return
    const { segment, spendRefused } = live
    // Sleep breaks the model's answer off, and so may a short breakdown. The Mission goes on then, as after a crash, but
    // not from one breakdown to the next: answers that break off are paid for, and not counted towards its budget.
    const hasSlept = segment.startedAt < this.#offlineUntil
    const isCutShort =
      turnEnding.outcome === 'failed' && (hasSlept || (turnEnding.isBreakdown && !live.hadBreakdown))
    live.hadBreakdown = turnEnding.isBreakdown && !hasSlept
    const ending = isCutShort ? NO_FAILURE : turnEnding
    const at = this.#now()
    const activeMs = live.clock.read(at)
    const reported = segment.checkpoint !== undefined
    const checkpoint = segment.checkpoint ?? this.#synthesizeCheckpoint(run, ending)
    if (!reported) this.#emitSynthesizedCheckpoint(threadId, turnId, checkpoint)
    live.segment = undefined
    setMissionActiveMs(this.#db, run.id, activeMs)
    recordMissionSegment(this.#db, {
      runId: run.id,
      threadId,
      turnId,
      startedAt: segment.startedAt,
      endedAt: at,
      activeMs: activeMs - segment.activeAtStart,
      spendMicroUsd: run.spendMicroUsd - segment.spendAtStart,
      checkpoint: segment.asksForSpecialist ? { ...checkpoint, status: 'continue' } : checkpoint,
    })
    const isPastDeadline = at >= run.wallDeadlineAt
    this.#decide(run.id, { ...ending, checkpoint, reported, spendRefused, isPastDeadline })
  }

  /** Nothing else would ever start the segment, and the Mission would read as running for good. */
  noteQueuedTurnRefused(queued: QueuedTurn, reason: string): void {
    const run = this.#ownLiveRun(queued.threadId)
    if (!run || !isContinuation(queued.parts)) return
    deleteQueuedTurn(this.#db, queued.id)
    this.#failToContinue(run, reason)
  }

  /** Its next segment begins when the folder is back, at the next launch or once the person writes there. */
  noteFolderRefused(threadId: string, reason: string): void {
    const run = this.#ownLiveRun(threadId)
    if (run?.state === 'running') this.#pause(run, { state: 'needs_you', reason })
  }

  /** The task was stopped or is being deleted. Stopping a child task leaves its parent's Mission alone. */
  noteStopped(conversationId: string): void {
    const run = missionRunForConversation(this.#db, conversationId)
    if (run) this.#finish(run, STOPPED)
  }

  /** It waits for the person, who may go on with it later, within the same limits. */
  noteArchived(conversationId: string): void {
    const run = missionRunForConversation(this.#db, conversationId)
    if (!run || isMissionTerminal(run.state)) return
    this.#dropQueuedContinuation(run)
    this.#pause(run, WAITING)
  }

  /**
   * A continuation that a quit left in the queue would run even past the deadline. And if the daemon had already
   * taken it, sending it again would start no turn, so the Mission would stand still.
   */
  #dropQueuedContinuation({ conversationId }: MissionRun): void {
    const thread = threadForConversation(this.#db, conversationId)
    for (const { id, parts } of thread ? listQueuedTurns(this.#db, thread.id) : [])
      if (isContinuation(parts)) deleteQueuedTurn(this.#db, id)
  }

  /** The daemon has failed the turn that was cut short; it counts as a segment that ended without a report. */
  #resume(run: MissionRun): void {
    const { segment } = this.#ensureLive(run)
    if (segment) {
      // Only the daemon crashed. The segment counts, or work that always crashes it would go on for ever.
      this.noteTurnEnded(segment.threadId, segment.turnId, NO_FAILURE)
      return
    }
    // The person has yet to say what it is to do: the daemon ended between the task's making and its first message.
    if (listMessages(this.#db, run.conversationId, { limit: 1 }).length === 0) return
    const checkpoint = this.#synthesizeCheckpoint(run, NO_FAILURE)
    setMissionState(this.#db, run.id, 'running', { lastCheckpoint: checkpoint })
    this.#decide(run.id, { ...NO_FAILURE, checkpoint, reported: false, spendRefused: false })
  }

  #synthesizeCheckpoint({ conversationId, lastCheckpoint: previous }: MissionRun, ending: TurnEnding) {
    const thread = threadForConversation(this.#db, conversationId)
    const awaitsHandBack = thread !== undefined && this.#options.awaitsHandBack(thread.id)
    return synthesizeCheckpoint(ending, { previous, awaitsHandBack })
  }

  /**
   * Decides anew on a Mission that waits for the person, who may have answered all that it waited for. Like a message, an
   * answer takes up a Mission of any age: its deadline counts again when the segment ends. It counts at once where the
   * question was only cleared away, as with its task.
   */
  #reconsider(run: MissionRun, { isAnswered }: { isAnswered: boolean }): void {
    const { conversationId, lastCheckpoint: checkpoint } = run
    const thread = threadForConversation(this.#db, conversationId)
    if (!checkpoint || !thread || thread.restsWith !== null) return
    // What was answered is done first, by the Mission or its specialists. The end of that turn leads here again.
    if (this.#isTreeAtWork(conversationId)) return
    if (hasAskingSpecialist(this.#db, conversationId, this.#options)) return
    const { spendRefused } = this.#ensureLive(run)
    const isPastDeadline = !isAnswered && this.#now() >= run.wallDeadlineAt
    this.#decide(run.id, { ...NO_FAILURE, checkpoint, reported: true, spendRefused, isPastDeadline })
  }

  /** Whether a turn of the task, or of one below it, is under way or will begin by itself. */
  #isTreeAtWork(conversationId: string): boolean {
    const { isBusy, hasFailed } = this.#options
    // Behind a failed turn a message may wait for good.
    const queued = listQueuedThreadIds(this.#db).filter(threadId => !hasFailed(threadId))
    return threadIdsOfTree(this.#db, conversationId).some(id => isBusy(id) || queued.includes(id))
  }

  #decide(runId: string, context: Omit<DecisionContext, 'isResting' | 'heldPending'>): void {
    const run = getMissionRun(this.#db, runId)
    if (!run) return
    const isResting = threadForConversation(this.#db, run.conversationId)?.restsWith != null
    const heldPending = hasHeldEffect(this.#db, run.conversationId)
    const decision = decide(run, { ...context, isResting, heldPending })
    if (decision.state === 'running') this.#continue(run, context.checkpoint)
    else if (decision.state === 'needs_you') this.#pause(run, decision)
    else this.#finish(run, decision)
  }

  #continue(run: MissionRun, checkpoint: MissionCheckpoint): void {
    const { id, conversationId } = run
    const thread = threadForConversation(this.#db, conversationId)
    if (!thread) {
      this.#finish(run, { state: 'failed', reason: 'the task lost its execution thread' })
      return
    }
    setMissionState(this.#db, id, 'running', { endedReason: null })
    this.#publish(id)
    try {
      // A message that waits in the queue is the next segment's input.
      if (countQueuedTurns(this.#db, thread.id) === 0)
        // Through the queue, which Stop empties: so no segment can begin after a Stop, however close the two come.
        enqueueQueuedTurn(this.#db, {
          conversationId,
          threadId: thread.id,
          clientMessageId: uuidv7(),
          parts: continuationParts(checkpoint),
          source: 'manager',
        })
      this.#startQueued(conversationId, thread.id)
    } catch (error) {
      this.#failToContinue(run, errMessage(error))
    }
  }

  /** Right after waking the next segment would fail for want of a network, so it waits a little. */
  #startQueued(conversationId: string, threadId: string): void {
    const wait = this.#offlineUntil - this.#now()
    if (wait <= 0) this.#options.events.raise('messageQueued', { threadId })
    else
      setTimeout(() => {
        if (this.#live.has(conversationId)) this.#startQueued(conversationId, threadId)
      }, wait).unref()
  }

  #failToContinue(run: MissionRun, message: string): void {
    this.#options.log({ event: 'mission.segment_start_failed', conversationId: run.conversationId, message })
    this.#finish(run, { state: 'failed', reason: message || 'the next segment could not start' })
  }

  /** The Mission stays live, so that its clock goes on for child tasks that still run. */
  #pause(run: MissionRun, { state, reason }: Decision): void {
    setMissionState(this.#db, run.id, state, { endedReason: reason })
    this.#publish(run.id)
  }

  #finish(run: MissionRun, { state, reason }: Decision): void {
    if (isMissionTerminal(run.state)) return
    // By the clock that times the turns, for the interface tells from both what began after the Mission's end.
    const ended = setMissionState(this.#db, run.id, state, { endedAt: now(), endedReason: reason })
    this.#live.delete(run.conversationId)
    if (!ended) return
    const { conversationId, segments, spendMicroUsd, spendCapMicroUsd, activeMs, activeTimeLimitMs } = ended
    const totals = { state, reason, segments, spendMicroUsd, activeMs }
    appendAudit(this.#db, {
      actor: 'system',
      kind: 'mission',
      subject: conversationId,
      payload: { ...totals, spendCapMicroUsd, activeTimeLimitMs },
    })
    this.#publish(run.id)
    this.#options.events.raise('missionEnded', ended)
    this.#options.log({ event: 'mission.ended', conversationId, ...totals })
  }

  #publish(runId: string): void {
    const run = getMissionRun(this.#db, runId)
    if (!run) return
    const { conversationId } = run
    const live = this.#live.get(conversationId)
    if (live) live.spendSincePublish = 0
    const mission = this.#snapshotOf(run)
    this.#options.streams.emitConversation(conversationId, { kind: 'mission', conversationId, mission })
  }

  /** The item exists only as this event; the daemon's thread does not hold it. */
  #emitSynthesizedCheckpoint(threadId: string, turnId: string, checkpoint: MissionCheckpoint): void {
    const createdAt = this.#now()
    this.#options.streams.emit(threadId, {
      kind: 'itemCompleted',
      item: { id: uuidv7(), turnId, type: 'missionCheckpoint', ...checkpoint, synthesized: true, createdAt },
    })
  }

  #snapshotOf(run: MissionRun): MissionSnapshot {
    return missionSnapshot(run, this.#live.get(run.conversationId)?.clock.read(this.#now()))
  }

  /** The Mission whose tree the thread is in. */
  #runForThread(threadId: string): MissionRun | undefined {
    const conversationId = this.#options.conversationForThread(threadId)
    return conversationId === undefined ? undefined : missionRootRun(this.#db, conversationId)
  }

  /** The Mission of the thread's own task, unless it has ended. */
  #ownLiveRun(threadId: string): MissionRun | undefined {
    const conversationId = this.#options.conversationForThread(threadId)
    const run = conversationId === undefined ? undefined : missionRunForConversation(this.#db, conversationId)
    return run && !isMissionTerminal(run.state) ? run : undefined
  }

  #liveForThread(threadId: string): LiveMission | undefined {
    const run = this.#runForThread(threadId)
    return run && !isMissionTerminal(run.state) ? this.#ensureLive(run) : undefined
  }

  #ensureLive(run: MissionRun): LiveMission {
    let live = this.#live.get(run.conversationId)
    if (!live) {
      const at = this.#now()
      const clock = new ActiveClock(run.activeMs, at)
      clock.setAsleep(this.#asleep, at)
      live = { clock, spendRefused: false, spendSincePublish: 0 }
      this.#live.set(run.conversationId, live)
    }
    return live
  }
}
