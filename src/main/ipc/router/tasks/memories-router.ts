/*
 * Passes memory calls to `ctx.services.memories` after strict checks, so an unknown key is an
 * error; an empty search query is accepted, but an empty summary or path is not.
 */
import * as z from 'zod'
import { localProcedure, router } from '../../procedures.ts'

export const memoriesRouter = router({
  list: localProcedure.query(({ ctx }) => ctx.services.memories.list()),
  search: localProcedure
    .input(z.strictObject({ query: z.string().max(200) }))
    .query(({ ctx, input }) => ctx.services.memories.search(input.query)),
  commit: localProcedure
    .input(z.strictObject({ summary: z.string().min(1).max(2000) }))
    .mutation(({ ctx, input }) => ctx.services.memories.commit(input)),
  remove: localProcedure
    .input(z.strictObject({ path: z.string().min(1).max(300) }))
    .mutation(({ ctx, input }) => ctx.services.memories.remove(input)),
})
