/*
 * Calls the real router directly, without messages or an adapter, over stubbed collaborators. Each
 * call gets a fresh context, and telemetry events are collected in a list instead of going to the
 * stub.
 */
import { callTRPCProcedure, getTRPCErrorFromUnknown, type TRPCError } from '@trpc/server'
import { createContextFactory } from '../procedure-context.ts'
import { createCollaboratorsStub } from '../stubs/collaborators.fixture.ts'
import { appRouter } from './app-router.ts'

const procedures = appRouter._def.procedures as unknown as Record<string, { _def: { type: string } }>
/**
 * Path and type of each procedure, so that a test can go through them all.
 */
export const catalogue = Object.entries(procedures).map(([path, { _def }]) => ({ path, type: _def.type }))

/** The router over stubbed services, which a test replaces where it wants to. */
export function openRouter(senderFrameUrl = 'app://app/') {
  const collaborators = createCollaboratorsStub()
  const events: unknown[][] = []
  const telemetry = { ...collaborators.telemetry, event: (...event: unknown[]) => void events.push(event) }
  const createContext = createContextFactory({ ...collaborators, telemetry })
  const call = (path: string, input?: unknown, signal?: AbortSignal): Promise<unknown> =>
    callTRPCProcedure({
      router: appRouter,
      path,
      type: procedures[path]?._def.type as 'query',
      ctx: createContext({ senderFrameUrl }),
      // Input goes in as a plain value, with no superjson decoding as in the adapter.
      getRawInput: async () => input,
      signal,
      batchIndex: 0,
    })
  return { ...collaborators, events, call }
}

/**
 * Turns the outcome round: success gives null, and a rejection resolves to a TRPCError, whatever
 * was thrown.
 */
export const errorOf = (answer: Promise<unknown>): Promise<TRPCError | null> =>
  answer.then(() => null, getTRPCErrorFromUnknown)
