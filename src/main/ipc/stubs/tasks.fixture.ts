import { uuidv7 } from '../../../shared/identifiers.ts'
import { routeForTier } from '../../../shared/model-routes.ts'
import type { ConversationSummary, ThreadDetail } from '../../../shared/tasks/tasks.ts'
import { EMPTY_USAGE } from '../../../shared/usage.ts'
import type { ConversationsService, NewConversation, SavedTasksService, ThreadsService } from '../services.ts'
import { failing, silent, UNAVAILABLE } from './unavailable.fixture.ts'

export const conversations: ConversationsService = {
  list: async () => ({ items: [], nextCursor: null }),
  search: async () => [],
  create: async input => summaryOf(input),
  get: async id => summaryOf({ id }),
  rename: async ({ conversationId, title }) => summaryOf({ id: conversationId, title }),
  archive: async ({ conversationId, archived }) => ({
    ...summaryOf({ id: conversationId }),
    archived,
    stopped: false,
  }),
  exportMarkdown: async () => ({ exported: false }),
  remove: async () => ({ filesRemoved: 0 }),
  snapshot: async conversationId => ({
    kind: 'snapshot',
    conversationId,
    threadId: null,
    status: 'idle',
    items: [],
    turns: [],
    usage: { ...EMPTY_USAGE },
  }),
  onExecutionEvent: silent,
}

function summaryOf(input: Pick<NewConversation, 'id'> & Partial<NewConversation>): ConversationSummary {
  const now = Date.now()
  const modelTier = input.tier ?? 'auto'
  return {
    id: input.id,
    projectId: input.projectId ?? null,
    title: input.title ?? '',
    preview: '',
    lastActivityAt: now,
    lastTurnEndedAt: null,
    createdAt: now,
    archived: false,
    unread: false,
    threadId: null,
    status: 'idle',
    modelTier,
    effort: routeForTier(modelTier).effort,
    workspacePath: input.cwd ?? null,
    webEnabled: input.webEnabled ?? true,
    profile: input.profile ?? 'standard',
    assistantProfile: input.assistantProfile ?? 'general',
    queuedMessages: 0,
    lastError: null,
    awaitsHandBack: false,
    parentConversationId: null,
    mission: null,
  }
}

export const threads: ThreadsService = {
  list: async () => ({ items: [], nextCursor: null }),
  get: async ({ threadId }) => detailOf(threadId),
  items: async () => ({ items: [], nextCursor: null }),
  queue: async () => ({ items: [] }),
  updateSettings: async ({ threadId }) => detailOf(threadId),
  setAttended: async ({ threadId, attended }) => detailOf(threadId, attended),
  send: async ({ conversationId }) => ({ kind: 'started', turnId: uuidv7(), threadId: conversationId }),
  continue: async ({ conversationId }) => ({ kind: 'started', turnId: uuidv7(), threadId: conversationId }),
  interrupt: async () => ({ quiescedInMs: 0 }),
  undoChange: async () => ({ ok: false, paths: [], message: UNAVAILABLE }),
  onItem: silent,
}

function detailOf(id: string, attended = true): ThreadDetail {
  const now = Date.now()
  const common = {
    id,
    conversationId: id,
    status: 'idle',
    attended,
    tier: 'auto',
    effort: 'high',
    cwd: '',
    updatedAt: now,
    usage: { ...EMPTY_USAGE },
  } as const
  return {
    ...common,
    kind: 'user',
    developerInstructions: null,
    turns: [],
    thread: { ...common, createdAt: now },
  }
}

const noSavedTasks = failing('Saved tasks are not available in this build.')

export const savedTasks: SavedTasksService = {
  list: async () => [],
  runs: async () => [],
  save: noSavedTasks,
  update: noSavedTasks,
  remove: async () => {},
  runNow: noSavedTasks,
}
