import { BRAND } from '../../../shared/brand.ts'
import type { DaemonNotifications } from '../../../shared/daemon/methods.ts'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { isWorking, type ThreadStatus, type TurnRecord } from '../../../shared/daemon/threads.ts'
import { providerErrorCopy } from '../../../shared/daemon/turn-failure.ts'
import type { MissionState } from '../../../shared/tasks/missions.ts'
import type { CrashReport } from '../../agent/agentd-supervisor.ts'
import type { DesktopNotifier } from '../../agent/desktop-notifier.ts'
import {
  countQueuedTurns,
  type DbHandle,
  deleteMessagesForTurns,
  getConversation,
  getThread,
  markTurnCompleted,
  missionRunForConversation,
  touchThread,
} from '../../db/index.ts'
import type { Approvals } from '../approvals/approvals.ts'
import type { DaemonLink } from '../daemon/daemon-link.ts'
import { needsPerson } from '../delegation/task-outcome.ts'
import type { ModelAccess } from '../model/model-access.ts'
import { displayTurn } from '../threads/display-turn.ts'
import type { ExecutionStreams } from '../threads/execution-streams.ts'
import { attempt } from '../threads/logging.ts'
import { persistItem } from '../threads/stored-messages.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'

/** How a Mission ends that has not done all its work, unless the person stops it. */
const CUT_OFF: readonly MissionState[] = ['partial_time', 'partial_spend', 'failed']

export interface NotificationOptions {
  db: DbHandle
  link: DaemonLink
  threads: ThreadRegistry
  streams: ExecutionStreams
  events: TaskEvents
  approvals: Approvals
  model: ModelAccess
  notifier: DesktopNotifier
}

/**
 * Turns what the daemon reports, and its death, into our own state, stored messages and events. State comes first
 * and the event last, but a write that fails never holds an event back: a task would look busy for ever.
 */
