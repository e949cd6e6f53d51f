/*
 * Builds the tRPC instance with the app's error format, and from it the three kinds of procedure
 * that routers start from. Each stricter kind is the public one with middleware in front, which
 * either throws UNAUTHORIZED or passes control on, adding to the context where later steps need
 * more.
 */
import { initTRPC, TRPCError } from '@trpc/server'
import type { ProcedureContext } from './procedure-context.ts'
import { formatError } from './procedure-error.ts'

const trpc = initTRPC.context<ProcedureContext>().create({ errorFormatter: formatError })

export const { router } = trpc

const requireLocalUser = trpc.middleware(({ ctx, next }) => {
  if (ctx.source !== 'ipc' || ctx.senderFrameUrl === '') {
    throw unauthorized('This request did not come from the app window.')
  }
  return next()
})

const requireAccountSession = trpc.middleware(({ ctx, next }) => {
  const session = ctx.auth.accountSession()
  if (!session) {
    throw unauthorized('Signing in is not available in this build. Use your own provider key instead.')
  }
  // Passing the user on replaces the nullable one in the context, so later steps need no null
  // check.
  return next({ ctx: { user: session.user } })
})

const attachBearerToken = trpc.middleware(async ({ ctx, next }) => {
  const bearerToken = await ctx.auth.bearerToken()
  if (bearerToken === null) throw unauthorized('No credential is available for this request.')
  return next({ ctx: { bearerToken } })
})

/** For what may be asked before anybody is known. */
export const publicProcedure = trpc.procedure
/** For what only the person at this machine may do. */
export const localProcedure = publicProcedure.use(requireLocalUser)
/** For what needs a signed-in account. */
export const authedProcedure = publicProcedure.use(requireAccountSession).use(attachBearerToken)

/**
 * Declared after its uses, which works because the middlewares run only when a procedure is
 * called, after this module has loaded.
 */
const unauthorized = (message: string) => new TRPCError({ code: 'UNAUTHORIZED', message })
