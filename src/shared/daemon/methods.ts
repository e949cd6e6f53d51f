import type { EffortLevel, ModelTier } from '../model-routes.ts'
import type {
  ApprovalDecision,
  CommandApprovalRequest,
  FileChangeApprovalRequest,
  NetworkApprovalRequest,
} from '../tasks/approvals.ts'
import type { ArtifactFormat, ArtifactRef, MessagePart, SourceReference } from '../tasks/message-parts.ts'
import type { TokenUsage } from '../usage.ts'
import type { Rung, TakeoverReason, ThreadItem, ToolDecision } from './thread-items.ts'
import type {
  ExecutionConfig,
  ExecutionThread,
  FileEditTrust,
  ThreadStatus,
  TurnEndCause,
  TurnRecord,
  UndoResult,
} from './threads.ts'
import type { TurnFailure } from './turn-failure.ts'

/** What the main process declares of itself; the daemon relies on nothing else. */
export interface ClientCapabilities {
  dynamicTools: boolean
  approvals: 'client' | 'none'
  fileWatch: boolean
  modelProxy: boolean
  guardian: boolean
}
export interface InitializeResult {
  protocolVersion: string
  models: { tier: ModelTier; label: string }[]
  features: { programmaticToolCalling: boolean; subagents: boolean; compaction: boolean }
}

/** The answer to a call of a tool that the main process serves. */
export interface DynamicToolResult {
  success: boolean
  contentItems: ({ type: 'inputText'; text: string } | { type: 'inputArtifact'; artifact: ArtifactRef })[]
  /** Present when the call was refused or put off. */
  decision?: ToolDecision
}

type Thread = { threadId: string }

export interface NewThread {
  conversationId: string
  cwd: string
  attended: boolean
  executionConfig: ExecutionConfig
}

interface NewTurn extends Thread {
  clientMessageId: string
  additionalContext?: Record<string, string>
  /** The thread was a Mission's. Nothing goes on by itself any more when the turn runs out of time. */
  missionHasEnded?: boolean
}

/** Requests from the main process to the daemon: method, parameters, result. */
export interface DaemonRequests {
  initialize: [
    { clientInfo: { name: string; version: string }; capabilities: ClientCapabilities },
    InitializeResult,
  ]
  'thread/start': [NewThread, { thread: ExecutionThread }]
  /** Gives back to a thread what its log has lost, from what the main process still has; that may be all of it. */
  'thread/restore': [
    Thread & NewThread & { turns: TurnRecord[]; items: ThreadItem[] },
    { thread: ExecutionThread },
  ]
  'thread/read': [Thread, { thread: ExecutionThread }]
  'thread/list': [{ limit?: number }, { threads: ExecutionThread[] }]
  'thread/items/list': [Thread & { limit?: number }, { items: ThreadItem[] }]
  'thread/turns/list': [Thread & { limit?: number }, { turns: TurnRecord[] }]
  'thread/snapshot': [
    Thread & { itemLimit?: number; turnLimit?: number },
    {
      thread: ExecutionThread
      items: ThreadItem[]
      turns: TurnRecord[]
      totalItems: number
      totalTurns: number
      discardedTurnIds: string[]
    },
  ]
  /** The threads that an earlier daemon may have left in the middle of a turn; "thread/resume" ends it. */
  'thread/unfinished': [Record<string, never>, { threadIds: string[] }]
  'thread/resume': [Thread, { thread: ExecutionThread }]
  'thread/settings/update': [
    Thread & { tier?: ModelTier; effort?: EffortLevel; developerInstructions?: string; attended?: boolean },
    null,
  ]
  'thread/archive': [Thread, null]
  'thread/delete': [Thread, null]
  'thread/fork': [unknown, never]
  'thread/compact/start': [unknown, never]
  'tool/dynamic/update': [Thread & { dynamicTools: string[] }, null]
  'policy/reload': [unknown, null]
  'fileChange/undo': [Thread & { changeSetId: string }, UndoResult]
  'turn/start': [NewTurn & { input: MessagePart[]; replaceFromTurnId?: string }, { turn: TurnRecord }]
  /** Goes on with the request of the thread's latest turn: its words are sent again, and what was done for it stays. */
  'turn/continue': [NewTurn & { turnId: string }, { turn: TurnRecord }]
  'turn/steer': [
    Thread & { expectedTurnId: string; clientMessageId: string; input: MessagePart[] },
    { accepted: boolean },
  ]
  'turn/interrupt': [Thread, { quiescedInMs: number }]
  shutdown: [unknown, null]
  initialized: [unknown, null]
}