export function bindNotifications(options: NotificationOptions): void {
  const { db, link, threads, streams, events, approvals, model, notifier } = options
  const { client } = link

  client.on('thread/status/changed', ({ threadId, status }) => setStatus(threadId, status))
  client.on('thread/tokenUsage/updated', ({ threadId, usage }) => {
    const row = getThread(db, threadId)
    streams.emit(threadId, {
      kind: 'usage',
      threadId,
      usage,
      ...(row && { costMicroUsd: row.totalCostMicroUsd }),
    })
  })
  client.on('thread/rewound', ({ threadId, ...removed }) => {
    attempt('message.rewind_failed', () => deleteMessagesForTurns(db, threadId, removed.removedTurnIds))
    for (const turnId of removed.removedTurnIds)
      attempt('approval.rewind_failed', () => approvals.bridge.cancelTurnHolds(turnId), { threadId })
    streams.emit(threadId, { kind: 'rewound', ...removed })
    setStatus(threadId, 'idle')
  })

  client.on('turn/started', ({ threadId, turn }) => {
    threads.setLastError(threadId, null)
    // A turn begins with all that was written before it.
    approvals.bridge.noteRead(threadId)
    events.raise('turnStarted', { threadId, turn })
    streams.emit(threadId, { kind: 'turnStarted', turn })
  })
  client.on('turn/error', onTurnError)
  client.on('turn/completed', onTurnCompleted)

  client.on('item/started', ({ threadId, item }) => {
    if (item.type === 'userMessage') store(threadId, item)
    // Before it thinks, the agent reads what the person has written meanwhile.
    if (item.type === 'reasoning') approvals.bridge.noteRead(threadId)
    streams.emit(threadId, { kind: 'itemStarted', item })
  })
  client.on('item/completed', ({ threadId, item }) => {
    store(threadId, item)
    if (item.type === 'missionCheckpoint') events.raise('checkpointReported', { threadId, item })
    streams.emit(threadId, { kind: 'itemCompleted', item })
  })
  client.on('item/agentMessage/delta', ({ threadId, itemId, text }) =>
    streams.emit(threadId, { kind: 'agentMessageDelta', itemId, text }),
  )
  client.on('item/reasoning/summaryTextDelta', ({ threadId, itemId, text }) =>
    streams.emit(threadId, { kind: 'reasoningDelta', itemId, text }),
  )
  client.on('item/commandExecution/outputDelta', ({ threadId, itemId, stream, chunk }) =>
    streams.emit(threadId, { kind: 'commandOutputDelta', itemId, stream, chunk }),
  )
  client.on('item/fileChange/patchUpdated', ({ threadId, itemId, patchPreview }) =>
    streams.emit(threadId, { kind: 'fileChangePatchUpdated', itemId, patchPreview }),
  )

  link.onCrash(onCrash)

  function setStatus(threadId: string, status: ThreadStatus): void {
    threads.setStatus(threadId, status)
    events.raise('statusChanged', { threadId, status })
    streams.emit(threadId, { kind: 'threadStatus', threadId, status })
  }

  function store(threadId: string, item: ThreadItem): void {
    const conversationId = threads.conversationForThread(threadId)
    if (conversationId) persistItem(db, conversationId, threadId, item)
  }

  function onTurnError(ending: DaemonNotifications['turn/error']): void {
    const { threadId, turnId, cause, willRetry } = ending
    const { message, action: errorAction } = providerErrorCopy(ending.failure, ending.message)
    threads.setLastError(threadId, cause ? null : message)
    const conversationId = threads.conversationForThread(threadId)
    // A turn that a crash cut short is not reported as completed.
    attempt('turn.record_failed', () => conversationId && markTurnCompleted(db, conversationId), { threadId })
    streams.emit(threadId, {
      kind: 'turnError',
      turnId,
      message,
      errorAction,
      willRetry,
      ...(cause && { cause }),
    })
  }

  function onTurnCompleted({ threadId, turn }: DaemonNotifications['turn/completed']): void {
    const conversationId = threads.conversationForThread(threadId)
    model.endTurn(turn.id)
    attempt('approval.end_turn_failed', () => approvals.endTurn(turn), { threadId })
    attempt('turn.record_failed', () => {
      if (conversationId) markTurnCompleted(db, conversationId, turn.completedAt)
      touchThread(db, threadId)
    })
    streams.emit(threadId, { kind: 'turnCompleted', turn: displayTurn(turn) })
    if (!conversationId || link.isStopping) return
    events.raise('turnEnded', { conversationId, threadId, turn })
    // After the event, which may have queued the next turn of a Mission.
    notifyOfEnding(conversationId, turn)
  }

  function notifyOfEnding(conversationId: string, turn: TurnRecord): void {
    const { threadId, status, endCause, startedAt } = turn
    const isStopped = status === 'interrupted' && !endCause
    const mission = missionRunForConversation(db, conversationId)
    // After a failure the queue waits, unless a Mission goes on by itself.
    const goesOn = mission?.state === 'running' || (status !== 'failed' && countQueuedTurns(db, threadId) > 0)
    if (isStopped || goesOn) return
    const title = getConversation(db, conversationId)?.title ?? 'Your task is done.'
    // The turn in which a Mission meets its limit may itself have ended well. What began later is no part of the Mission.
    const isCutOff = mission && CUT_OFF.includes(mission.state) && startedAt <= (mission.endedAt ?? 0)
    const ending = status === 'failed' || isCutOff ? 'failed' : 'finished'
    const isNeeded = needsPerson({ db, threads, approvals }, { conversationId, threadId })
    notifier.turnCompleted(conversationId, title, isNeeded ? 'waiting' : ending)
  }

  function onCrash({ interrupted, willRestart }: CrashReport): void {
    const message = willRestart
      ? 'The execution runtime restarted. This thread is safe to continue.'
      : `The execution runtime stopped. Restart ${BRAND.name} to continue.`
    for (const { threadId, turnId } of interrupted) {
      model.proxy.cancelThread(threadId)
      model.endTurn(turnId)
      approvals.bridge.holdThreadPending(threadId, 'crash')
      threads.setLastError(threadId, message)
      streams.emit(threadId, { kind: 'turnError', turnId, message, willRetry: false })
      setStatus(threadId, 'error')
    }
    // The daemon tells a status and a turn's start or end one after the other, and may have died in between.
    for (const threadId of threads.ids())
      if (isWorking(threads.statusOf(threadId))) setStatus(threadId, 'idle')
  }
}
