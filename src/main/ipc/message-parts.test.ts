/*
 * Compares two schemas for the same message parts: the one for stored parts, which takes the
 * runtime's kinds too, and the one for what the interface sends, which is narrower. A single valid
 * artifact serves as the base, and each case changes one field of it, so a refusal can be laid to
 * that field.
 */
import { expect, test } from 'vitest'
import type { MessagePart } from '../../shared/tasks/message-parts.ts'
import { messagePartsSchema } from '../db/tasks/stored-message-parts.ts'
import { MessagePartSchema } from './input-schemas.ts'

/**
 * The size is exactly 10 * 1024 * 1024, the largest that the interface's schema takes; one byte
 * more must fail.
 */
const artifact = {
  id: '0197f2a0-0000-7000-8000-000000000000',
  name: 'notes.md',
  mime: 'text/markdown',
  bytes: 10_485_760,
  sha256: 'a'.repeat(64),
  kind: 'attachment',
  format: 'markdown',
} as const
const file = (change: object) => ({ v: 1, type: 'artifact', artifact: { ...artifact, ...change } })

test('the databases keep every kind of part as it is', () => {
  const parts: MessagePart[] = [
    { v: 1, type: 'text', text: 'x', origin: 'mission' },
    { v: 1, type: 'image', path: '/a.png', mime: 'image/png', width: 1 },
    { v: 1, type: 'file', path: '/a', name: 'a', bytes: 1 },
    { v: 1, type: 'artifact', artifact: { ...artifact, id: 'any' } },
    { v: 1, type: 'citation', citation: { title: 't', url: 'u' } },
    { v: 1, type: 'ref', refType: 'person', id: 'p', label: 'Ada' },
  ]
  expect(messagePartsSchema.parse(parts)).toEqual(parts)
  // Being lenient about ids does not extend to the version or the artifact format: both are still
  // checked on stored parts.
  expect(messagePartsSchema.safeParse([{ v: 2, type: 'text', text: 'x' }]).success).toBe(false)
  expect(messagePartsSchema.safeParse([file({ format: 'docx' })]).success).toBe(false)
})

test.each([
  ['a text at its limit', { v: 1, type: 'text', text: 'x'.repeat(200_000) }, true],
  ['a longer text', { v: 1, type: 'text', text: 'x'.repeat(200_001) }, false],
  ['another version', { v: 2, type: 'text', text: 'x' }, false],
  ['a file at its limit', file({}), true],
  ['a larger file', file({ bytes: 10_485_761 }), false],
  ['half a byte', file({ bytes: 0.5 }), false],
  ['a digest in capitals', file({ sha256: 'A'.repeat(64) }), false],
  ['a file without a true id', file({ id: 'any' }), false],
  ['a part that only the runtime writes', { v: 1, type: 'file', path: '/a', name: 'a', bytes: 1 }, false],
])('as part of a message from the person: %s', (_name, part, passes) => {
  expect(MessagePartSchema.safeParse(part).success).toBe(passes)
})

// Parsing succeeds and drops the unknown field instead of refusing it, so the check is on the
// parsed value, not on success.
test('the person cannot write in the name of the runtime', () => {
  const sent = MessagePartSchema.parse({ v: 1, type: 'text', text: 'x', origin: 'mission' })
  expect(sent).toEqual({ v: 1, type: 'text', text: 'x' })
})
