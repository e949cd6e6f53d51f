import { inflateSync } from 'node:zlib'

/** Bounds the time that a file made to unpack into gigabytes can take. */
const MAX_UNPACKED_BYTES = 32 * 1024 * 1024

/** At least one. Many programs pack the entries of a file's pages, with others, into compressed object streams. */
export function countPdfPages(pdf: Buffer): number {
  const text = pdf.toString('latin1')
  let pages = pagesIn(text)
  let left = MAX_UNPACKED_BYTES
  try {
    for (const { index, 0: head } of text.matchAll(/\/Type\s*\/ObjStm\b.{0,200}?\bstream\r?\n/gs)) {
      const objects = inflateSync(pdf.subarray(index + head.length), { maxOutputLength: left })
      left -= objects.length
      pages += pagesIn(objects.toString('latin1'))
    }
  } catch {
    // Too large or damaged: an estimate can do with the pages found so far.
  }
  return Math.max(1, pages)
}

const pagesIn = (text: string): number => text.match(/\/Type\s*\/Page\b/g)?.length ?? 0