/** Notifications from the main process to the daemon. */
export interface HostNotifications {
  initialized: Record<string, never>
  'model/stream/event': { streamId: string; event: unknown }
  'model/stream/end': { streamId: string }
  'model/stream/error': { streamId: string; message: string; status?: number; failure: TurnFailure }
  /** What the person wants by now, in the threads that exist too. */
  'settings/fileEdits': { fileEdits: FileEditTrust }
  /** The first card that the person can answer has opened in a thread, or the last one has gone. */
  'approval/waiting': Thread & { waiting: boolean }
}

/** Requests from the daemon to the main process: method, parameters, result. */
export interface HostRequests {
  'model/request': [Thread & { turnId: string; stream: true; body: unknown }, { streamId: string }]
  'item/tool/call': [
    Thread & { turnId: string; callId: string; tool: string; arguments: unknown },
    DynamicToolResult,
  ]
  'browser/requestTakeover': [
    Thread & { turnId: string; reason: TakeoverReason; tabId: string },
    { acknowledged: boolean },
  ]
  'artifact/create': [
    Thread & {
      turnId: string
      callId: string
      name: string
      format: ArtifactFormat
      content: string
      sourceReferences: SourceReference[]
    },
    { artifact: ArtifactRef },
  ]
  'item/commandExecution/requestApproval': [CommandApprovalRequest, ApprovalDecision]
  'item/fileChange/requestApproval': [FileChangeApprovalRequest, ApprovalDecision]
  'item/network/requestApproval': [NetworkApprovalRequest, ApprovalDecision]
  'item/tool/requestUserInput': [unknown, never]
  'audit/append': [
    { kind: string; rung: Rung; decision: string; payload: Thread & Record<string, unknown> },
    { seq: number },
  ]
}

/** Notifications from the daemon to the main process. */
export interface DaemonNotifications {
  'thread/started': { thread: ExecutionThread }
  'thread/status/changed': Thread & { status: ThreadStatus }
  'thread/tokenUsage/updated': Thread & { usage: TokenUsage }
  'thread/rewound': Thread & {
    fromTurnId: string
    removedTurnIds: string[]
    removedItemIds: string[]
    /** The model's history ends where the turn began. Without this it is made anew, from what was said. */
    keepsHistory?: boolean
  }
  'thread/archived': Thread
  'turn/started': Thread & { turn: TurnRecord }
  'turn/completed': Thread & { turn: TurnRecord }
  'turn/error': Thread & {
    turnId: string
    message: string
    failure: TurnFailure
    cause?: TurnEndCause
    willRetry: false
  }
  'item/started': Thread & { item: ThreadItem }
  'item/completed': Thread & { item: ThreadItem }
  'item/agentMessage/delta': Thread & { itemId: string; text: string }
  'item/reasoning/summaryTextDelta': Thread & { itemId: string; text: string }
  'item/commandExecution/outputDelta': Thread & {
    itemId: string
    stream: 'stdout' | 'stderr'
    chunk: string
  }
  'item/fileChange/patchUpdated': Thread & { itemId: string; patchPreview: string }
  'policy/classified': { action: string; rung: Rung; reason: string; fingerprint: string }
  'guardian/assessed': {
    action: string
    risk: 'low' | 'medium' | 'high'
    outcome: 'allow' | 'ask' | 'deny'
    rationale: string
    cached: boolean
  }
}
