import * as z from 'zod'
import { type MessagePart, TEXT_ORIGINS } from '../../../shared/tasks/message-parts.ts'

const v = z.literal(1)

/** A part as the databases keep it. Lengths are not checked again: the procedures bound what the person sends. */
const messagePartSchema: z.ZodType<MessagePart> = z.discriminatedUnion('type', [
  z.object({
    v,
    type: z.literal('text'),
    text: z.string(),
    origin: z.enum(TEXT_ORIGINS).optional(),
    unattended: z.boolean().optional(),
  }),
  z.object({
    v,
    type: z.literal('image'),
    path: z.string(),
    mime: z.string(),
    width: z.number().optional(),
    height: z.number().optional(),
  }),
  z.object({ v, type: z.literal('file'), path: z.string(), name: z.string(), bytes: z.number() }),
  z.object({
    v,
    type: z.literal('artifact'),
    artifact: z.object({
      id: z.string(),
      name: z.string(),
      mime: z.string(),
      bytes: z.number(),
      sha256: z.string(),
      kind: z.enum(['attachment', 'generated']),
      // No office formats: an attached office file is kept as its text.
      format: z.enum(['text', 'markdown', 'csv', 'json', 'mermaid', 'html', 'pdf', 'image', 'code']),
    }),
  }),
  z.object({
    v,
    type: z.literal('citation'),
    citation: z.object({ title: z.string(), url: z.string(), citedText: z.string().optional() }),
  }),
  z.object({
    v,
    type: z.literal('ref'),
    refType: z.enum(['person', 'skill', 'plugin', 'file']),
    id: z.string(),
    label: z.string(),
  }),
])

export const messagePartsSchema = z.array(messagePartSchema)
