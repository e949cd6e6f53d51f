/*
 * Declares the contract between the IPC procedures and the code that does the work, as types
 * without any behaviour. The procedures reach a facade through `ctx.services`, so an
 * implementation can be exchanged for a stub of the same shape. Requests return promises, while
 * methods starting with `on` register a listener at once and return the function that removes it.
 * Several results carry a flag such as `exported` or `opened`, so a promise that resolves does not
 * by itself mean that the action took place.
 */
import type { AccountStatus, SecretStatus, SignInHandle, SignInPollResult } from '../../shared/accounts.ts'
import type {
  AppInfo,
  DocumentEngineStatus,
  RuntimeHealth,
  RuntimeName,
  RuntimeStatus,
  StorageNotice,
  UpdateState,
} from '../../shared/application.ts'
import type {
  BrowserActionResult,
  BrowserFindResult,
  BrowserState,
  PersonBrowserAction,
} from '../../shared/browser.ts'
import type { CloudConnections, CloudProviderId, ConnectorStatus } from '../../shared/connections.ts'
import type { ThreadItem } from '../../shared/daemon/thread-items.ts'
import type { UndoResult } from '../../shared/daemon/threads.ts'
import type {
  ArtifactPreview,
  ExportResult,
  GeneratedArtifactEntry,
  PagePreview,
  PendingRemoteDeletion,
  PurgePreview,
} from '../../shared/files.ts'
import type { ConversationSnapshot, ExecutionEvent } from '../../shared/ipc/execution-events.ts'
import type { EffortLevel, ModelTier } from '../../shared/model-routes.ts'
import type { Appearance, IpcSettings } from '../../shared/settings/settings.ts'
import type { ApprovalResponse, PresentedApproval } from '../../shared/tasks/approvals.ts'
import type { ArtifactRef, MessagePart } from '../../shared/tasks/message-parts.ts'
import type { MissionLimits } from '../../shared/tasks/missions.ts'
import type {
  AssistantProfileId,
  ConversationSummary,
  MemoryFact,
  QueuedMessage,
  SavedTaskRunSummary,
  SavedTaskSummary,
  ScheduleShape,
  SendReceipt,
  TaskProfile,
  TaskSearchHit,
  ThreadDetail,
  ThreadKind,
  ThreadSummary,
} from '../../shared/tasks/tasks.ts'
import type { TranscriptionInput, TranscriptionResult } from '../../shared/transcription.ts'
import type { UsageWindow } from '../../shared/usage.ts'
import type { Unsubscribe } from '../listener-map.ts'

/**
 * Returns nothing, so a service has no result to wait for when it reports a value.
 */
type Listener<T> = (value: T) => void

/**
 * One part of a longer list. The caller passes `nextCursor` back as `cursor` for the next part.
 */
export interface Page<T> {
  items: T[]
  /**
   * Null is also the cursor that asks for the first page, so a caller has to stop here instead of
   * passing it back, or it would start over.
   */
  nextCursor: string | null
}

export interface SystemService {
  info(): Promise<AppInfo>
  serviceNotice(): Promise<string | null>
  /**
   * Null when there is no folder to return, so callers must handle a choice that was not made.
   */
  chooseWorkspace(): Promise<{ path: string; name: string } | null>
  /** The real path of a folder that was chosen, or lies in one that was. Fails for any other. */
  chosenWorkspace(path: string): Promise<string>
  /**
   * An unusable runtime can be reported in the resolved status, with a `state` such as `absent`
   * and a message, so callers must look at it and not rely on a rejection.
   */
  ensureRuntime(name: RuntimeName): Promise<RuntimeStatus>
  documentEngine(): Promise<DocumentEngineStatus>
  runtimeStatuses(): Promise<RuntimeStatus[]>
  runtimeHealth(): Promise<RuntimeHealth>
  retryRuntime(): Promise<RuntimeHealth>
  storageNotice(): Promise<StorageNotice | null>
  /**
   * `readOnly` is required, so a caller has to decide on the mode and cannot fall into one by
   * omission.
   */
  restart(options: { readOnly: boolean }): Promise<void>
  /**
   * Keep the returned function: it is the way to end the calls to this listener.
   */
  onRuntimeProgress(listener: Listener<RuntimeStatus>): Unsubscribe
  onRuntimeHealth(listener: Listener<RuntimeHealth>): Unsubscribe
}

