/*
 * Passes the account calls on to ctx.services.account, checking the input of the two sign-in steps
 * first. Signing in takes requestSignIn and then pollSignIn, whose request id and secret the
 * caller must send along, since this router keeps nothing between calls.
 */
import * as z from 'zod'
import { localProcedure, publicProcedure, router } from '../../procedures.ts'
import { withReason } from '../../with-reason.ts'

/**
 * Takes a function, not a promise, so that withReason starts the work itself. An error with an
 * empty message gets the sentence given here; one that is already a TRPCError passes unchanged.
 */
const explained = <T>(work: () => Promise<T>) =>
  withReason('BAD_GATEWAY', work, 'The account service could not be reached.')

/**
 * Only the sign-in steps are wrapped in explained; errors from status, refresh and signOut go up
 * as they are. The address is trimmed before it is measured, so blanks around it do no harm.
 */
export const accountRouter = router({
  status: publicProcedure.query(({ ctx }) => ctx.services.account.status()),
  refresh: publicProcedure.mutation(({ ctx }) => ctx.services.account.refresh()),

  // Not public: each call uses up one of the few e-mails that the service will send.
  requestSignIn: localProcedure
    .input(z.object({ email: z.string().trim().max(254).pipe(z.email()) }))
    .mutation(({ ctx, input }) => explained(() => ctx.services.account.requestSignIn(input.email))),
  pollSignIn: localProcedure
    .input(
      z.object({
        requestId: z.string().min(1).max(128),
        pollSecret: z.string().min(1).max(128),
        expiresInSeconds: z.int().min(0).max(86_400),
      }),
    )
    .mutation(({ ctx, input }) => explained(() => ctx.services.account.pollSignIn(input))),
  signOut: localProcedure.mutation(({ ctx }) => ctx.services.account.signOut()),
})
