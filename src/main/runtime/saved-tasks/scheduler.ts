import { randomUUID } from 'node:crypto'
import { steadyNow } from '../../../node/steady-time.ts'
import type { Power } from '../../../platform/contract.ts'
import { BRAND } from '../../../shared/brand.ts'
import { errMessage } from '../../../shared/err-message.ts'
import { now } from '../../../shared/identifiers.ts'
import type { AgentLog } from '../../agent/agent-log.ts'
import {
  claimRun,
  type DbHandle,
  dueSavedTasks,
  earliestNextRun,
  finishRun,
  getConversation,
  listRuns,
  reconcileInterruptedRuns,
  recountNextRuns,
  requireSavedTask,
  type SavedTaskRecord,
  type SavedTaskRun,
  startRun,
} from '../../db/index.ts'
import type { ConversationsService, ThreadsService } from '../../ipc/services.ts'
import { OFFLINE_AFTER_SLEEP_MS } from '../threads/after-sleep.ts'

const MIN_TIMEOUT_MS = 1000
/** Somebody may set the clock in the meantime, so it is looked at again after this long. */
const MAX_TIMEOUT_MS = 60 * 1000
/** An occurrence that was missed by more than this, while nobody could run it, is skipped. */
const GRACE_MS = 5 * 60 * 1000
/** Nobody sets a clock forward by more than this unless it was far off, as after an empty battery. */
const MAX_CLOCK_CHANGE_MS = 24 * 60 * 60 * 1000

export interface SavedTaskSchedulerOptions {
  db: DbHandle
  conversations: Pick<ConversationsService, 'create'>
  threads: Pick<ThreadsService, 'setAttended' | 'send'>
  power: Power
  /** Tells the person of a run that was due: nobody saw it fail to start. */
  onNotStarted: (title: string, reason: string) => void
  log: AgentLog
}

/** Runs saved tasks when they are due or asked for. One timer serves all of them, set for the soonest. */
export class SavedTaskScheduler {
  readonly #db: DbHandle
  readonly #options: SavedTaskSchedulerOptions
  #timer: NodeJS.Timeout | undefined
  #running = false
  #stopped = false
  /** The runs whose first turn is still being asked for. */
  readonly #starting = new Set<string>()
  /** Since when we could have run what is due: whatever became due later is late only because the clock was set. */
  #awakeSince = 0
  /** Until then what is due waits, by `steadyNow`: the machine has only just woken. */
  #offlineUntil = 0
  #unsubscribe = () => {}

  constructor(options: SavedTaskSchedulerOptions) {
    this.#db = options.db
    this.#options = options
  }

  start(): void {
    this.#stopped = false
    this.#awakeSince = now()
    this.#unsubscribe = this.#options.power.on('resume', ({ at }) => {
      this.#awakeSince = now()
      this.#offlineUntil = at + OFFLINE_AFTER_SLEEP_MS
      this.refresh()
    })
    this.refresh()
  }

  stop(): void {
    this.#stopped = true
    this.#unsubscribe()
    clearTimeout(this.#timer)
  }

  /** Sets the timer anew. To be called whenever a saved task has changed. */
  refresh(): void {
    clearTimeout(this.#timer)
    const next = this.#stopped ? null : earliestNextRun(this.#db)
    if (next === null) return
    const offlineMs = this.#offlineUntil - steadyNow()
    const delay = Math.min(Math.max(next - now(), offlineMs, MIN_TIMEOUT_MS), MAX_TIMEOUT_MS)
    this.#timer = setTimeout(() => this.#tick(), delay).unref()
  }

  /** Works whatever the schedule, also while it is paused. */
  async runNow(savedTaskId: string): Promise<{ conversationId: string }> {
    const task = requireSavedTask(this.#db, savedTaskId)
    const at = now()
    const run = claimRun(this.#db, task, at, at)
    if (!run) throw new Error('That run has already started.')
    return this.#execute(task, run)
  }

  /** Closes the runs that ended with the last daemon. One that waits for the new daemon to begin is none of them. */
  closeInterruptedRuns(): void {
    const count = reconcileInterruptedRuns(this.#db, [...this.#starting])
    if (count > 0) this.#options.log({ event: 'saved_task.runs_reconciled', count })
  }

  async #tick(): Promise<void> {
    if (this.#running) return
    this.#running = true
    try {
      const at = now()
      recountNextRuns(this.#db, at)
      // Asked anew for each: while one is being started, the person may pause or delete the next.
      for (let task = this.#nextDue(at); task; task = this.#nextDue(at)) await this.#runDue(task, at)
    } catch (error) {
      this.#options.log({ event: 'saved_task.pass_failed', message: errMessage(error) })
    } finally {
      this.#running = false
      this.refresh()
    }
  }

  #nextDue(at: number): SavedTaskRecord | undefined {
    return this.#stopped ? undefined : dueSavedTasks(this.#db, at)[0]
  }

  async #runDue(task: SavedTaskRecord, at: number): Promise<void> {
    const { log, onNotStarted } = this.#options
    const run = claimRun(this.#db, task, task.nextRunAt ?? at, at)
    if (!run) return
    const lateMs = at - run.scheduledFor
    const missedByMs = Math.min(at, this.#awakeSince) - run.scheduledFor
    if (missedByMs > GRACE_MS || lateMs > MAX_CLOCK_CHANGE_MS) {
      const reason = `Missed while ${BRAND.name} was not running.`
      finishRun(this.#db, run.id, 'skipped', reason, at)
      log({ event: 'saved_task.skipped', savedTaskId: task.id, lateSeconds: Math.round(lateMs / 1000) })
      // An hourly one misses some every night.
      if (task.schedule !== 'hourly') onNotStarted(task.title, reason)
      return
    }
    await this.#execute(task, run).catch(error => {
      log({ event: 'saved_task.failed', savedTaskId: task.id })
      onNotStarted(task.title, errMessage(error))
    })
  }

  /** Resolves once the instruction is sent. The run stays open until the new task's turn ends. */
  async #execute(task: SavedTaskRecord, run: SavedTaskRun): Promise<{ conversationId: string }> {
    const { conversations, threads } = this.#options
    // The task that it was saved from may be deleted by now. Those of its runs had the same starting point.
    const ids = [task.sourceConversationId, ...listRuns(this.#db, task.id).map(run => run.conversationId)]
    const [source] = ids.flatMap(id => getConversation(this.#db, id ?? '') ?? [])
    this.#starting.add(run.id)
    try {
      const { id: conversationId, threadId } = await conversations.create({
        id: randomUUID(),
        projectId: null,
        title: task.title,
        cwd: task.workspacePath,
        tier: task.modelAlias ?? undefined,
        webEnabled: task.webEnabled,
        assistantProfile: source?.assistantProfile,
        profile: 'standard',
        parentConversationId: null,
      })
      startRun(this.#db, run.id, conversationId)
      if (threadId) await threads.setAttended({ threadId, attended: false })
      await threads.send({
        conversationId,
        clientMessageId: randomUUID(),
        parts: [{ v: 1, type: 'text', text: task.instruction }],
        source: 'manager',
      })
      return { conversationId }
    } catch (error) {
      finishRun(this.#db, run.id, 'failed', errMessage(error) || 'The run could not be started.')
      throw error
    } finally {
      this.#starting.delete(run.id)
    }
  }
}
