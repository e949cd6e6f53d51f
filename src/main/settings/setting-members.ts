/*
 * Holds the bare rules for single settings, without fallbacks: a bad value fails here unless the
 * schema built from these members catches it. The `satisfies` clauses make the compiler report a
 * member that is missing or has the wrong type.
 */
import * as z from 'zod'
import type { AgentSettings, IpcSettings } from '../../shared/settings/settings.ts'

const FILE_EDIT_TRUST = ['ask', 'auto-reversible'] as const
const TEXTURE_STEPS = 16

/** Groups that the stored document and the interface's view share, member by member. */
export const agentMembers = {
  approvalPolicy: z.enum(['always', 'on-request', 'never']),
  attendedByDefault: z.boolean(),
  sandbox: z.boolean(),
  fileEdits: z.enum(FILE_EDIT_TRUST),
  networkMode: z.enum(['deny', 'ask-unrestricted']),
  webEnabledByDefault: z.boolean(),
  instructions: z.string().max(20_000),
} satisfies { [Name in keyof AgentSettings]: z.ZodType<AgentSettings[Name]> }

export const notificationMembers = {
  turnCompleted: z.boolean(),
  approvalRequested: z.boolean(),
  sound: z.boolean(),
} satisfies { [Name in keyof IpcSettings['notifications']]: z.ZodType<boolean> }

export const SchemeSchema = z.enum(['light', 'dark', 'system'])
/**
 * Both ends count, so there are 17 valid steps, 0 to 16.
 */
export const textureMembers = { type: z.literal('dots'), step: z.int().min(0).max(TEXTURE_STEPS) }
