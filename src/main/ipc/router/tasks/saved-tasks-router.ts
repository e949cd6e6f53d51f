/*
 * Exposes saved tasks to the interface: reading them goes through `publicProcedure`, while
 * changing or running them requires `localProcedure`. Saving starts from a conversation, and later
 * calls use the id of the saved task. Failures of `save`, `update` and `runNow` pass through
 * `explained`.
 */
import * as z from 'zod'
import { SAVED_TASK_SCHEDULES } from '../../../../shared/tasks/tasks.ts'
import { localProcedure, publicProcedure, router } from '../../procedures.ts'
import { withReason } from '../../with-reason.ts'

const ofSavedTask = z.object({ savedTaskId: z.string().min(1).max(100) })

/**
 * A plain object of schemas, so that `save` and `update` can both spread it. Titles and
 * instructions are trimmed before the length check, so `'   '` becomes empty and fails. For the
 * schedule numbers, null and absent are both valid and reach the service as different inputs.
 */
const content = {
  title: z.string().trim().min(1).max(200).optional(),
  instruction: z.string().trim().min(1).max(200_000).optional(),
  schedule: z.enum(SAVED_TASK_SCHEDULES).optional(),
  scheduleHour: z.int().min(0).max(23).nullable().optional(),
  scheduleMinute: z.int().min(0).max(59).nullable().optional(),
  scheduleWeekday: z.int().min(0).max(6).nullable().optional(),
}

const explained = <T>(work: () => Promise<T>) =>
  withReason('BAD_REQUEST', work, 'That saved task could not be updated.')

export const savedTasksRouter = router({
  list: publicProcedure.query(({ ctx }) => ctx.services.savedTasks.list()),
  runs: publicProcedure
    .input(ofSavedTask)
    .query(({ ctx, input }) => ctx.services.savedTasks.runs(input.savedTaskId)),
  save: localProcedure
    .input(z.object({ conversationId: z.string().min(1).max(100), ...content }))
    .mutation(({ ctx, input }) => explained(() => ctx.services.savedTasks.save(input))),
  update: localProcedure
    .input(ofSavedTask.extend({ ...content, state: z.enum(['enabled', 'paused']).optional() }))
    .mutation(({ ctx, input }) => explained(() => ctx.services.savedTasks.update(input))),
  remove: localProcedure
    .input(ofSavedTask)
    .mutation(({ ctx, input }) => ctx.services.savedTasks.remove(input.savedTaskId)),
  runNow: localProcedure
    .input(ofSavedTask)
    .mutation(({ ctx, input }) => explained(() => ctx.services.savedTasks.runNow(input.savedTaskId))),
})
