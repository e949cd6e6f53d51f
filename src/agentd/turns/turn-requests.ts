import { isDeepStrictEqual } from 'node:util'
import { within } from '../../node/within.ts'
import { RpcCallError, RpcError } from '../../shared/daemon/rpc.ts'
import type { UserMessageItem } from '../../shared/daemon/thread-items.ts'
import type { TurnRecord } from '../../shared/daemon/threads.ts'
import { now, uuidv7 } from '../../shared/identifiers.ts'
import { isRecord } from '../../shared/is-record.ts'
import type { MessagePart } from '../../shared/tasks/message-parts.ts'
import { EMPTY_USAGE } from '../../shared/usage.ts'
import type { RunningTurn, ThreadState, ThreadStore } from '../contracts.ts'
import { listOf, recordOf, stringOf } from '../lenient-json.ts'
import type { Handlers } from '../threads/thread-requests.ts'
import { removeFrom } from '../threads/thread-state.ts'
import { addFinishedItem, newItem } from '../threads/timeline.ts'
import { isBare, wordsOf } from './continuation.ts'
import { isRefused, isStillRead } from './history-for-model.ts'
import { rewindThread } from './rewind.ts'
import { runTurn, type TurnServices } from './run-turn.ts'

/** How long a stop waits for the turn to end. After that its processes are killed and nobody waits for it. */
const STOP_TIMEOUT_MS = 2000

export interface TurnRequestOptions extends TurnServices {
  store: ThreadStore
  /** Kills what the thread's commands left running, and forgets what was decided about its actions. */
  forget(threadId: string): Promise<void>
}

/** What a turn takes over from those before it. */
type Past = Pick<TurnRecord, 'continues' | 'leftovers'>

interface Beginning {
  /** What the model reads of the message. */
  input: MessagePart[]
  past: Past
  /** Of the request. Here only those count that both kinds have. */
  params: unknown
}

export function turnRequests(
  options: TurnRequestOptions,
): Handlers<'turn/start' | 'turn/continue' | 'turn/steer' | 'turn/interrupt'> {
  const { store, insistentStore, active, forget } = options

  function assertIdle({ thread }: ThreadState): void {
    if (!active.has(thread.id)) return
    throw new RpcCallError(RpcError.TurnAlreadyRunning, 'A turn is already running on this thread.')
  }

  function begin(
    state: ThreadState,
    message: UserMessageItem,
    { input, past, params }: Beginning,
  ): { turn: TurnRecord } {
    const { additionalContext, missionHasEnded } = recordOf(params)
    const turn = recordTurn(options, state, message, past)
    const running: RunningTurn = {
      turnId: turn.id,
      controller: new AbortController(),
      done: Promise.resolve(),
      steering: [],
      acceptingSteer: true,
      awaitsPerson: false,
    }
    active.set(state.thread.id, running)
    running.done = runTurn(options, {
      state,
      turn,
      input,
      context: recordOf(additionalContext),
      running,
      missionHasEnded: missionHasEnded === true,
    })
    return { turn }
  }

  return {
    'turn/start'(params) {
      const { threadId, input, clientMessageId, replaceFromTurnId } = recordOf(params)
      const state = store.requireThread(stringOf(threadId))
      const replaced = stringOf(replaceFromTurnId) ? latestTurn(state, replaceFromTurnId) : undefined
      // The person wrote a request once, however often it was continued.
      const discarded = replaced ? [...(replaced.continues ?? []), replaced.id] : []
      const sent = sentBefore(state, stringOf(clientMessageId))
      const known = sent && !discarded.includes(sent.turnId) && state.turns.get(sent.turnId)
      if (known) return { turn: known }
      assertIdle(state)
      const past = replaced ? { leftovers: rewindThread(store, state, discarded) } : {}
      const message = userMessage(uuidv7(), input, clientMessageId)
      return begin(state, message, { input: message.parts, past, params })
    },

    'turn/continue'(params) {
      const { threadId, turnId, clientMessageId } = recordOf(params)
      const state = store.requireThread(stringOf(threadId))
      assertIdle(state)
      const previous = latestTurn(state, turnId)
      const message = userMessage(uuidv7(), wordsOf(state, previous.id), clientMessageId)
      const { continues = [] } = previous
      // A refused attempt stays, unless the one before it was refused alike: from it the thread knows what to leave out.
      const before = state.turns.get(continues.at(-1) ?? '')
      const isNews = isRefused(previous) && !isDeepStrictEqual(before?.failure, previous.failure)
      const isReplaced = isBare(state, previous.id) && !isNews
      const past: Past = isReplaced
        ? { continues, leftovers: rewindThread(store, state, [previous.id]) }
        : { continues: [...continues, previous.id] }
      const read = past.continues?.filter(id => isStillRead(state, id))
      const inHistory = new Set(read?.flatMap(id => filesIn(wordsOf(state, id))))
      // With its files in the history twice, a request could get too large to be sent.
      const input = message.parts.filter(part => !filesIn([part]).some(id => inHistory.has(id)))
      return begin(state, message, { input, past, params })
    },

    'turn/steer'(params) {
      const { threadId, expectedTurnId, clientMessageId, input } = recordOf(params)
      const running = active.get(stringOf(threadId))
      if (!running?.acceptingSteer || running.turnId !== expectedTurnId || !stringOf(clientMessageId)) {
        return { accepted: false }
      }
      const state = store.requireThread(stringOf(threadId))
      const sent = sentBefore(state, stringOf(clientMessageId))
      if (sent) return { accepted: sent.turnId === running.turnId }
      const message = userMessage(running.turnId, input, clientMessageId)
      running.steering.push(message.parts)
      addFinishedItem(store, state, message)
      return { accepted: true }
    },

    async 'turn/interrupt'(params) {
      const threadId = stringOf(recordOf(params).threadId)
      const running = active.get(threadId)
      if (!running) return { quiescedInMs: 0 }
      const startedAt = now()
      insistentStore.setStatus(store.requireThread(threadId), 'interrupting')
      await stopTurn(running)
      await forget(threadId)
      return { quiescedInMs: now() - startedAt }
    },
  }
}

