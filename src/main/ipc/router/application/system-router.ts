/*
 * Reports on the application and its runtimes and passes the actions on them to
 * ctx.services.system. Reading the info, the notice of the service, the document engine and the
 * runtime health is public; choosing a folder, restarting, retrying and the runtimes group need
 * the local guard. The two subscriptions differ: health starts with the present value, progress
 * does not.
 */
import * as z from 'zod'
import type { RuntimeName } from '../../../../shared/application.ts'
import { localProcedure, publicProcedure, router } from '../../procedures.ts'
import { subscribe } from '../../subscribe.ts'

/**
 * The satisfies clause makes a name that RuntimeName does not know fail to compile. It does not
 * report a name that is missing from this list, so a new runtime has to be added by hand.
 */
const runtimeName = z.enum(['agentd', 'office', 'browser-cli']) satisfies z.ZodType<RuntimeName>

/**
 * A subscriber to runtimes.progress sees only what happens after subscribing, so the present state
 * has to come from runtimes.status.
 */
export const systemRouter = router({
  info: publicProcedure.query(({ ctx }) => ctx.services.system.info()),
  serviceNotice: publicProcedure.query(({ ctx }) => ctx.services.system.serviceNotice()),
  chooseWorkspace: localProcedure.mutation(({ ctx }) => ctx.services.system.chooseWorkspace()),
  documentEngine: publicProcedure.query(({ ctx }) => ctx.services.system.documentEngine()),

  runtimeHealth: publicProcedure.query(({ ctx }) => ctx.services.system.runtimeHealth()),
  runtimeHealthWatch: publicProcedure.subscription(({ ctx: { services }, signal }) =>
    subscribe({
      signal,
      attach: emit => services.system.onRuntimeHealth(emit),
      // The same call that answers runtimeHealth, so the watch opens with what a single query
      // would have returned.
      initial: async () => [await services.system.runtimeHealth()],
    }),
  ),
  runtimeRetry: localProcedure.mutation(({ ctx }) => ctx.services.system.retryRuntime()),

  storageNotice: localProcedure.query(({ ctx }) => ctx.services.system.storageNotice()),
  restart: localProcedure
    .input(z.object({ readOnly: z.boolean() }))
    .mutation(({ ctx, input }) => ctx.services.system.restart(input)),

  runtimes: router({
    status: localProcedure.query(({ ctx }) => ctx.services.system.runtimeStatuses()),
    ensure: localProcedure
      .input(z.object({ name: runtimeName }))
      .mutation(({ ctx, input }) => ctx.services.system.ensureRuntime(input.name)),
    progress: localProcedure.subscription(({ ctx, signal }) =>
      subscribe({ signal, attach: emit => ctx.services.system.onRuntimeProgress(emit) }),
    ),
  }),
})
