import { readZip } from '../zip/zip-reader.ts'

const MAX_XML_ENTRY_BYTES = 8 * 1024 * 1024
const MAX_XML_TOTAL_BYTES = 16 * 1024 * 1024

/** The parts that hold text, or tell how to read it. No other is ever inflated. */
const TEXT_PARTS = [
  /^word\/document\d*\.xml$/,
  /^ppt\/(slides\/slide|notesslides\/notesslide)\d+\.xml$/,
  /^ppt\/slides\/_rels\/slide\d+\.xml\.rels$/,
  /^xl\/(sharedstrings|styles|workbook|worksheets\/sheet\d*)\.xml$/,
]

/** The XML of a package's parts, by their names in lower case, since some programs write "SharedStrings.xml". */
export type OfficePackage = ReadonlyMap<string, string>

export function readOfficePackage(bytes: Uint8Array): OfficePackage {
  const entries = refusingNonZip(bytes, () => readZip(bytes))
    .map(entry => ({ ...entry, name: entry.name.toLowerCase() }))
    .filter(({ name }) => TEXT_PARTS.some(part => part.test(name)))
  const total = entries.reduce((sum, { size }) => sum + size, 0)
  if (total > MAX_XML_TOTAL_BYTES || entries.some(({ size }) => size > MAX_XML_ENTRY_BYTES)) {
    throw new Error('That Office file contains too much document text to read safely.')
  }
  return refusingNonZip(bytes, () => new Map(entries.map(entry => [entry.name, entry.read().toString()])))
}

/** The parts whose names are `prefix`, a number or none, and ".xml", by that number: the tenth follows the ninth. */
export function numberedParts(parts: OfficePackage, prefix: string): { name: string; xml: string }[] {
  return [...parts]
    .filter(([name]) => name.startsWith(prefix))
    .map(([name, xml]) => ({ name, xml, number: Number.parseInt(name.slice(prefix.length), 10) || 0 }))
    .sort((a, b) => a.number - b.number || (a.name < b.name ? -1 : 1))
}

/**
 * A file that is no readable ZIP archive is most often in one of the old binary formats. One with a password looks like
 * those, but holds the encrypted archive under this name.
 */
function refusingNonZip<T>(bytes: Uint8Array, read: () => T): T {
  try {
    return read()
  } catch (cause) {
    const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    const isEncrypted = file.includes('EncryptedPackage', 0, 'utf16le')
    const advice = isEncrypted
      ? 'That Office file is encrypted. Save a copy without a password and attach that.'
      : 'That looks like an older Office file. Re-save it as .docx, .pptx or .xlsx and attach it again.'
    throw new Error(advice, { cause })
  }
}