/**
 * The key goes in through `setByoKey`; the answers describe its status and do not hand the key
 * back.
 */
export interface SecretsService {
  byoKeyStatus(): Promise<SecretStatus>
  setByoKey(apiKey: string): Promise<SecretStatus>
  clearByoKey(): Promise<void>
  testConnection(): Promise<SecretStatus>
}

/**
 * Signing in takes two steps: `requestSignIn` returns a handle, and `pollSignIn` needs that handle
 * to tell how the attempt stands. `status` and `refresh` answer with the same type, so a caller
 * can treat them alike.
 */
export interface AccountService {
  status(): Promise<AccountStatus>
  requestSignIn(email: string): Promise<SignInHandle>
  pollSignIn(handle: SignInHandle): Promise<SignInPollResult>
  signOut(): Promise<void>
  refresh(): Promise<AccountStatus>
}

/**
 * `save` identifies its source by conversation, and the other changes identify the result by
 * `savedTaskId`, so the two ids must not be mixed up.
 */
export interface SavedTasksService {
  list(): Promise<SavedTaskSummary[]>
  runs(savedTaskId: string): Promise<SavedTaskRunSummary[]>
  /**
   * The schedule is partial and the texts are optional, so an implementation has to cope with an
   * input of only `conversationId`.
   */
  save(
    input: Partial<ScheduleShape> & { conversationId: string; title?: string; instruction?: string },
  ): Promise<SavedTaskSummary>
  update(
    input: Partial<ScheduleShape> & {
      savedTaskId: string
      title?: string
      instruction?: string
      /**
       * Only an update can pause or enable a saved task; `save` has no such field.
       */
      state?: 'enabled' | 'paused'
    },
  ): Promise<SavedTaskSummary>
  remove(savedTaskId: string): Promise<void>
  /**
   * Answers with a conversation id, not with the saved task or its run.
   */
  runNow(savedTaskId: string): Promise<{ conversationId: string }>
}

/**
 * Fields typed with null must be given, and the router's defaults fill them. Optional fields may
 * be missing, which leaves the decision to the implementation.
 */
export interface NewConversation {
  /**
   * Comes from the caller, so an implementation must keep this id and not assign another: the
   * interface may already have opened the task under it.
   */
  id: string
  projectId: string | null
  title: string
  /**
   * The router passes a path through `chosenWorkspace` first, so a path from the interface arrives
   * here resolved.
   */
  cwd: string | null
  tier?: IpcSettings['model']['tier']
  webEnabled?: boolean
  profile?: TaskProfile
  assistantProfile?: AssistantProfileId
  parentConversationId: string | null
  mission?: MissionLimits
}

export interface ConversationsService {
  list(input: {
    projectId: string | null
    includeArchived: boolean
    limit: number
    cursor: string | null
  }): Promise<Page<ConversationSummary>>
  /**
   * Has no cursor, so hits beyond `limit` cannot be fetched by a further call.
   */
  search(input: {
    query: string
    state: 'active' | 'archived' | 'all'
    limit: number
  }): Promise<TaskSearchHit[]>
  /** Fails when the task is not stored. */
  get(conversationId: string): Promise<ConversationSummary>
  create(input: NewConversation): Promise<ConversationSummary>
  rename(input: { conversationId: string; title: string }): Promise<ConversationSummary>
  /** Archiving stops what works in the task or for it, and `stopped` tells whether anything did. */
  archive(input: {
    conversationId: string
    archived: boolean
  }): Promise<ConversationSummary & { stopped: boolean }>
  /**
   * `exported` can be false without an error, so a caller must check it before telling the person
   * that there is a file.
   */
  exportMarkdown(input: { conversationId: string }): Promise<{ exported: boolean }>
  /**
   * The number of files is what the router reports to telemetry after a deletion.
   */
  remove(input: { conversationId: string }): Promise<{ filesRemoved: number }>
  /**
   * The starting value to which the events from `onExecutionEvent` are applied; the router uses
   * the two together for one subscription.
   */
  snapshot(conversationId: string): Promise<ConversationSnapshot>
  onExecutionEvent(conversationId: string, listener: Listener<ExecutionEvent>): Unsubscribe
}

/**
 * What `send` takes for both a new message and a steering one. The optional fields are absent in
 * the second case.
 */
