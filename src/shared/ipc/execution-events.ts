import type { ThreadItem } from '../daemon/thread-items.ts'
import type { DisplayTurn, ThreadStatus, TurnEndCause, TurnRecord } from '../daemon/threads.ts'
import type { ErrorAction } from '../daemon/turn-failure.ts'
import type { MissionSnapshot } from '../tasks/missions.ts'
import type { TokenUsage } from '../usage.ts'

/** The first value of every conversation subscription. */
export interface ConversationSnapshot {
  kind: 'snapshot'
  conversationId: string
  /** Null for a task without a thread. */
  threadId: string | null
  status: ThreadStatus
  items: ThreadItem[]
  turns: DisplayTurn[]
  usage: TokenUsage
  /** What the thread has cost so far, when that is known. */
  costMicroUsd?: number
}

/** What happens in a task, in order: one snapshot first, then live events. */
export type ExecutionEvent =
  | ConversationSnapshot
  | { kind: 'threadStatus'; threadId: string; status: ThreadStatus }
  | { kind: 'usage'; threadId: string; usage: TokenUsage; costMicroUsd?: number }
  | { kind: 'turnStarted'; turn: TurnRecord }
  | { kind: 'rewound'; fromTurnId: string; removedTurnIds: string[]; removedItemIds: string[] }
  | { kind: 'turnCompleted'; turn: DisplayTurn }
  | {
      kind: 'turnError'
      turnId: string
      message: string
      errorAction?: ErrorAction
      cause?: TurnEndCause
      willRetry: boolean
    }
  | { kind: 'itemStarted'; item: ThreadItem }
  | { kind: 'itemCompleted'; item: ThreadItem }
  | { kind: 'agentMessageDelta'; itemId: string; text: string }
  | { kind: 'reasoningDelta'; itemId: string; text: string }
  | { kind: 'commandOutputDelta'; itemId: string; stream: 'stdout' | 'stderr'; chunk: string }
  | { kind: 'fileChangePatchUpdated'; itemId: string; patchPreview: string }
  | { kind: 'mission'; conversationId: string; mission: MissionSnapshot }
