/*
 * Checks the interface's calls about tasks and forwards them to `ctx.services.conversations`. Most
 * of it is direct delegation, with defaults added by the schemas so that the service receives
 * complete filters. Creating a task first resolves its folder through the system service, and
 * deleting one reports a count to telemetry afterwards. `messages` joins a snapshot and the live
 * events of one conversation into a single subscription.
 */
import * as z from 'zod'
import { ASSISTANT_PROFILE_IDS } from '../../../../shared/tasks/tasks.ts'
import { subscribeToExecution } from '../../execution-subscription.ts'
import { Cursor, Id, ModelAlias } from '../../input-schemas.ts'
import { localProcedure, router } from '../../procedures.ts'

const ofTask = z.object({ conversationId: Id })

/** High enough that every mission can take a step; null for no limit. */
const missionLimits = z.object({
  spendCapMicroUsd: z.int().min(1_000_000).max(1_000_000_000).nullable(),
  activeTimeLimitMs: z.int().min(60_000).max(86_400_000).nullable(),
})

/**
 * The limits of a mission are in small units: 1_000_000 micro-dollars is a cap of 1 dollar, and
 * 60_000 to 86_400_000 milliseconds is one minute to one day.
 */
export const conversationsRouter = router({
  list: localProcedure
    .input(
      z.object({
        projectId: Id.nullable().default(null),
        includeArchived: z.boolean().default(false),
        limit: z.int().min(1).max(200).default(50),
        cursor: Cursor,
      }),
    )
    .query(({ ctx, input }) => ctx.services.conversations.list(input)),
  search: localProcedure
    .input(
      z.object({
        query: z.string().max(500).default(''),
        state: z.enum(['active', 'archived', 'all']).default('active'),
        limit: z.int().min(1).max(50).default(20),
      }),
    )
    .query(({ ctx, input }) => ctx.services.conversations.search(input)),
  get: localProcedure
    .input(ofTask)
    .query(({ ctx, input }) => ctx.services.conversations.get(input.conversationId)),

  create: localProcedure
    .input(
      z.object({
        // Chosen by the interface, which opens the new task without waiting for the reply.
        id: Id,
        projectId: Id.nullable().default(null),
        title: z.string().max(200).default(''),
        cwd: z.string().max(4096).nullable().default(null),
        tier: ModelAlias.optional(),
        webEnabled: z.boolean().optional(),
        profile: z.enum(['standard', 'manager']).optional(),
        assistantProfile: z.enum(ASSISTANT_PROFILE_IDS).optional(),
        parentConversationId: Id.nullable().default(null),
        mission: missionLimits.optional(),
      }),
    )
    .mutation(async ({ ctx, input }) => {
      // A null or empty `cwd` skips the lookup and is passed on as it is. Any other path is
      // replaced by the real path, and a folder that was not chosen rejects here, before anything
      // is created.
      const cwd = input.cwd && (await ctx.services.system.chosenWorkspace(input.cwd))
      return ctx.services.conversations.create({ ...input, cwd })
    }),
  rename: localProcedure
    .input(ofTask.extend({ title: z.string().trim().min(1).max(200) }))
    .mutation(({ ctx, input }) => ctx.services.conversations.rename(input)),
  archive: localProcedure
    .input(ofTask.extend({ archived: z.boolean() }))
    .mutation(({ ctx, input }) => ctx.services.conversations.archive(input)),
  exportMarkdown: localProcedure
    .input(ofTask)
    .mutation(({ ctx, input }) => ctx.services.conversations.exportMarkdown(input)),
  delete: localProcedure.input(ofTask).mutation(async ({ ctx, input }) => {
    // The event needs the count that the removal returns, so it is sent second; a removal that
    // fails sends none.
    const removed = await ctx.services.conversations.remove(input)
    ctx.telemetry.event('conversation_deleted', { count: removed.filesRemoved })
    return removed
  }),

  messages: localProcedure
    .input(ofTask)
    .subscription(({ ctx: { services }, input: { conversationId }, signal }) =>
      subscribeToExecution({
        signal,
        // Both callbacks must use the same conversation id, or the live events would not continue
        // the snapshot.
        attach: emit => services.conversations.onExecutionEvent(conversationId, emit),
        snapshot: () => services.conversations.snapshot(conversationId),
      }),
    ),
})