/** Cancels a turn and waits for its end, but not for long. */
export async function stopTurn(running: RunningTurn | undefined): Promise<void> {
  if (!running) return
  running.controller.abort()
  await within(STOP_TIMEOUT_MS, running.done)
}

const filesIn = (parts: readonly MessagePart[]): string[] =>
  parts.flatMap(part => (part.type === 'artifact' ? part.artifact.id : []))

/** Only the latest turn can be replaced or continued. */
function latestTurn({ turns }: ThreadState, turnId: unknown): TurnRecord {
  const latest = [...turns.values()].at(-1)
  if (latest && latest.id === turnId) return latest
  throw new RpcCallError(
    RpcError.InvalidParams,
    'That retry target is no longer the latest turn. Review the current task before retrying.',
  )
}

/** The host sends a message again when it does not know whether it arrived. */
const sentBefore = ({ items }: ThreadState, clientMessageId: string): UserMessageItem | undefined =>
  clientMessageId
    ? [...items.values()].find(
        (item): item is UserMessageItem =>
          item.type === 'userMessage' && item.clientMessageId === clientMessageId,
      )
    : undefined

const userMessage = (turnId: string, input: unknown, clientMessageId: unknown): UserMessageItem => ({
  ...newItem(turnId),
  type: 'userMessage',
  // A part that is not an object would fail this turn, and every later one that reads it.
  parts: listOf(input).filter(isRecord) as unknown as MessagePart[],
  clientMessageId: stringOf(clientMessageId),
})

/** Stores and announces a turn that begins with a message; one that cannot be logged leaves nothing behind. */
function recordTurn(
  { store, insistentStore }: TurnRequestOptions,
  state: ThreadState,
  message: UserMessageItem,
  past: Past,
): TurnRecord {
  const threadId = state.thread.id
  const { turnId: id, createdAt: startedAt } = message
  const turn: TurnRecord = { id, threadId, status: 'running', startedAt, usage: EMPTY_USAGE, ...past }
  // What it replaces is gone by now, and the person's words must not go with it.
  const recorder = past.leftovers ? insistentStore : store
  const { status } = state.thread
  try {
    recorder.putTurn(state, turn)
    recorder.setStatus(state, 'running')
    recorder.publish(threadId, 'turn/started', { threadId, turn })
    addFinishedItem(recorder, state, message)
    return turn
  } catch (error) {
    removeFrom(state, [turn.id], [message.id])
    insistentStore.setStatus(state, status)
    throw error
  }
}
