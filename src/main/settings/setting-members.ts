import * as z from 'zod'
import type { AgentSettings, IpcSettings } from '../../shared/settings.ts'

/** Groups that the stored document and the interface's view share, member by member. */
export const agentMembers = {
  approvalPolicy: z.enum(['always', 'on-request', 'never']),
  attendedByDefault: z.boolean(),
  sandbox: z.boolean(),
  fileEdits: z.enum(['ask', 'auto-reversible']),
  networkMode: z.enum(['deny', 'ask-unrestricted']),
  webEnabledByDefault: z.boolean(),
  instructions: z.string().max(20_000),
} satisfies { [Name in keyof AgentSettings]: z.ZodType<AgentSettings[Name]> }

export const notificationMembers = {
  turnCompleted: z.boolean(),
  approvalRequested: z.boolean(),
  sound: z.boolean(),
} satisfies { [Name in keyof IpcSettings['notifications']]: z.ZodType<boolean> }

export const SchemeMember = z.enum(['light', 'dark', 'system'])
export const textureMembers = { type: z.literal('dots'), step: z.int().min(0).max(16) }
