import { setImmediate } from 'node:timers/promises'
import { awakeTimeout } from '../../node/awake-timeout.ts'
import type { TurnRecord, UndoResult } from '../../shared/daemon/threads.ts'
import { now } from '../../shared/identifiers.ts'
import { isFromTask, type MessagePart } from '../../shared/tasks/message-parts.ts'
import type { TokenUsage } from '../../shared/usage.ts'
import type { RunningTurn, ThreadState, ThreadStore } from '../contracts.ts'
import type { Members } from '../lenient-json.ts'
import { endOpenItems } from '../threads/timeline.ts'
import { MISSION_HAS_ENDED } from '../tools/mission-checkpoint.ts'
import { AGENT_LOOP_LIMITS } from '../turn-limits.ts'
import { continuationNote } from './continuation.ts'
import { appendSteeringInput } from './provider-history.ts'
import { revertDiscardedChanges } from './rewind.ts'
import { ApprovalEndedTurn, badEnding } from './turn-ending.ts'
import { undoneEditsNote } from './undone-edits.ts'

/** A turn as its work sees it. */
export interface TurnRun {
  state: ThreadState
  turn: TurnRecord
  input: MessagePart[]
  /** What holds for this turn only, by name. */
  context: Members
  running: RunningTurn
  /** The thread was a mission's, and no further turn follows by itself. */
  missionHasEnded?: boolean
  /** Fires when the person stops the turn, and at its deadline. */
  signal: AbortSignal
  /** The milliseconds until the turn is ended. */
  timeLeft: () => number
}

/** Does what a turn is there for and returns what it used. Whatever it throws ends the turn badly. */
export type TurnWork = (run: TurnRun) => Promise<TokenUsage>

export interface TurnServices {
  work: TurnWork
  /** Resolves once the edits that an earlier daemon left half-done are taken back, as far as they can be. */
  recoveryReady: Promise<unknown>
  undo(changeSetId: string, workspaceRoot: string): Promise<UndoResult>
  active: Map<string, RunningTurn>
  /** Sends a notification even when it cannot be logged: the main process must always hear of a turn's end. */
  insistentStore: ThreadStore
}

export type RequestedTurn = Omit<TurnRun, 'signal' | 'timeLeft'>

/** Runs a turn to its end. It never fails: what goes wrong is how the turn ends. */
export async function runTurn(services: TurnServices, request: RequestedTurn): Promise<void> {
  const { state, turn, running } = request
  const interrupted = running.controller.signal
  const halted = new AbortController()
  const halt = () => {
    // The model will read nothing more, so steering messages are refused from here on.
    running.acceptingSteer = false
    halted.abort()
  }
  interrupted.addEventListener('abort', halt)
  let timedOut = false
  const deadline = awakeTimeout(AGENT_LOOP_LIMITS.durationMs, () => {
    timedOut = true
    halt()
  })
  running.restartDeadline = deadline.restart

  let ending: Partial<TurnRecord>
  try {
    // The answer to "turn/start" leaves before anything that the turn does.
    await setImmediate()
    await services.recoveryReady
    const { continues = [], leftovers } = turn
    const retry =
      leftovers && (await revertDiscardedChanges(leftovers, state.config.workspaceRoot, services.undo))
    const undone = undoneEditsNote(state)
    const continuation = continuationNote(state, continues)
    const context = {
      ...request.context,
      ...(undone && { undone }),
      ...(retry && { retry }),
      ...(request.missionHasEnded && { mission: MISSION_HAS_ENDED }),
      ...(continuation && { continuation }),
      // Told that these are not the person's words, the agent would decline delegated work that sends data.
      ...(isFromTask(request.input) && { sender: "Another task wrote this message in the person's place." }),
    }
    const usage = await services.work({ ...request, context, signal: halted.signal, timeLeft: deadline.left })
    halted.signal.throwIfAborted()
    ending = { status: 'completed', usage }
  } catch (error) {
    const isMission = state.config.mission !== undefined && !request.missionHasEnded
    // Out of time while a card is open, the turn ends as held: the main process keeps the card, whose answer brings the
    // task back.
    const failure = timedOut && running.awaitsPerson ? new ApprovalEndedTurn('approval_held') : error
    ending = badEnding(failure, { interrupted: interrupted.aborted, timedOut, isMission })
  }
  deadline.cancel()
  endTurn(services, request, { ...turn, ...ending, completedAt: now() })
}

/** Must stay synchronous: the main process sends the next turn as soon as it hears that this one has ended. */
function endTurn(
  { insistentStore: store, active }: TurnServices,
  { state, running }: RequestedTurn,
  turn: TurnRecord,
): void {
  const threadId = state.thread.id
  const hasFailed = turn.status === 'failed'
  running.acceptingSteer = false
  // An empty history is made anew from the timeline, which holds these messages.
  if (state.providerMessages.length > 0) appendSteeringInput(store, state, running)

  const status = hasFailed ? 'failed' : 'interrupted'
  endOpenItems(store, state, { turnId: turn.id }, { status, reason: turn.error ?? '' })
  store.putTurn(state, turn)
  if (turn.error !== undefined && turn.failure) {
    store.publish(threadId, 'turn/error', {
      threadId,
      turnId: turn.id,
      message: turn.error,
      failure: turn.failure,
      cause: turn.endCause,
      willRetry: false,
    })
  }
  store.publish(threadId, 'turn/completed', { threadId, turn })
  store.setStatus(state, hasFailed ? 'error' : 'idle')
  active.delete(threadId)
}
