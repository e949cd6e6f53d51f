/*
 * Answers the usage between two non-negative whole numbers. An empty window, such as 1 to 1, is
 * refused.
 */
import * as z from 'zod'
import { publicProcedure, router } from '../../procedures.ts'

const time = z.int().min(0)

export const usageRouter = router({
  window: publicProcedure
    .input(
      z
        .object({ from: time, to: time })
        .refine(({ from, to }) => to > from, 'The window must end after it starts.'),
    )
    .query(({ ctx, input }) => ctx.services.usage.window(input)),
})
