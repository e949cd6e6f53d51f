/*
 * Defines the events that the stream store understands and translates those of the main process
 * into them. Each translated event goes from the conversation source to its subscriber, which
 * applies it to the store. Most kinds keep their name and differ only in carrying it as the type.
 */
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { DisplayTurn, ThreadStatus, TurnEndCause } from '../../../shared/daemon/threads.ts'
import type { ErrorAction } from '../../../shared/daemon/turn-failure.ts'
import type { ExecutionEvent } from '../../../shared/ipc/execution-events.ts'
import type { MissionSnapshot } from '../../../shared/tasks/missions.ts'
import type { TokenUsage } from '../../../shared/usage.ts'

/** What the stream store folds. */
export type StreamEvent =
  | {
      type: 'snapshot'
      items: ThreadItem[]
      turns: DisplayTurn[]
      /**
       * Where status, usage or cost is absent, the store keeps the value it had, so a snapshot
       * after a reconnect does not reset them.
       */
      status?: ThreadStatus
      usage?: TokenUsage
      costMicroUsd?: number
    }
  | { type: 'itemStarted' | 'itemCompleted'; item: ThreadItem }
  | { type: 'agentMessageDelta' | 'reasoningDelta'; itemId: string; text: string }
  | { type: 'commandOutputDelta'; itemId: string; stream: 'stdout' | 'stderr'; chunk: string }
  | { type: 'patchUpdated'; itemId: string; patchPreview: string }
  | { type: 'turnStarted' | 'turnCompleted'; turn: DisplayTurn }
  | {
      type: 'turnError'
      turnId: string
      message: string
      errorAction?: ErrorAction
      /**
       * Once no retry follows, a cause makes the turn interrupted instead of failed. While a retry
       * is due, the turn stays running either way.
       */
      cause?: TurnEndCause
      willRetry: boolean
    }
  | { type: 'threadStatus'; status: ThreadStatus }
  | { type: 'usage'; usage: TokenUsage; costMicroUsd?: number }
  | { type: 'mission'; mission: MissionSnapshot }
  | { type: 'rewound'; removedTurnIds: string[] }

/** Nothing for a kind that this page does not know. */
export function mapWireEvent(event: ExecutionEvent): StreamEvent | undefined {
  // Fields are picked by name, so a new wire field reaches the store only when it is added here
  // too.
  switch (event.kind) {
    case 'snapshot':
      return {
        type: event.kind,
        items: event.items,
        turns: event.turns,
        status: event.status,
        usage: event.usage,
        costMicroUsd: event.costMicroUsd,
      }
    case 'itemStarted':
    case 'itemCompleted':
      return { type: event.kind, item: event.item }
    case 'agentMessageDelta':
    case 'reasoningDelta':
      return { type: event.kind, itemId: event.itemId, text: event.text }
    case 'commandOutputDelta':
      return { type: event.kind, itemId: event.itemId, stream: event.stream, chunk: event.chunk }
    // The one kind that is renamed on the way.
    case 'fileChangePatchUpdated':
      return { type: 'patchUpdated', itemId: event.itemId, patchPreview: event.patchPreview }
    case 'turnStarted':
    case 'turnCompleted':
      return { type: event.kind, turn: event.turn }
    case 'turnError': {
      // Here the fields are not picked: all but the kind are passed on as they came.
      const { kind, ...error } = event
      return { type: kind, ...error }
    }
    case 'threadStatus':
      return { type: event.kind, status: event.status }
    case 'usage':
      return { type: event.kind, usage: event.usage, costMicroUsd: event.costMicroUsd }
    case 'mission':
      return { type: event.kind, mission: event.mission }
    case 'rewound':
      return { type: event.kind, removedTurnIds: event.removedTurnIds }
    // The conversation source skips an undefined result, so an unknown kind changes nothing in the
    // store.
    default:
      return undefined
  }
}
