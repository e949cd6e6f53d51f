import type { DisplayTurn, ExecutionThread, ThreadStatus } from '../daemon/threads.ts'
import type { EffortLevel, ModelTier } from '../model-routes.ts'
import type { TokenUsage } from '../usage.ts'
import type { MessagePart } from './message-parts.ts'
import type { MissionSnapshot } from './missions.ts'

export const ASSISTANT_PROFILE_IDS = ['general', 'research', 'inbox', 'build'] as const
export type AssistantProfileId = (typeof ASSISTANT_PROFILE_IDS)[number]

/** What has come of a task's latest turn, as other tasks are told it. */
export type TaskOutcome = 'working' | 'completed' | 'failed' | 'stopped' | 'waiting_for_person'

/** The manager task coordinates the others and exists once. */
export type TaskProfile = 'standard' | 'manager'

/** A task as every list and task screen shows it. */
export interface ConversationSummary {
  id: string
  projectId: string | null
  title: string
  preview: string
  lastActivityAt: number
  /** When its newest turn ended; null before the first end. A rename moves only `lastActivityAt`. */
  lastTurnEndedAt: number | null
  createdAt: number
  archived: boolean
  unread: boolean
  threadId: string | null
  status: ThreadStatus
  modelTier: ModelTier
  effort: EffortLevel
  /** Null for the default workspace. */
  workspacePath: string | null
  webEnabled: boolean
  profile: TaskProfile
  assistantProfile: AssistantProfileId
  queuedMessages: number
  /** The latest failure's sentence, only while the status is error. */
  lastError: string | null
  /** The agent waits until the person is done in the task's browser, as for a sign-in. */
  awaitsHandBack: boolean
  parentConversationId: string | null
  /** Null for a plain task and for a child task. */
  mission: MissionSnapshot | null
}

export interface TaskSearchHit {
  conversationId: string
  title: string
  snippet: string
  archived: boolean
  lastActivityAt: number
}

export const THREAD_KINDS = ['user', 'memory_writer', 'automation', 'eval', 'onboarding'] as const
export type ThreadKind = (typeof THREAD_KINDS)[number]

export interface ThreadSummary {
  id: string
  /** Empty when the thread belongs to no known task. */
  conversationId: string
  kind: ThreadKind
  status: ThreadStatus
  attended: boolean
  tier: ModelTier
  effort: EffortLevel
  updatedAt: number
  usage: TokenUsage
}

export interface ThreadDetail extends ThreadSummary {
  thread: ExecutionThread
  cwd: string
  developerInstructions: null
  turns: DisplayTurn[]
}

export interface QueuedMessage {
  id: string
  conversationId: string
  threadId: string
  parts: MessagePart[]
  source: 'human' | 'manager'
  createdAt: number
}

/** What became of a sent message. */
export type SendReceipt =
  | { kind: 'started'; turnId: string; threadId: string }
  | { kind: 'queued'; queueId: string; position: number; threadId: string }
  | { kind: 'steered'; turnId: string; threadId: string }

export const SAVED_TASK_SCHEDULES = ['manual', 'hourly', 'daily', 'weekdays', 'weekly'] as const
export interface ScheduleShape {
  schedule: (typeof SAVED_TASK_SCHEDULES)[number]
  scheduleHour: number | null
  scheduleMinute: number | null
  /** 0 is Sunday. */
  scheduleWeekday: number | null
}

export interface SavedTaskSummary extends ScheduleShape {
  id: string
  title: string
  instruction: string
  workspacePath: string | null
  webEnabled: boolean
  state: 'enabled' | 'paused'
  nextRunAt: number | null
  lastRunAt: number | null
  /** The task it was saved from, while that exists. */
  sourceConversationId: string | null
  /** Why the latest run failed or was skipped; null if it was neither. */
  lastFailure: string | null
}

export interface SavedTaskRunSummary {
  id: string
  /** The task the run started. */
  conversationId: string | null
  scheduledFor: number
  startedAt: number | null
  finishedAt: number | null
  outcome: 'completed' | 'failed' | 'interrupted' | 'skipped' | null
  error: string | null
  /** Its task stopped at an action that the person has yet to answer. */
  awaitsPerson: boolean
}

export type MemoryProvenance = 'user_statement' | 'agent_inference' | 'external'

/** A durable fact about the person or their work. */
export interface MemoryFact {
  path: string
  summary: string
  provenance: MemoryProvenance
  autoInjected: boolean
  updatedAt: number
}