export interface OutgoingMessage {
  conversationId: string
  /**
   * Has to survive into the stored message, because the interface finds its own optimistic copy by
   * it.
   */
  clientMessageId: string
  parts: MessagePart[]
  tier?: IpcSettings['model']['tier']
  effort?: IpcSettings['model']['effort']
  /** An edit of the last message: its turn is discarded first, and its file edits are undone. */
  replaceFromTurnId?: string
  /**
   * The router's schema has no such field and strips it, so a value here comes from a caller
   * inside the main process.
   */
  source?: 'human' | 'manager'
}

/** "Try again", "Continue" and "Hand back": the latest turn's request goes on, and nothing done for it is lost. */
export interface Continuation {
  conversationId: string
  clientMessageId: string
  /**
   * The turn to go on with. There are no `parts`, since the request is the one that turn already
   * had.
   */
  turnId: string
  /** What the model has to know of since the turn ended. */
  news?: string
}

/**
 * Addresses threads by `threadId`, except where a message or an interruption concerns a
 * conversation.
 */
export interface ThreadsService {
  list(input: { kind: ThreadKind | null; cursor: string | null; limit: number }): Promise<Page<ThreadSummary>>
  get(input: { threadId: string }): Promise<ThreadDetail>
  /**
   * The snapshot for `watch` asks for the first page with a null cursor and expects it to include
   * the deltas reported up to then.
   */
  items(input: { threadId: string; cursor: string | null; limit: number }): Promise<Page<ThreadItem>>
  /**
   * Wrapped in an object but not a `Page`: there is no cursor, so `limit` bounds what can be seen.
   */
  queue(input: { threadId: string; limit: number }): Promise<{ items: QueuedMessage[] }>
  /**
   * A setting that was not chosen is absent from the input, so an implementation must tell absent
   * from given and not treat it as a reset.
   */
  updateSettings(input: {
    threadId: string
    tier?: ModelTier
    effort?: EffortLevel
    developerInstructions?: string
  }): Promise<ThreadDetail>
  setAttended(input: { threadId: string; attended: boolean }): Promise<ThreadDetail>
  /**
   * The receipt's `kind` becomes part of a telemetry event name, so a new kind also creates a new
   * event.
   */
  send(input: OutgoingMessage): Promise<SendReceipt>
  continue(input: Continuation): Promise<SendReceipt>
  interrupt(input: { conversationId: string }): Promise<{ quiescedInMs: number }>
  undoChange(input: { threadId: string; changeSetId: string }): Promise<UndoResult>
  /**
   * Uses the same event type as `onExecutionEvent`, which lets both routers share
   * `subscribeToExecution`.
   */
  onItem(threadId: string, listener: Listener<ExecutionEvent>): Unsubscribe
}

export interface ApprovalsService {
  pending(): Promise<PresentedApproval[]>
  /** Every change hands over the whole list. */
  onPendingChanged(listener: Listener<PresentedApproval[]>): Unsubscribe
  /**
   * A response that is not accepted resolves with `accepted: false` and can give a reason, so
   * callers must check the flag.
   */
  respond(input: ApprovalResponse): Promise<{ accepted: boolean; reason: string | null }>
}

/**
 * An artifact is addressed by both ids together.
 */
type TaskArtifact = { conversationId: string; artifactId: string }
export interface ArtifactsService {
  /**
   * The input is an object without keys, so the list cannot be narrowed to one conversation.
   */
  list(input: Record<string, never>): Promise<GeneratedArtifactEntry[]>
  pickAttachments(input: { conversationId: string }): Promise<ArtifactRef[]>
  /**
   * Returns references that are fit for message parts, not the paths that were dropped.
   */
  importDroppedFiles(input: { conversationId: string; paths: string[] }): Promise<ArtifactRef[]>
  preview(input: TaskArtifact): Promise<ArtifactPreview>
  reveal(input: TaskArtifact): Promise<void>
  open(input: TaskArtifact): Promise<void>
  export(input: TaskArtifact): Promise<{ exported: boolean }>
  pages(input: TaskArtifact): Promise<PagePreview[]>
}

