import { type Fields, fieldsOf, filledOrNull, listOf } from './answer-fields.ts'
import { textOfHtml } from './html-text.ts'

/** The words of all parts of a message, in their order, with an empty line between them. */
export const textOfMessage = (message: unknown): string => textsOf(fieldsOf(message)).join('\n\n')

/**
 * The names of all files in a message. Apple Mail puts a file into only one form of the text, which may be the one that
 * is not read.
 */
export function fileNamesOf(message: unknown): string[] {
  const { filename, parts } = fieldsOf(message)
  const name = filledOrNull(filename)
  return [...(name ? [name] : []), ...listOf(parts).flatMap(fileNamesOf)]
}

function textsOf(part: Fields): string[] {
  const parts = listOf(part.parts).map(fieldsOf)
  if (part.mimeType === 'multipart/alternative') return textsOfOneForm(parts)
  const words = ownWords(part)
  const texts = [...(words ? [words] : []), ...parts.flatMap(textsOf)]
  return part.mimeType === 'message/rfc822' ? ['Attached mail:', ...texts] : texts
}

/** Of several forms of one text, the plain one is read, or where that is blank the first with words. */
function textsOfOneForm(forms: Fields[]): string[] {
  for (const form of forms.sort((a, b) => Number(isPlain(b)) - Number(isPlain(a)))) {
    const texts = textsOf(form)
    if (texts.length > 0) return texts
  }
  return []
}

function ownWords(part: Fields): string {
  const data = filledOrNull(fieldsOf(part.body).data)
  if (!data) return ''
  const text = Buffer.from(data, 'base64url').toString()
  if (isPlain(part)) return text.trim()
  return part.mimeType === 'text/html' ? textOfHtml(text) : ''
}

const isPlain = ({ mimeType }: Fields): boolean => !mimeType || mimeType === 'text/plain'
