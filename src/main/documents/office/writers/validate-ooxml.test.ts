/*
 * Builds a tiny deck in memory, damages it in one way per case, and expects validateOoxml to
 * refuse it with the sentence for that damage. The undamaged deck has just the parts that the
 * validator asks for and one slide, which is also the count it is told to expect.
 */
import { zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { validateOoxml } from './validate-ooxml.ts'

const DECK = {
  '[Content_Types].xml': 'application/vnd.openxmlformats-officedocument.presentationml.presentation.main+xml',
  '_rels/.rels': '/officeDocument',
  'ppt/presentation.xml': '<p:presentation/>',
  'ppt/_rels/presentation.xml.rels': '',
  'ppt/slides/slide1.xml': '',
}

function deck(changes: Record<string, string> = {}): Buffer {
  // Latin-1 writes one byte per character, so '\xff' becomes a byte that is not valid UTF-8.
  const parts = Object.entries({ ...DECK, ...changes }).map(([name, text]) => [
    name,
    Buffer.from(text, 'latin1'),
  ])
  return Buffer.from(zipSync(Object.fromEntries(parts), { level: 0 }))
}

/**
 * Both names must have the same length, or the offsets stored in the ZIP would no longer fit.
 */
const renamed = (zip: Buffer, from: string, to: string) =>
  Buffer.from(zip.toString('latin1').replaceAll(from, to), 'latin1')

function declaring(bytes: number): Buffer {
  const zip = deck()
  // Offset 24 of a directory record holds the uncompressed size. The last entry thus claims 101
  // MiB without containing them.
  zip.writeUInt32LE(bytes, zip.lastIndexOf('PK\x01\x02') + 24)
  return zip
}

test('a sound package is reported with its slides', () => {
  expect(validateOoxml(deck(), 'pptx', 1e6, 1)).toMatchObject({ entryCount: 5, slideCount: 1 })
})

test.each([
  ['must be between 512 bytes and 1000000 bytes', deck().subarray(0, 511)],
  ['is not an OOXML ZIP package', Buffer.alloc(600)],
  ['ZIP package is corrupt', deck().subarray(0, 600)],
  ['an unsafe ZIP entry', deck({ 'ppt/../x': '' })],
  ['a duplicate ZIP entry', renamed(deck({ 'ppt/slides/slide2.xml': '' }), 'slide2', 'slide1')],
  ['unexpectedly large or complex', declaring(101 * 1024 * 1024)],
  ['PPTX is missing _rels/.rels', renamed(deck(), '_rels/.rels', '_rels/.else')],
  ['invalid XML in _rels/.rels', deck({ '_rels/.rels': '\xff' })],
  ['the wrong OOXML content type', deck({ '[Content_Types].xml': 'text/plain' })],
  ['no main document relationship', deck({ '_rels/.rels': '' })],
  ['an invalid main document part', deck({ 'ppt/presentation.xml': '<workbook/>' })],
  ['an invalid slide collection', deck({ 'ppt/slides/slide2.xml': '' })],
])('a package is refused: %s', (sentence, bytes) => {
  expect(() => validateOoxml(bytes, 'pptx', 1e6, 1)).toThrow(sentence)
})