type InThread = { threadId: string }
export interface BrowserService {
  /**
   * Null means there is no browser state to show for this thread, which a caller must tell apart
   * from a failure.
   */
  state(input: InThread): Promise<BrowserState | null>
  onEvent(input: InThread, listener: Listener<BrowserState>): Unsubscribe
  grant(input: InThread): Promise<BrowserState>
  release(input: InThread): Promise<BrowserState>
  /**
   * The result has a type of its own, unlike `grant`, `release` and `stop`, which answer with the
   * browser's state.
   */
  act(input: InThread & { action: PersonBrowserAction }): Promise<BrowserActionResult>
  stop(input: InThread): Promise<BrowserState>
  /**
   * `forward` and `findNext` are optional here, though calls through the router arrive with both
   * filled in.
   */
  find(input: InThread & { query: string; forward?: boolean; findNext?: boolean }): Promise<BrowserFindResult>
  findStop(input: InThread): Promise<void>
  openExternal(input: InThread): Promise<{ opened: boolean }>
  setBounds(input: InThread & { x: number; y: number; width: number; height: number }): Promise<BrowserState>
  /**
   * May answer null, while `setBounds` must answer with a state.
   */
  setVisible(input: InThread & { visible: boolean }): Promise<BrowserState | null>
  disconnect(input: InThread): Promise<void>
}

export interface ConnectorsService {
  statuses(): Promise<ConnectorStatus[]>
  openMacAutomationSettings(): Promise<{ opened: boolean }>
  /**
   * `account` is unknown on purpose of the type: it has to be narrowed before a field of it can be
   * read.
   */
  setGitHubToken(input: { token: string }): Promise<{ status: ConnectorStatus; account: unknown }>
  clearGitHub(): Promise<ConnectorStatus>
  cloud(): Promise<CloudConnections>
  /**
   * Tells only whether something was opened, not whether the connection was made; `cloud` reports
   * the connections.
   */
  beginCloudConnect(input: { provider: CloudProviderId }): Promise<{ opened: boolean }>
  disconnectCloud(input: { provider: CloudProviderId }): Promise<ConnectorStatus>
}

export interface MemoriesService {
  list(): Promise<MemoryFact[]>
  search(query: string): Promise<MemoryFact[]>
  commit(input: { summary: string }): Promise<MemoryFact>
  /**
   * `removed` tells whether a memory went away, so a path without one need not be an error.
   */
  remove(input: { path: string }): Promise<{ removed: boolean }>
}

export interface AudioService {
  status(): Promise<SecretStatus>
  setApiKey(apiKey: string): Promise<SecretStatus>
  clearApiKey(): Promise<void>
  /**
   * The signal lets a caller abandon the test, and leaving it out is allowed.
   */
  testConnection(signal?: AbortSignal): Promise<SecretStatus>
  transcribe(input: TranscriptionInput): Promise<TranscriptionResult>
}

export interface AppearanceService {
  read(): Promise<Appearance>
  /**
   * Takes a whole appearance, not a patch, so a caller that changes one field has to supply the
   * others too.
   */
  write(next: Appearance): Promise<Appearance>
  onChange(listener: Listener<Appearance>): Unsubscribe
}

export interface UpdatesService {
  state(): Promise<UpdateState>
  check(): Promise<UpdateState>
  installNow(): Promise<UpdateState>
  /**
   * Reports the same type that `state` returns, so a caller can read once and then replace its
   * value with each report.
   */
  onState(listener: Listener<UpdateState>): Unsubscribe
}

export interface DataService {
  exportAll(): Promise<ExportResult>
  purgePreview(): Promise<PurgePreview>
  /**
   * `started` and `remoteDeleted` are separate because the purge can begin without the remote data
   * being gone; `pendingRemoteDeletion` describes what is still outstanding.
   */
  purgeAll(): Promise<{ started: boolean; remoteDeleted: boolean }>
  pendingRemoteDeletion(): Promise<PendingRemoteDeletion | null>
}

export interface UsageService {
  window(input: { from: number; to: number }): Promise<UsageWindow>
}

/** Everything the interface can ask of the main process, one facade for each area. */
export interface Services {
  system: SystemService
  secrets: SecretsService
  account: AccountService
  savedTasks: SavedTasksService
  conversations: ConversationsService
  threads: ThreadsService
  approvals: ApprovalsService
  artifacts: ArtifactsService
  browser: BrowserService
  connectors: ConnectorsService
  memories: MemoriesService
  audio: AudioService
  appearance: AppearanceService
  updates: UpdatesService
  data: DataService
  usage: UsageService
}
