import type { DaemonNotifications, HostRequests } from '../shared/daemon/methods.ts'
import type {
  ActionKind,
  DiffStat,
  Rung,
  SandboxDecision,
  ThreadItem,
  ToolDecision,
} from '../shared/daemon/thread-items.ts'
import type {
  ExecutionConfig,
  ExecutionThread,
  ThreadStatus,
  TurnEndCause,
  TurnRecord,
} from '../shared/daemon/threads.ts'
import type { ArtifactMarker, MessagePart } from '../shared/tasks/message-parts.ts'

/** One content block in the provider's own shape; it goes back to the provider as it came. */
export type ProviderBlock = { type: string } & Record<string, unknown>

export interface ProviderMessage {
  role: 'user' | 'assistant'
  content: ProviderBlock[]
  /** On assistant messages: why the step ended. */
  stopReason?: string | null
  /** On what the person wrote: the turn that it began or steered. */
  inputOf?: string
}

/** All the daemon knows of a thread. Thread and turn records are replaced, never changed in place. */
export interface ThreadState {
  thread: ExecutionThread
  config: ExecutionConfig
  /** By id, in the order in which they began. */
  items: Map<string, ThreadItem>
  turns: Map<string, TurnRecord>
  /** The turns that were taken out on purpose, as by a retry. */
  discardedTurnIds: string[]
  /** All that the model was told and has said. */
  providerMessages: ProviderMessage[]
}

/** Records in a thread's log that the main process never sees. */
export type InternalRecord =
  | { recordType: 'thread/config'; threadId: string; config: ExecutionConfig }
  | { recordType: 'provider/message'; threadId: string; message: ProviderMessage }
  | { recordType: 'provider/drop-last'; threadId: string; reason: 'interrupted_pause_turn' }
  | { recordType: 'provider/reset'; threadId: string }

/** One line of a thread's log: a notification as the main process got it, or an internal record. */
export type RolloutRecord = { method: keyof DaemonNotifications; params: object } | InternalRecord

export interface ThreadStore {
  /** Appends the notification to the thread's log, then sends it; what cannot be logged is not sent. */
  publish<M extends keyof DaemonNotifications>(
    threadId: string,
    method: M,
    params: DaemonNotifications[M],
  ): void
  appendInternal(threadId: string, record: InternalRecord): void
  putItem(state: ThreadState, item: ThreadItem): void
  putTurn(state: ThreadState, turn: TurnRecord): void
  setStatus(state: ThreadState, status: ThreadStatus): void
  /** Fails with ThreadNotFound. */
  requireThread(threadId: string): ThreadState
}

/** The daemon's way to ask the main process. */
export interface HostLink {
  request<M extends keyof HostRequests>(
    method: M,
    params: HostRequests[M][0],
    options?: { timeoutMs?: number; signal?: AbortSignal },
  ): Promise<HostRequests[M][1]>
  notify<M extends keyof DaemonNotifications>(method: M, params: DaemonNotifications[M]): void
}

/** The turn a thread is running; an entry exists exactly while it runs. */
export interface RunningTurn {
  turnId: string
  controller: AbortController
  /** Settles once the turn has ended and its entry is gone. */
  done: Promise<void>
  /** Messages that the person has added and the model has not read yet, oldest first. */
  steering: MessagePart[][]
  acceptingSteer: boolean
  /** An approval card of the thread is open. */
  awaitsPerson: boolean
  /** Gives the turn its whole time again. */
  restartDeadline?: () => void
}

/** A tool as the model is offered it. */
export interface ToolDefinition {
  name: string
  description: string
  input_schema: Record<string, unknown>
}

/** One tool call of a model response. */
export interface ToolUse {
  id: string
  name: string
  input: unknown
  /** The answer reached its limit within this call, so a part of the input is missing. */
  isCutOff?: boolean
}

/** What every tool gives back; a failed tool is a result, only a cancellation is thrown. */
export interface ToolResult {
  success: boolean
  /** What the model reads. */
  text: string
  paths?: string[]
  providerContent?: ArtifactMarker[]
  /** Present when the call was refused or put off. */
  decision?: ToolDecision | undefined
  endCause?: Exclude<TurnEndCause, 'safety_limit'>
}

/** Everything a tool needs to know of the call it serves. */
export interface ToolCall<Input> {
  state: ThreadState
  turn: TurnRecord
  callId: string
  input: Input
  signal: AbortSignal
  /** The milliseconds until the turn is ended. */
  timeLeft?: () => number
  /** Whether the person has yet to answer what the call wants to do. */
  awaitsPerson?: () => boolean
}

export interface ActionClassification {
  fingerprint: string
  action: ActionKind
  deferredExecutionPaths: string[]
  outsideRootPaths: string[]
  rung: Rung
  /** True exactly for rung 3. */
  terminal: boolean
  reason: string
}

/** The facts of an action that the person is shown and that the main process checks again. */
export type ApprovalDetail =
  | {
      kind: 'command'
      callId: string
      command: string
      argvTokens: string[]
      cwd: string
      readPaths: string[]
      writePaths: string[]
      wantsNetwork: boolean
      sandbox: SandboxDecision
    }
  | {
      kind: 'file'
      callId: string
      preview: string
      paths: string[]
      diffStat: DiffStat
      deferredExecutionPaths: string[]
      reversible: true
    }

export interface AuthorizationResult {
  allowed: boolean
  decision: ToolDecision
  /** When not allowed, exactly what the model reads. */
  reason: string
  endCause?: ToolResult['endCause']
}

/** Passes a classified action through the approval ladder. Throws only when the request to the person fails. */
export type Authorize = (
  state: ThreadState,
  turn: TurnRecord,
  classification: ActionClassification,
  detail?: ApprovalDetail,
  signal?: AbortSignal,
) => Promise<AuthorizationResult>
