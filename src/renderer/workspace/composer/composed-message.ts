import {
  type ArtifactRef,
  MAX_MESSAGE_CHARS,
  MAX_MESSAGE_PARTS,
  type MessagePart,
  messageText,
} from '../../../shared/tasks/message-parts.ts'
import { COPY } from '../../foundation/copy/index.ts'

/** A message as it stands in the composer. */
export interface ComposedMessage {
  text: string
  attachments: readonly ArtifactRef[]
}

export function partsOf({ text, attachments }: ComposedMessage): MessagePart[] {
  const files = attachments.map((artifact): MessagePart => ({ v: 1, type: 'artifact', artifact }))
  return text ? [{ v: 1, type: 'text', text }, ...files] : files
}

export const composedFrom = (parts: readonly MessagePart[]): ComposedMessage => ({
  text: messageText(parts),
  attachments: parts.flatMap(part => (part.type === 'artifact' ? [part.artifact] : [])),
})

/** Why a message is too much to be sent; undefined when it is not. */
export function excessOf({ text, attachments }: ComposedMessage): string | undefined {
  if (text.length > MAX_MESSAGE_CHARS) return COPY.conversation.tooLong(MAX_MESSAGE_CHARS)
  const room = text ? MAX_MESSAGE_PARTS - 1 : MAX_MESSAGE_PARTS
  return attachments.length > room ? COPY.attachments.tooMany(room) : undefined
}
