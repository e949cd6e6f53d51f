import type { EffortLevel, ModelTier } from '../model-routes.ts'
import type { MissionLimits } from '../tasks/missions.ts'
import type { TokenUsage } from '../usage.ts'
import type { ErrorAction, TurnFailure } from './turn-failure.ts'

export type ThreadStatus = 'idle' | 'running' | 'interrupting' | 'error'

/** Whether a turn is under way. A thread in error takes its next message like an idle one. */
export const isWorking = (status: ThreadStatus): boolean => status === 'running' || status === 'interrupting'

/** A task's line of work in the daemon. */
export interface ExecutionThread {
  id: string
  conversationId: string
  cwd: string
  tier: ModelTier
  effort: EffortLevel
  /** Whether a person is watching. */
  attended: boolean
  status: ThreadStatus
  createdAt: number
  updatedAt: number
  usage: TokenUsage
}

export type TurnStatus = 'pending' | 'running' | 'completed' | 'failed' | 'interrupted'

/** Why a turn stopped early without being a failure. */
export type TurnEndCause = 'approval_held' | 'approval_declined' | 'safety_limit'

/** What discarded attempts have left behind on the machine. */
export interface Leftovers {
  /** Edits that can be taken back, oldest first. */
  fileChanges: { changeSetId: string; paths: string[] }[]
  ranCommands: boolean
  ranOtherTools: boolean
}

export interface TurnRecord {
  id: string
  threadId: string
  status: TurnStatus
  startedAt: number
  usage: TokenUsage
  completedAt?: number
  /** The sentence the turn ended with, on failed and interrupted turns only. */
  error?: string
  /** Why it ended so: every turn with an `error` has it. Never shown to the interface. */
  failure?: TurnFailure
  /** The provider's HTTP status; never shown to the interface. */
  errorStatus?: number
  /** The code of a refused request of the daemon; never shown to the interface. */
  errorCode?: number
  endCause?: TurnEndCause
  /** The earlier turns of the same request, oldest first: this one goes on from where they stopped. */
  continues?: string[]
  /**
   * Of the attempts that this turn replaces. It first takes back what it can and tells the model of the rest. Should it
   * be replaced as well, its successor takes this over.
   */
  leftovers?: Leftovers
}

/** A turn as the interface gets it: a sentence and an action in place of the provider's raw failure. */
export interface DisplayTurn extends Omit<TurnRecord, 'failure' | 'errorStatus' | 'errorCode'> {
  errorAction?: ErrorAction
}

export type ApprovalPolicy = 'always' | 'on-request' | 'never'
export type FileEditTrust = 'ask' | 'auto-reversible'
export type NetworkMode = 'deny' | 'ask-unrestricted'

export interface SandboxConfig {
  enabled: boolean
  readableRoots: string[]
  writableRoots: string[]
  readDenylist: string[]
  execDenylist: string[]
  userDataDir: string
  journalDir: string
}

/** What a thread may do: authored by the main process when the thread starts and fixed from then on. */
export interface ExecutionConfig {
  version: 1
  modelTier: ModelTier
  effort: EffortLevel
  /** Null for a task without a folder. */
  workspaceRoot: string | null
  baseInstructions: string
  developerInstructions?: string
  sandbox: SandboxConfig
  approvalPolicy: ApprovalPolicy
  /** Counts only until the main process has told what the person wants by now. */
  fileEdits: FileEditTrust
  networkMode: NetworkMode
  webEnabled: boolean
  dynamicTools: string[]
  /** Present exactly when the thread is a mission. */
  mission?: MissionLimits
}

/** The outcome of taking back one journalled change of files. */
export interface UndoResult {
  ok: boolean
  paths: string[]
  message: string
}
