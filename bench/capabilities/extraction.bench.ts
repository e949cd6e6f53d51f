/*
 * Compares extracting the text of Office files with merely inflating and decoding their main XML
 * part. For a document, a slide and a sheet it builds one large part from numbered pieces, packs
 * it and times both ways on the same bytes. The pieces depend on nothing but their number, so
 * every run reads the same input.
 */
import { inflateRawSync } from 'node:zlib'
import { extractOfficeText } from '../../src/main/documents/extraction/extract-office-text.ts'
import { officeFile } from '../../src/main/documents/extraction/office-files.fixture.ts'
import { compare, timed } from '../runner.ts'

/** Some 6 MB of XML, in the proportions of markup and words that Office programs write. */
const repeated = (count: number, piece: (n: number) => string) =>
  Array.from({ length: count }, (_, n) => piece(n)).join('')
/**
 * The multiplication spreads neighbouring numbers apart, so the words vary and do not compress
 * like plain repetition. The umlaut takes two bytes in UTF-8, so the text is not pure ASCII.
 */
const words = (n: number) => `Wörd ${(n * 2654435761).toString(36)} of many`

const run = (n: number) =>
  `<w:r w:rsidR="00${n}"><w:rPr><w:rFonts w:ascii="Calibri" w:hAnsi="Calibri"/><w:sz w:val="22"/><w:lang w:val="en-GB"/></w:rPr><w:t xml:space="preserve">${words(n)}</w:t></w:r>`
const paragraph = (n: number) =>
  `<w:p w14:paraId="${n}"><w:pPr><w:pStyle w:val="Normal"/><w:spacing w:after="160"/></w:pPr>${run(n)}${run(-n)}</w:p>`
const shape = (n: number) =>
  `<p:sp><p:nvSpPr><p:cNvPr id="${n}" name="Text ${n}"/><p:cNvSpPr/><p:nvPr><p:ph idx="1"/></p:nvPr></p:nvSpPr><p:spPr><a:xfrm><a:off x="${n * 7}" y="${n * 13}"/><a:ext cx="8229600" cy="1143000"/></a:xfrm></p:spPr><p:txBody><a:bodyPr/><a:p><a:r><a:rPr lang="en-GB"/><a:t>${words(n)}</a:t></a:r></a:p></p:txBody></p:sp>`
const row = (n: number) =>
  `<row r="${n}" spans="1:8">${repeated(8, column => `<c r="${'ABCDEFGH'[column]}${n}" s="1"><v>${((n * 7919 + column) % 100_003) / 100}</v></c>`)}</row>`

for (const [kind, part, xml] of [
  ['word', 'word/document.xml', repeated(13_000, paragraph)],
  ['slides', 'ppt/slides/slide1.xml', repeated(18_000, shape)],
  ['sheet', 'xl/worksheets/sheet1.xml', repeated(18_000, row)],
] as const) {
  const file = officeFile({ [part]: xml })
  // In a ZIP file the first entry's data follows a header of 30 bytes and the name, here without
  // extra fields: 'word/document.xml' has 17 characters, so its data begins at 47. The archive's
  // remaining bytes may stay, as inflating stops where the stream ends.
  const stream = file.subarray(30 + part.length)
  await compare({
    what: `the text of ${(xml.length / 1e6).toFixed(1)} MB of ${part}, against inflating and decoding it`,
    ours: () => timed(() => extractOfficeText(file, kind)),
    baseline: () => timed(() => inflateRawSync(stream).toString()),
    target: { times: 6 },
  })
}
