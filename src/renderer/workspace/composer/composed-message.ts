import type { ArtifactRef, MessagePart } from '../../../shared/tasks/message-parts.ts'
import { messageText } from '../../../shared/tasks/message-parts.ts'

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
