import { type Fields, fieldsOf, filledOrNull, listOf } from './answer-fields.ts'
import { textOfHtml } from './html-text.ts'

interface UnreadPart {
  part: Fields
  /** Once there are more texts than this, another form of the part has been read. */
  skipAfter: number
}

/**
 * The words of all parts of a message, in their order, with an empty line between them. The parts of a
 * "multipart/alternative" are forms of one text: the plain one is read, or where that is blank the first with words.
 */
export function textOfMessage(message: unknown): string {
  const texts: string[] = []
  // Not recursive, since a hostile mail may nest its parts very deeply.
  const unread: UnreadPart[] = [{ part: fieldsOf(message), skipAfter: Infinity }]
  for (let next = unread.pop(); next; next = unread.pop()) {
    const { part, skipAfter } = next
    if (texts.length > skipAfter) continue
    if (part.mimeType === 'message/rfc822') texts.push('Attached mail:')
    const words = ownWords(part)
    if (words) texts.push(words)

    const parts = listOf(part.parts).map(fieldsOf)
    const isAlternative = part.mimeType === 'multipart/alternative'
    if (isAlternative) parts.sort((a, b) => Number(isPlain(b)) - Number(isPlain(a)))
    const limit = isAlternative ? texts.length : Infinity
    for (const child of parts.reverse()) unread.push({ part: child, skipAfter: limit })
  }
  return texts.join('\n\n')
}

function ownWords(part: Fields): string {
  const data = filledOrNull(fieldsOf(part.body).data)
  if (!data) return ''
  const text = Buffer.from(data, 'base64url').toString()
  if (isPlain(part)) return text.trim()
  return part.mimeType === 'text/html' ? textOfHtml(text) : ''
}

const isPlain = ({ mimeType }: Fields): boolean => !mimeType || mimeType === 'text/plain'
