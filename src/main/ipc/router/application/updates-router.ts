/*
 * Shows the state of updates to any caller, once or as a stream, while checking and installing
 * need the local guard. The stream opens with the present state and then passes on what onState
 * emits.
 */
import { localProcedure, publicProcedure, router } from '../../procedures.ts'
import { subscribe } from '../../subscribe.ts'

export const updatesRouter = router({
  state: publicProcedure.query(({ ctx }) => ctx.services.updates.state()),
  watch: publicProcedure.subscription(({ ctx: { services }, signal }) =>
    subscribe({
      signal,
      attach: emit => services.updates.onState(emit),
      initial: async () => [await services.updates.state()],
    }),
  ),
  check: localProcedure.mutation(({ ctx }) => ctx.services.updates.check()),
  installNow: localProcedure.mutation(({ ctx }) => ctx.services.updates.installNow()),
})
