/*
 * Checks the JSON in which an approval card is stored, and turns a stored card back into one that
 * can be shown. Saving and reading a card both go through `heldEffectPayloadSchema`, and
 * `z.object` drops members that it does not list, so the offers of wider trust never reach the
 * database. `fromStoredCard` then fills in the members that the app's type still asks for, with
 * those offers switched off.
 */
import * as z from 'zod'
import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'

/**
 * The `kind` column is read against this list too. A kind added here also needs its member in
 * `parsedActionSchema`, or its cards fail to parse.
 */
export const HELD_KINDS = ['command', 'fileChange', 'connector', 'browser'] as const

const displayTokenSchema = z.object({ text: z.string(), escaped: z.boolean() })
const tokens = z.array(displayTokenSchema)

/**
 * `allowTaskGrant` is left out of the connector and browser members on purpose: listing it would
 * store it.
 */
const parsedActionSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('command'),
    command: displayTokenSchema,
    argvTokens: tokens,
    resolvedPaths: tokens,
    cwd: displayTokenSchema,
    sandboxed: z.boolean(),
    networkAllowed: z.boolean(),
    networkRequested: z.boolean(),
    reversible: z.literal(false),
  }),
  z.object({
    kind: z.literal('fileChange'),
    paths: tokens,
    diffStat: z.object({ added: z.number(), removed: z.number() }),
    deferredExecutionPaths: tokens,
    patchPreview: z.string(),
    reversible: z.boolean(),
  }),
  z.object({
    kind: z.literal('connector'),
    connector: displayTokenSchema,
    operation: displayTokenSchema,
    inputSummary: displayTokenSchema,
  }),
  z.object({
    kind: z.literal('browser'),
    action: displayTokenSchema,
    origin: displayTokenSchema,
    tabId: displayTokenSchema,
    inputSummary: displayTokenSchema,
  }),
])

/**
 * An approval card as it is kept until the person answers. What offers trust beyond the one action is left
 * out: a card shown again after a relaunch allows that action and no more.
 */
export const heldEffectPayloadSchema = z.object({
  v: z.literal(1),
  presented: z.object({
    requestId: z.string(),
    kind: z.enum(HELD_KINDS),
    threadId: z.string(),
    turnId: z.string(),
    callId: z.string(),
    rung: z.literal([0, 1, 2, 3]),
    policyReason: z.string(),
    guardian: z
      .object({ risk: z.enum(['low', 'medium', 'high']), rationale: z.string(), cached: z.boolean() })
      .nullable(),
    fingerprint: z.string(),
    action: parsedActionSchema,
    destructive: z.boolean(),
    confirmationPhrase: z.string().nullable(),
    presentedAt: z.number(),
    acceptDecisionsAfter: z.number(),
    expiresAt: z.number(),
    counters: z.object({
      session: z.number(),
      lastFiveMinutes: z.number(),
      lastHour: z.number(),
      hardStopThreshold: z.number(),
    }),
    held: z.boolean().optional(),
  }),
})

/**
 * Only connector and browser actions have an `inputSummary`, so its presence picks out those that
 * get `allowTaskGrant` back, as false.
 */
export function fromStoredCard({ presented }: z.infer<typeof heldEffectPayloadSchema>): PresentedApproval {
  const { action } = presented
  return {
    ...presented,
    action: 'inputSummary' in action ? { ...action, allowTaskGrant: false } : action,
    grantOffer: null,
    held: true,
  }
}
