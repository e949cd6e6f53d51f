/*
 * Names the kind of a file by the extension of its path.
 */
import { basename } from '../../../foundation/format/index.ts'

/**
 * Extensions are in lower case and compared as whole words, so "doc" does not match within "docm".
 */
const KIND_LABELS: [label: string, extensions: string][] = [
  ['Word document', 'doc docx docm odt rtf'],
  ['Presentation', 'ppt pptx pptm odp key'],
  ['Spreadsheet', 'xls xlsx xlsm ods csv tsv'],
  ['PDF document', 'pdf'],
  ['Audio file', 'aac aif aifc aiff flac m4a mp3 oga ogg opus wav weba'],
  ['Video file', 'avi m4v mkv mov mp4 mpeg mpg ogv webm'],
]

/** A name such as ".env" has none. */
function extensionOf(path: string): string {
  const name = basename(path)
  const dot = name.lastIndexOf('.')
  // A dot at 0 or none at all (-1) gives no extension; "a.tar.GZ" gives "gz".
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : ''
}

export function kindLabelFor(path: string): string {
  const extension = extensionOf(path)
  if (!extension) return 'Choose a local document'
  const known = KIND_LABELS.find(([, extensions]) => extensions.split(' ').includes(extension))
  // An extension outside the table names itself: "notes.md" is an "MD file".
  return known?.[0] ?? `${extension.toUpperCase()} file`
}
