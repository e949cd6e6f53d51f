/*
 * Tells whether the person can run turns, manages their own provider key, and answers the cloud
 * sign-in calls with a fixed refusal. The key procedures work through ctx.services.secrets and
 * record a telemetry event once that has succeeded. The cloud procedures still check their input,
 * so a malformed call fails while a proper one gets CLOUD_UNAVAILABLE as a normal answer.
 */
import * as z from 'zod'
import { authedProcedure, publicProcedure, router } from '../../procedures.ts'
import { subscribe } from '../../subscribe.ts'

/** What stands in for signing in with a code or with another provider's account. */
const CLOUD_UNAVAILABLE = {
  available: false,
  reason: 'Accounts are not part of this build. Connect your own provider key instead.',
} as const

/**
 * The watch at the end sends the current session once; its attach listens to nothing, so no later
 * value follows.
 */
export const authRouter = router({
  session: publicProcedure.query(({ ctx }) => ctx.auth.accountSession()),

  byoKey: router({
    status: publicProcedure.query(async ({ ctx: { services, flags } }) => {
      const key = await services.secrets.byoKeyStatus()
      // The allowance may be missing. A signed-in account without one counts as able to pay, since
      // only a set exhausted flag rules it out.
      const { state, allowance } = await services.account.status()
      // An account pays before the person's own key does.
      const accountPays = state === 'signed-in' && !allowance?.exhausted
      // Any key state but absent is enough, so a key that cannot be read just now still gives
      // true. The fixtures flag allows turns with neither key nor account.
      return { ...key, canRunTurns: key.state !== 'absent' || accountPays || flags.enabled('fixtures') }
    }),
    set: publicProcedure
      .input(z.object({ apiKey: z.string().min(20).max(200) }))
      .mutation(async ({ ctx, input }) => {
        // Stored first and counted after: if setByoKey rejects, the caller gets the error and no
        // event is recorded. The key itself does not go into the event.
        const status = await ctx.services.secrets.setByoKey(input.apiKey)
        ctx.telemetry.event('byo_key_set')
        return { ok: true, status }
      }),
    clear: publicProcedure.mutation(async ({ ctx }) => {
      await ctx.services.secrets.clearByoKey()
      ctx.telemetry.event('byo_key_cleared')
    }),
    testConnection: publicProcedure.mutation(async ({ ctx }) => {
      // The event says that the test came back, not that the key was good; the verdict is in the
      // returned status.
      const status = await ctx.services.secrets.testConnection()
      ctx.telemetry.event('byo_key_validated')
      return status
    }),
  }),

  requestCode: publicProcedure.input(z.object({ email: z.email() })).mutation(() => CLOUD_UNAVAILABLE),
  verifyCode: publicProcedure
    .input(z.object({ email: z.email(), code: z.string().length(6) }))
    .mutation(() => CLOUD_UNAVAILABLE),
  beginOAuth: publicProcedure
    .input(z.object({ provider: z.enum(['google', 'microsoft']), returnPath: z.string().max(200) }))
    .mutation(() => CLOUD_UNAVAILABLE),
  completeOAuth: publicProcedure
    .input(z.object({ token: z.string(), state: z.string(), codeVerifier: z.string() }))
    .mutation(() => CLOUD_UNAVAILABLE),

  // Its guard refuses while nobody is signed in, and nobody can be.
  signOut: authedProcedure.mutation(() => {}),
  watch: publicProcedure.subscription(({ ctx, signal }) =>
    subscribe({ signal, attach: () => () => {}, initial: async () => [ctx.auth.accountSession()] }),
  ),
})
