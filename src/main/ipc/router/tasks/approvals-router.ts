/*
 * Streams the approvals that are waiting and takes the person's decision on one of them. The two
 * meet in ctx.services.approvals: pending sends the present list first and then what
 * onPendingChanged emits, and respond names a request by its id and fingerprint.
 */
import * as z from 'zod'
import { Id } from '../../input-schemas.ts'
import { localProcedure, router } from '../../procedures.ts'
import { subscribe } from '../../subscribe.ts'

export const approvalsRouter = router({
  pending: localProcedure.subscription(({ ctx: { services }, signal }) =>
    subscribe({
      signal,
      attach: emit => services.approvals.onPendingChanged(emit),
      initial: async () => [await services.approvals.pending()],
    }),
  ),
  respond: localProcedure
    .input(
      z.object({
        requestId: Id,
        fingerprint: z.string().regex(/^[0-9a-f]{64}$/),
        confirmationToken: z.string().min(1).max(512).optional(),
        decision: z.enum(['allow_once', 'allow_task', 'deny', 'hold']),
        reason: z.string().max(500).optional(),
      }),
    )
    .mutation(async ({ ctx, input }) => {
      // Awaited before the event, so a decision that the service rejects is not counted. The event
      // carries neither the decision nor the reason.
      const answer = await ctx.services.approvals.respond(input)
      ctx.telemetry.event('approval_decided')
      return answer
    }),
})
