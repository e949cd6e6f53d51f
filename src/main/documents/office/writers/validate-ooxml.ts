/*
 * Checks a finished Office file before it is handed on, and reports its size and contents. The
 * cheap tests come first: length, signature, then the names and declared sizes in the ZIP
 * directory. Only after that are the required parts read and searched for their markers, and
 * slides or sheets counted. Every refusal leaves as an OfficeGenerationError with the code
 * 'invalid_ooxml'.
 */
import { isUtf8 } from 'node:buffer'
import { OFFICE_MIME_TYPES, type OfficeFormat } from '../../artifacts/artifact-record.ts'
import { readZip, type ZipEntry } from '../../zip/zip-reader.ts'
import { OfficeGenerationError } from '../office-error.ts'

const MIN_OOXML_BYTES = 512
const MAX_ZIP_ENTRIES = 5000
const MAX_UNCOMPRESSED_BYTES = 100 * 1024 * 1024

const CONTENT_TYPES = '[Content_Types].xml'
const RELATIONSHIPS = '_rels/.rels'

/**
 * `rootMarker` must occur in `rootPart`. The `otherParts` have to be present and readable, but
 * their text is not looked at.
 */
interface PackageLayout {
  rootPart: string
  rootMarker: string
  otherParts: string[]
  /** The parts of which there is one for each slide or sheet. */
  collection?: { name: RegExp; reportedAs: 'slideCount' | 'sheetCount'; refusal: string }
}

const OOXML_CONFIG: Record<OfficeFormat, PackageLayout> = {
  docx: { rootPart: 'word/document.xml', rootMarker: '<w:document', otherParts: [] },
  pptx: {
    rootPart: 'ppt/presentation.xml',
    rootMarker: '<p:presentation',
    otherParts: ['ppt/_rels/presentation.xml.rels'],
    collection: {
      name: /^ppt\/slides\/slide\d+\.xml$/,
      reportedAs: 'slideCount',
      refusal: 'Generated PowerPoint has an invalid slide collection.',
    },
  },
  xlsx: {
    rootPart: 'xl/workbook.xml',
    rootMarker: '<workbook',
    otherParts: ['xl/_rels/workbook.xml.rels'],
    collection: {
      name: /^xl\/worksheets\/sheet\d+\.xml$/,
      reportedAs: 'sheetCount',
      refusal: 'Generated Excel workbook has an invalid worksheet collection.',
    },
  },
}

export interface OoxmlReport {
  format: OfficeFormat
  mimeType: string
  size: number
  entryCount: number
  requiredEntries: string[]
  slideCount?: number
  sheetCount?: number
}

/** Checks the frame of a package: its entries, and a marker in each main part. It parses no XML. */
export function validateOoxml(
  bytes: Uint8Array,
  format: OfficeFormat,
  maxBytes: number,
  expectedCount?: number,
): OoxmlReport {
  const { rootPart, rootMarker, otherParts, collection } = OOXML_CONFIG[format]
  const mimeType = OFFICE_MIME_TYPES[format]
  const file = `Generated ${format.toUpperCase()}`
  const size = bytes.length
  // Comes before the signature test, so that one can count on two bytes being there.
  if (size < MIN_OOXML_BYTES || size > maxBytes)
    refuse(`${file} must be between ${MIN_OOXML_BYTES} bytes and ${maxBytes} bytes.`)
  if (String.fromCharCode(...bytes.subarray(0, 2)) !== 'PK') refuse(`${file} is not an OOXML ZIP package.`)

  // Wraps the reading alone. checkedEntries is called outside it, since its own refusals would
  // otherwise be caught and reported as a corrupt ZIP.
  const unlessCorrupt = <T>(read: () => T): T => {
    try {
      return read()
    } catch (cause) {
      return refuse(`${file} ZIP package is corrupt.`, { cause })
    }
  }
  const entries = checkedEntries(unlessCorrupt(() => readZip(bytes)))
  const requiredEntries = [CONTENT_TYPES, RELATIONSHIPS, rootPart, ...otherParts]
  // An absent part gives undefined here and is named just below. One that is present but cannot be
  // read is refused at once as corrupt.
  const parts = new Map(requiredEntries.map(name => [name, unlessCorrupt(() => entries.get(name)?.read())]))
  const missing = requiredEntries.find(name => !entries.has(name))
  if (missing) refuse(`${file} is missing ${missing}.`)

  // Searches the bytes for the marker as plain text, so a part that contains it passes even if its
  // XML is broken further on.
  const holds = (name: string, marker: string) => {
    const part = parts.get(name) ?? refuse(`Generated Office package is missing ${name}.`)
    if (!isUtf8(part)) refuse(`Generated Office package contains invalid XML in ${name}.`)
    return part.includes(marker)
  }
  // For a deck the marker ends in "presentationml.presentation.main+xml", so a package of another
  // format fails here.
  if (!holds(CONTENT_TYPES, `${mimeType}.main+xml`)) refuse(`${file} has the wrong OOXML content type.`)
  if (!holds(RELATIONSHIPS, '/officeDocument')) refuse(`${file} has no main document relationship.`)
  if (!holds(rootPart, rootMarker)) refuse(`${file} has an invalid main document part.`)

  const report = { format, mimeType, size, entryCount: entries.size, requiredEntries }
  // A Word document has nothing to count, and `expectedCount` is ignored for it.
  if (!collection) return report
  const count = [...entries.keys()].filter(name => collection.name.test(name)).length
  // Without an expected count any number but zero passes. With 1 expected, a deck of two slides is
  // refused.
  if (count === 0 || count !== (expectedCount ?? count)) refuse(collection.refusal)
  return { ...report, [collection.reportedAs]: count }
}

/** Judges by what the directory declares, before anything is inflated. */
function checkedEntries(entries: ZipEntry[]): Map<string, ZipEntry> {
  const byName = new Map<string, ZipEntry>()
  let declaredBytes = 0
  for (const entry of entries) {
    if (!isSafeEntry(entry.name)) refuse('Generated Office package contains an unsafe ZIP entry.')
    // A map keeps one entry per name, so a second one would silently replace the first.
    if (byName.has(entry.name)) refuse('Generated Office package contains a duplicate ZIP entry.')
    byName.set(entry.name, entry)
    declaredBytes += entry.size
    // Tested after each entry, so the loop ends at the first one over a limit. Exactly 5000
    // entries still pass.
    if (byName.size > MAX_ZIP_ENTRIES || declaredBytes > MAX_UNCOMPRESSED_BYTES)
      refuse('Generated Office package is unexpectedly large or complex.')
  }
  return byName
}

/**
 * Refuses an empty name, a leading slash, any backslash or NUL, and '..' as a whole path segment:
 * "ppt/../x" fails, "a..b" passes.
 */
const isSafeEntry = (name: string): boolean =>
  name !== '' && !/^\/|[\\\0]/.test(name) && !name.split('/').includes('..')

/**
 * Typed `never`, so it can stand after `??` and the compiler knows that nothing follows a refusal.
 */
function refuse(message: string, options?: ErrorOptions): never {
  throw new OfficeGenerationError('invalid_ooxml', message, options)
}
