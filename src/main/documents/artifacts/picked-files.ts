/*
 * Turns the paths of picked files into named, typed contents that can be stored as attachments.
 * Files are taken one after another: each is checked on disk, opened, checked again and read, and
 * its size is added to a total for the message. An Office file is then replaced by its extracted
 * text, while any other gets its type from its first bytes or, if it is UTF-8 text, from its
 * extension. The results keep the order of the paths.
 */
import { isUtf8 } from 'node:buffer'
import { lstat, open } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { ArtifactFormat } from '../../../shared/tasks/message-parts.ts'
import { officeTextOf } from '../extraction/office-text-of.ts'
import { errorCode, fileIdentity, READ_UNTRUSTED } from '../file-access.ts'
import { MAX_FILE_BYTES, MAX_MESSAGE_BYTES } from './artifact-limits.ts'
import { safeName } from './file-names.ts'

interface FileType {
  mime: string
  format: ArtifactFormat
}

export interface NamedContent extends FileType {
  name: string
  content: Uint8Array
}

/** How a file begins, read as Latin-1. */
const SIGNATURES: [RegExp, FileType][] = [
  [/^%PDF-/, { mime: 'application/pdf', format: 'pdf' }],
  [/^\xff\xd8\xff/, { mime: 'image/jpeg', format: 'image' }],
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the signature holds one
  [/^\x89PNG\r\n\x1a\n/, { mime: 'image/png', format: 'image' }],
  [/^GIF8[79]a/, { mime: 'image/gif', format: 'image' }],
  [/^RIFF.{4}WEBP/s, { mime: 'image/webp', format: 'image' }],
]

const CODE_EXTENSIONS =
  '.ts .tsx .js .jsx .py .rb .go .rs .java .c .h .cpp .css .html .xml .yaml .yml .toml .sh .sql'.split(' ')
/**
 * Looked up with a lower-case extension, dot included, so new keys must be written that way. An
 * extension that is not listed gives `text`.
 */
const TEXT_FORMATS = new Map<string, ArtifactFormat>([
  ['.md', 'markdown'],
  ['.mdx', 'markdown'],
  ['.csv', 'csv'],
  ['.json', 'json'],
  ...CODE_EXTENSIONS.map(extension => [extension, 'code'] as const),
])

/** What is to be stored of each file, an Office file being its text. One file that is refused fails them all. */
export async function readAttachments(paths: readonly string[]): Promise<NamedContent[]> {
  const attachments: NamedContent[] = []
  let total = 0
  for (const path of paths) {
    // An error with a system code is reworded and kept as the cause; the messages that
    // `readPickedFile` throws itself carry no code and pass unchanged.
    const bytes = await readPickedFile(path).catch(error => {
      throw errorCode(error) ? new Error(unreadable(basename(path), error), { cause: error }) : error
    })
    // Counts the bytes as read, not the text extracted from them, and stops before the extraction.
    // Files of 10, 10 and 6 MiB fail at the third, with 26 MiB.
    total += bytes.length
    if (total > MAX_MESSAGE_BYTES) throw new Error('Attachments are limited to 25 MiB per message.')
    const name = safeName(basename(path))
    const text = await officeTextOf(name, bytes)
    attachments.push(
      text === undefined
        ? { name, ...detectSupported(name, bytes), content: bytes }
        : { name, mime: 'text/plain', format: 'text', content: Buffer.from(text) },
    )
  }
  return attachments
}

/** The system's own words would name a path and a system call. */
function unreadable(name: string, error: unknown): string {
  switch (errorCode(error)) {
    case 'ENOENT':
      return `${name} is no longer there.`
    case 'EACCES':
    case 'EPERM':
      return `You have no permission to read ${name}.`
    default:
      return `${name} could not be read.`
  }
}

async function readPickedFile(path: string): Promise<Buffer> {
  const name = basename(path)
  // `lstat` does not follow a symbolic link, so a link is refused as not being a regular file,
  // even if it points at one.
  const checked = await lstat(path)
  if (!checked.isFile()) {
    const advice = checked.isDirectory() ? ' To work in a folder, choose it with “Folder” in a new task.' : ''
    throw new Error(`${name} is not a regular file.${advice}`)
  }
  if (checked.size > MAX_FILE_BYTES) throw new Error(`${name} is larger than 10 MiB.`)
  const file = await open(path, READ_UNTRUSTED)
  try {
    // The path may name another file by now, or the file may have grown. The open handle is
    // therefore compared with what was checked, and the reading goes through that same handle.
    const opened = await file.stat()
    if (fileIdentity(opened) !== fileIdentity(checked) || opened.size > MAX_FILE_BYTES) {
      throw new Error(`${name} changed while it was being attached.`)
    }
    // The `await` matters: without it `finally` would start closing the file before the reading is
    // done.
    return await file.readFile()
  } finally {
    await file.close()
  }
}

/** The bytes decide first: a picture is a picture whatever it is called. */
function detectSupported(name: string, bytes: Buffer): FileType {
  // Latin-1 gives one character per byte, so the patterns can match bytes such as `\x89`. Twelve
  // are enough for the longest signature, WebP: 4 for "RIFF", 4 of any value and 4 for "WEBP".
  const beginning = bytes.toString('latin1', 0, 12)
  const [, type] = SIGNATURES.find(([signature]) => signature.test(beginning)) ?? []
  if (type) return type
  if (!isUtf8(bytes))
    throw new Error(
      `${name} is not a supported UTF-8 text, PDF, JPEG, PNG, WebP, or GIF file. Save it as one of these, or as a Word, Excel or PowerPoint file.`,
    )
  // The model's provider refuses a request with a document that has no text.
  if (!bytes.toString().trim()) throw new Error(`${name} is empty.`)
  return { mime: 'text/plain', format: TEXT_FORMATS.get(extname(name).toLowerCase()) ?? 'text' }
}
