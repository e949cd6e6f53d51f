import { publicProcedure, router } from './procedures.ts'
import { subscribe } from './subscribe.ts'

export const systemRouter = router({
  info: publicProcedure.query(({ ctx }) => ctx.services.system.info()),
  runtimeHealth: publicProcedure.query(({ ctx }) => ctx.services.system.runtimeHealth()),
  runtimeHealthWatch: publicProcedure.subscription(({ ctx: { services }, signal }) =>
    subscribe({
      signal,
      attach: emit => services.system.onRuntimeHealth(emit),
      initial: async () => [await services.system.runtimeHealth()],
    }),
  ),
  runtimeRetry: publicProcedure.mutation(({ ctx }) => ctx.services.system.retryRuntime()),
})
