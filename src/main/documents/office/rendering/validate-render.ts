/** A converter may end well and still leave nothing usable, so its files are judged by their sizes and markers. */

import { createReadStream } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { OfficeGenerationError } from '../office-error.ts'

const PDF_TAIL_BYTES = 1024
const PNG_SIGNATURE = '\x89PNG\r\n\x1a\n'
/**
 * The signature takes 8 bytes, the length and type of the first chunk 4 each, then width and
 * height 4 each: 24 in all.
 */
const PNG_HEADER_BYTES = 24

export interface PdfReport {
  path: string
  size: number
}

export interface PageReport {
  /** From 1. */
  page: number
  path: string
  size: number
  width: number
  height: number
}

/**
 * Checks the size first, so that neither a missing file, which counts as 0, nor an oversized one
 * is opened. After that only both ends are read, however long the PDF is.
 */
export async function validatePdf(path: string, maxBytes: number): Promise<PdfReport> {
  const size = await sizeOfFile(path)
  if (size < 8 || size > maxBytes) throw badPdf('LibreOffice did not produce a valid, bounded PDF.')
  const head = await readRange(path, 0, 5)
  // Of 3000 bytes this reads 1976 to 2999. A file shorter than the tail is read whole, since the
  // start cannot fall below 0.
  const tail = await readRange(path, Math.max(0, size - PDF_TAIL_BYTES), size)
  if (head.toString() !== '%PDF-' || !tail.includes('%%EOF'))
    throw badPdf('LibreOffice produced a malformed PDF.')
  return { path, size }
}

/** LibreOffice writes the dictionary of each page uncompressed, at the start of a line. A missing file counts 0. */
export async function countPdfPages(path: string): Promise<number> {
  if ((await sizeOfFile(path)) === 0) return 0
  let count = 0
  let unfinishedLine = ''
  for await (const chunk of createReadStream(path, 'latin1')) {
    const lines = `${unfinishedLine}${chunk}`.split('\n')
    // A chunk may end in the middle of a line. The piece is held back and put before the next
    // chunk, or a page entry cut in two would be missed.
    unfinishedLine = lines.pop() ?? ''
    // The `\b` keeps out the nodes of the page tree: "<</Type/Page/Parent" counts, "<</Type/Pages"
    // does not.
    count += lines.filter(line => /^(<<)?\s*\/Type\s*\/Page\b/.test(line)).length
  }
  return count
}

/**
 * Sorts by number, as by name "page-10.png" would come before "page-2.png". Zeros in front do not
 * matter. Pages 1 and 3 without 2 are refused, and so is a number that occurs twice. An empty
 * folder gives an empty list, which `validatePngPages` refuses.
 */
export async function orderedRasterPaths(folder: string): Promise<string[]> {
  const images = (await readdir(folder, { withFileTypes: true }))
    .filter(entry => entry.isFile() && /^page-\d+\.png$/.test(entry.name))
    .map(({ name }) => ({ path: join(folder, name), page: Number(name.replace(/\D/g, '')) }))
    .sort((a, b) => a.page - b.page)
  if (images.some(({ page }, index) => page !== index + 1))
    throw badPages('PDF rasterization produced a non-contiguous page set.')
  return images.map(({ path }) => path)
}

/**
 * `maxBytes` holds for each image alone, not for their sum. The paths must come in page order
 * without gaps, because the page number is taken from the position in the list.
 */
export async function validatePngPages(paths: readonly string[], maxBytes: number): Promise<PageReport[]> {
  if (paths.length === 0) throw badPages('PDF rasterization produced no page images.')
  const pages: PageReport[] = []
  for (const path of paths) {
    const size = await sizeOfFile(path)
    if (size < PNG_HEADER_BYTES || size > maxBytes)
      throw badPages('PDF rasterization produced an invalid page image.')
    const header = await readRange(path, 0, PNG_HEADER_BYTES)
    // Decoded as latin1, each byte becomes one character, so the byte 0x89 can be compared as
    // text.
    if (header.toString('latin1', 0, 8) !== PNG_SIGNATURE || header.toString('latin1', 12, 16) !== 'IHDR')
      throw badPages('PDF rasterization produced a malformed PNG.')
    const width = header.readUInt32BE(16)
    const height = header.readUInt32BE(20)
    if ([width, height].some(pixels => pixels < 100 || pixels > 20_000))
      throw badPages('PDF rasterization produced an implausible page size.')
    pages.push({ page: pages.length + 1, path, size, width, height })
  }
  return pages
}

/** 0 for all that is no regular file, also for what is not there. */
async function sizeOfFile(path: string): Promise<number> {
  // `lstat` does not follow links, so a symbolic link counts as 0 too.
  const found = await lstat(path).catch(() => undefined)
  return found?.isFile() ? found.size : 0
}

/**
 * `end` is exclusive here but inclusive in `createReadStream`, hence the minus one: 0 to 5 reads
 * five bytes.
 */
const readRange = (path: string, start: number, end: number): Promise<Buffer> =>
  buffer(createReadStream(path, { start, end: end - 1 }))

const badPdf = (message: string) => new OfficeGenerationError('conversion_failed', message)

const badPages = (message: string) => new OfficeGenerationError('rasterization_failed', message)
