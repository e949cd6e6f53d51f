import type { ArtifactRef, MessagePart, SourceReference } from '../tasks/message-parts.ts'
import type { MissionCheckpoint } from '../tasks/missions.ts'

export type ItemStatus = 'pending' | 'running' | 'completed' | 'failed' | 'interrupted'

/** How risky an action is: 0 runs unasked, 3 is refused. */
export type Rung = 0 | 1 | 2 | 3

/** Who decided about an action: a rule, the guardian model or the person. */
export type ToolDecision = 'auto' | 'guardian' | 'human' | 'denied' | 'held'

export interface DiffStat {
  added: number
  removed: number
}

/** How a command is confined. */
export interface SandboxDecision {
  sandboxed: true
  /** The profile file's path; "pending" before the launch. */
  profile: string
  networkAllowed: boolean
  writableRoots: string[]
  reason: string
}

interface ItemBase {
  id: string
  turnId: string
  createdAt: number
}

export interface UserMessageItem extends ItemBase {
  type: 'userMessage'
  parts: MessagePart[]
  /** The id the interface gave to the send; absent on items made from stored messages. */
  clientMessageId?: string
}
export interface AgentMessageItem extends ItemBase {
  type: 'agentMessage'
  phase: 'commentary' | 'final'
  text: string
  citations?: SourceReference[]
}
export interface ReasoningItem extends ItemBase {
  type: 'reasoning'
  summary: string
}
export interface WebResearchItem extends ItemBase {
  type: 'webResearch'
  callId: string
  tool: 'search' | 'fetch'
  status: ItemStatus
  /** The query or the address; empty until known. */
  input: string
  results: { title: string; url: string }[]
  error?: string
}
export interface LocalToolCallItem extends ItemBase {
  type: 'localToolCall'
  callId: string
  tool: 'read_file' | 'list_dir' | 'search'
  status: ItemStatus
  input: Record<string, unknown>
  paths: string[]
  outputPreview: string
  rung: Rung
  decision: ToolDecision
  resultSummary?: string
  durationMs?: number
}
export interface FileChangeItem extends ItemBase {
  type: 'fileChange'
  callId: string
  paths: string[]
  diffStat: DiffStat
  status: ItemStatus
  patchPreview: string
  rung: Rung
  decision: ToolDecision
  reversible: boolean
  resultSummary?: string
  durationMs?: number
  changeSetId?: string
  undoStatus?: 'available' | 'undone' | 'conflict'
}
/** What a command does, as far as its words tell. */
export type ActionKind = 'read' | 'search' | 'list' | 'write' | 'unknown'
export interface CommandExecutionItem extends ItemBase {
  type: 'commandExecution'
  callId: string
  command: string
  argvTokens: string[]
  cwd: string
  action: ActionKind
  status: ItemStatus
  stdoutTail: string
  stderrTail: string
  sandbox: SandboxDecision
  rung: Rung
  decision: ToolDecision
  networkRequested: boolean
  reversible: false
  exitCode?: number
  resultSummary?: string
  durationMs?: number
}
export interface DynamicToolCallItem extends ItemBase {
  type: 'dynamicToolCall'
  tool: string
  status: ItemStatus
  /** The arguments exactly as the model sent them. */
  input: unknown
  output?: string
  /** Present when the call was refused or put off. */
  decision?: ToolDecision
}
export interface ArtifactCreatedItem extends ItemBase {
  type: 'artifactCreated'
  callId: string
  artifact: ArtifactRef
  sourceReferences: SourceReference[]
  status: ItemStatus
  resultSummary: string
}
export interface MissionCheckpointItem extends ItemBase, MissionCheckpoint {
  type: 'missionCheckpoint'
  /** True when the main process made it up for a segment that reported none. */
  synthesized: boolean
}
export interface SubAgentActivityItem extends ItemBase {
  type: 'subAgentActivity'
  agentName: string
  kind: 'spawn' | 'message' | 'result' | 'failed' | 'stopped' | 'waiting'
  text: string
  taskId?: string
}
export type TakeoverReason = 'login' | '2fa' | 'captcha' | 'payment'
export interface BrowserTakeoverItem extends ItemBase {
  type: 'browserTakeover'
  reason: TakeoverReason
  state: 'requested'
}

/** One entry of a thread's timeline. */
export type ThreadItem =
  | UserMessageItem
  | AgentMessageItem
  | ReasoningItem
  | WebResearchItem
  | LocalToolCallItem
  | FileChangeItem
  | CommandExecutionItem
  | DynamicToolCallItem
  | ArtifactCreatedItem
  | MissionCheckpointItem
  | SubAgentActivityItem
  | BrowserTakeoverItem
export type ItemOf<T extends ThreadItem['type']> = Extract<ThreadItem, { type: T }>
