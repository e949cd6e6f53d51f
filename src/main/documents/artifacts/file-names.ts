import { extname } from 'node:path'
import type { ArtifactFormat } from '../../../shared/tasks/message-parts.ts'

const MAX_NAME_LENGTH = 255
const EXTENSIONS: Partial<Record<ArtifactFormat, string>> = { markdown: 'md', mermaid: 'mmd' }

/** A Mac limits a name in characters, Linux in bytes. */
const lengthOf = (text: string): number =>
  process.platform === 'darwin' ? text.length : Buffer.byteLength(text)

/** `stem` and `ending` as one name that the file system takes: the stem is shortened, by whole characters. */
export function fitFileName(stem: string, ending = ''): string {
  let room = MAX_NAME_LENGTH - lengthOf(ending)
  let kept = ''
  for (const character of stem) {
    room -= lengthOf(character)
    if (room < 0) break
    kept += character
  }
  return kept + ending
}

/** A name that can be shown, and that names a file inside whatever folder it is joined to. */
export function safeName(name: string): string {
  // The last two ranges change the direction of writing, so that "fdp.html" can read "lmth.pdf".
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is replaced
  const forbidden = /[\x00-\x1f\x7f/\\\u202a-\u202e\u2066-\u2069]/g
  const cleaned = name.normalize('NFC').replace(forbidden, '_').trim()
  return ['', '.', '..'].includes(cleaned) ? 'artifact' : fitFileName(cleaned)
}

/** No extension is "2026" in "Plan 27.12.2026", nor " Ada" in "For Dr. Ada". */
const EXTENSION = /(?<=.)\.(?:[a-z]\w*)?$/i

/** The name that the agent asked for, with the format's extension in place of any other. */
export function generatedFileName(requested: string, format: ArtifactFormat): string {
  const extension = `.${EXTENSIONS[format] ?? format}`
  const name = safeName(requested.trim())
  return name.toLowerCase().endsWith(extension)
    ? name
    : fitFileName(name.replace(EXTENSION, '').trim() || 'artifact', extension)
}

export const stemOf = (name: string): string => name.slice(0, name.length - extname(name).length)
