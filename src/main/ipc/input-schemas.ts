import * as z from 'zod'
import type { IpcSettings } from '../../shared/settings/settings.ts'
import { ARTIFACT_FORMATS, MAX_MESSAGE_CHARS, type MessagePart } from '../../shared/tasks/message-parts.ts'

/** Every identifier of a task, thread, turn, change set, approval or artifact that the interface sends. */
export const Id = z.uuid()
export const Cursor = z.string().max(256).nullable().default(null)

/** What the interface may choose; the stored settings know one tier and one effort more. */
export const ModelAlias = z.enum(['lite', 'auto', 'pro']) satisfies z.ZodType<IpcSettings['model']['tier']>
export const EffortAlias = z.enum(['low', 'medium', 'high', 'xhigh']) satisfies z.ZodType<
  IpcSettings['model']['effort']
>

const v = z.literal(1)

/**
 * A part of a message that the person sends. Fields without a name here are dropped, so no message of theirs can
 * pass for one of the runtime's own texts.
 */
export const MessagePartSchema = z.discriminatedUnion('type', [
  z.object({ v, type: z.literal('text'), text: z.string().max(MAX_MESSAGE_CHARS) }),
  z.object({
    v,
    type: z.literal('artifact'),
    artifact: z.object({
      id: Id,
      name: z.string().max(255),
      mime: z.string().max(100),
      bytes: z
        .int()
        .min(0)
        .max(10 * 1024 * 1024),
      sha256: z.string().regex(/^[0-9a-f]{64}$/),
      kind: z.enum(['attachment', 'generated']),
      format: z.enum(ARTIFACT_FORMATS),
    }),
  }),
  z.object({
    v,
    type: z.literal('ref'),
    refType: z.enum(['person', 'skill', 'plugin', 'file']),
    id: z.string(),
    label: z.string().max(200),
  }),
]) satisfies z.ZodType<MessagePart>
