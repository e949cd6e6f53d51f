/*
 * Checks the interface's calls about threads and passes them to `ctx.services.threads`. Reading
 * and settings go by `threadId`, while sending, continuing and interrupting go by
 * `conversationId`. On the way to the service, `withTier` renames the model choice, and the
 * receipt that comes back names the telemetry event. `watch` combines live events with a first
 * value that `snapshotOf` builds from two service calls.
 */
import * as z from 'zod'
import type { ConversationSnapshot } from '../../../../shared/ipc/execution-events.ts'
import { MAX_MESSAGE_PARTS } from '../../../../shared/tasks/message-parts.ts'
import { THREAD_KINDS } from '../../../../shared/tasks/tasks.ts'
import { subscribeToExecution } from '../../execution-subscription.ts'
import { Cursor, EffortAlias, Id, MessagePartSchema, ModelAlias } from '../../input-schemas.ts'
import { localProcedure, router } from '../../procedures.ts'
import type { ThreadsService } from '../../services.ts'

const ofThread = z.object({ threadId: Id })

/**
 * Shared by `send`, `continue` and `steer`: `send` adds optional settings, `continue` drops
 * `parts` because it names an earlier turn instead, and `steer` takes it unchanged.
 */
const message = z.object({
  conversationId: Id,
  // By this id the interface replaces its optimistic copy with the stored message.
  clientMessageId: Id,
  parts: z.array(MessagePartSchema).min(1).max(MAX_MESSAGE_PARTS),
})

/**
 * `steer` calls the same service method as `send`, but its schema strips a model, an effort or a
 * turn to replace, and it records no telemetry.
 */
export const threadsRouter = router({
  list: localProcedure
    .input(
      z.object({
        kind: z.enum(THREAD_KINDS).nullable().default(null),
        cursor: Cursor,
        limit: z.int().min(1).max(200).default(50),
      }),
    )
    .query(({ ctx, input }) => ctx.services.threads.list(input)),
  get: localProcedure.input(ofThread).query(({ ctx, input }) => ctx.services.threads.get(input)),
  items: localProcedure
    .input(ofThread.extend({ cursor: Cursor, limit: z.int().min(1).max(500).default(200) }))
    .query(({ ctx, input }) => ctx.services.threads.items(input)),
  queue: localProcedure
    .input(ofThread.extend({ limit: z.int().min(1).max(200).default(50) }))
    .query(({ ctx, input }) => ctx.services.threads.queue(input)),

  updateSettings: localProcedure
    .input(
      ofThread.extend({
        modelAlias: ModelAlias.optional(),
        effort: EffortAlias.optional(),
        developerInstructions: z.string().max(20_000).optional(),
      }),
    )
    .mutation(({ ctx, input }) => ctx.services.threads.updateSettings(withTier(input))),
  setAttended: localProcedure
    .input(ofThread.extend({ attended: z.boolean() }))
    .mutation(({ ctx, input }) => ctx.services.threads.setAttended(input)),

  send: localProcedure
    .input(
      message.extend({
        modelAlias: ModelAlias.optional(),
        effort: EffortAlias.optional(),
        replaceFromTurnId: Id.optional(),
      }),
    )
    .mutation(async ({ ctx, input }) => {
      const receipt = await ctx.services.threads.send(withTier(input))
      // The event name depends on what the service did with the message, so it can be built only
      // once the receipt is there; a rejected send records nothing.
      ctx.telemetry.event(`turn_${receipt.kind}`)
      return receipt
    }),
  continue: localProcedure
    .input(message.omit({ parts: true }).extend({ turnId: Id }))
    .mutation(async ({ ctx, input }) => {
      // The input has no `modelAlias`, so `withTier` is not needed here.
      const receipt = await ctx.services.threads.continue(input)
      ctx.telemetry.event(`turn_${receipt.kind}`)
      return receipt
    }),
  steer: localProcedure.input(message).mutation(({ ctx, input }) => ctx.services.threads.send(input)),
  interrupt: localProcedure.input(z.object({ conversationId: Id })).mutation(async ({ ctx, input }) => {
    const interrupted = await ctx.services.threads.interrupt(input)
    // Recorded after the service has answered, so an interruption that fails is not counted.
    ctx.telemetry.event('turn_interrupted')
    return interrupted
  }),
  undoChange: localProcedure
    .input(ofThread.extend({ changeSetId: Id }))
    .mutation(({ ctx, input }) => ctx.services.threads.undoChange(input)),

  watch: localProcedure.input(ofThread).subscription(({ ctx: { services }, input: { threadId }, signal }) =>
    subscribeToExecution({
      signal,
      // Attached by thread id, so a thread can be followed without knowing its conversation; the
      // snapshot below must be of the same thread.
      attach: emit => services.threads.onItem(threadId, emit),
      snapshot: () => snapshotOf(services.threads, threadId),
    }),
  ),
})

/**
 * The only field that `withTier` needs to know. Being generic over it, the function keeps the
 * types of the other fields, so it serves both settings and messages.
 */
type ModelChoice = { modelAlias?: z.output<typeof ModelAlias> }

/** The services call the model choice a tier; one that was not made stays absent. */
function withTier<Input extends ModelChoice>({ modelAlias, ...rest }: Input) {
  // `{ threadId, effort, modelAlias }` becomes `{ threadId, effort, tier }`. Without a choice the
  // `tier` key is left out altogether rather than set to undefined.
  return modelAlias ? { ...rest, tier: modelAlias } : rest
}

/** The same first value as a task's messages have, for views of a thread without a task of its own. */
async function snapshotOf(threads: ThreadsService, threadId: string): Promise<ConversationSnapshot> {
  // The conversation id comes from the thread itself, since the caller knows only `threadId`.
  const { conversationId, id, status, turns, usage } = await threads.get({ threadId })
  // Read last: deltas that arrive before this function returns are dropped, so the items must already hold them.
  const { items } = await threads.items({ threadId, cursor: null, limit: 200 })
  // Holds at most the 200 items of the first page; the page's `nextCursor` is not passed on.
  return { kind: 'snapshot', conversationId, threadId: id, status, items, turns, usage }
}
