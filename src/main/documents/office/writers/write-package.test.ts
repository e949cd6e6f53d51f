/*
 * Packs small specs with the real `writePackage`, unzips the bytes and compares pieces of the XML
 * inside, so that the generators and the check run together. `partsOf` turns a spec into a map
 * from part name to text, and `found` picks the captured pieces out of one part. The first tests
 * take the three formats in turn; then the groups for documents, decks and workbooks follow, with
 * `bodyOf` and `sheetOf` as shortcuts to the part that matters there. Expected widths, sizes and
 * style numbers are exact, so a change to layout constants or to the order of styles shows up
 * here.
 */
import { join } from 'node:path/posix'
import { describe, expect, test } from 'vitest'
import { readZip } from '../../zip/zip-reader.ts'
import type { OfficeSpec, SheetSpec, SlideSpec, SpreadsheetCell, WordBlock } from '../spec/office-spec.ts'
import { writePackage } from './write-package.ts'

/** The text of each part, by its name. */
async function partsOf(spec: OfficeSpec): Promise<Record<string, string>> {
  const { bytes } = await writePackage({ spec, maxBytes: 1e7 })
  return Object.fromEntries(readZip(bytes).map(entry => [entry.name, entry.read().toString()]))
}

/**
 * Gives the first capture group of each match. The pattern needs the flag "g", or `matchAll`
 * throws. A part that is absent counts as empty text, so the result is then an empty list.
 */
const found = (xml: string | undefined, pattern: RegExp) =>
  [...(xml ?? '').matchAll(pattern)].map(match => match[1])

/**
 * Four characters that XML cannot hold, the last of them half a surrogate pair, stand before an
 * emoji that is a whole pair and must survive. The "<" and "&" show that escaping still happens
 * after the replacement.
 */
const awkward = 'a\x0b\x1b\ufffe\ud800😀<&b'
test.each<OfficeSpec>([
  {
    format: 'docx',
    title: awkward,
    author: awkward,
    blocks: [{ type: 'table', headers: [awkward], rows: [] }],
  },
  {
    format: 'pptx',
    subject: awkward,
    slides: [{ title: awkward, bullets: [awkward], speakerNotes: awkward }],
  },
  { format: 'xlsx', sheets: [{ name: awkward, columns: [{ header: awkward }], rows: [[awkward]] }] },
])('what XML forbids becomes spaces in every part of a $format', async spec => {
  // The text is looked for both between tags and inside an attribute, hence ">" or a quote before
  // it. Any four characters are accepted here, so that a wrong replacement is caught and compared
  // below.
  const written = found(Object.values(await partsOf(spec)).join(), /[>"]a(.{4}😀.*?)b[<"]/gsu)
  // As a set, many equal places count once, while a single deviating one fails. An empty result
  // fails too.
  expect(new Set(written)).toEqual(new Set(['    😀&lt;&amp;']))
})

// LibreOffice forgives all of these, so no rendering shows them.
test.each<OfficeSpec>([
  { format: 'docx', title: 'https://example.com, http://host:PORT/ or http://.', blocks: [] },
  { format: 'pptx', slides: [{ title: 'One' }, { title: 'Two', speakerNotes: 'Breathe' }] },
  { format: 'xlsx', sheets: [{ name: 'S', columns: [{ header: 'H' }], rows: [[1]] }] },
])('a $format names only parts that it has, and links only to addresses', async spec => {
  const parts = await partsOf(spec)
  const declared = found(parts['[Content_Types].xml'], /PartName="\/(.*?)"/g)
  // A target is relative to the folder above "_rels": for "word/_rels/document.xml.rels" the two
  // steps up lead to "word", to which the target is joined. Web addresses are kept as they are.
  const targets = Object.entries(parts).flatMap(([name, xml]) =>
    found(xml, /<Relationship [^>]*Target="(.*?)"/g).map((target = '') =>
      target.startsWith('http') ? target : join(name, '../..', target),
    ),
  )
  expect([...declared, ...targets].filter((name = '') => !(name in parts) && !URL.canParse(name))).toEqual([])
})

describe('a document', () => {
  // The title "T" comes first in the body, which is why it heads the list of texts in the next
  // test.
  const bodyOf = async (...blocks: WordBlock[]) =>
    (await partsOf({ format: 'docx', title: 'T', blocks }))['word/document.xml']

  test('links an address without the punctuation behind it, and keeps empty lines', async () => {
    const xml = await bodyOf({ type: 'paragraph', text: '(see https://example.com/a_(b)?c).\n\nEnd' })
    expect(found(xml, /<w:hyperlink.*?<w:t [^>]*>(.*?)</g)).toEqual(['https://example.com/a_(b)?c'])
    // Line breaks and texts are collected in their order. The empty line in the input is two
    // breaks in a row, and the bracket and full stop behind the address stay plain text.
    expect(found(xml, /(<w:br\/>|(?<=preserve">)[^<]+)/g).join('|')).toBe(
      'T|(see |https://example.com/a_(b)?c|).|<w:br/>|<w:br/>|End',
    )
  })

  // Each list of widths adds up to 9360, the width that the single empty column gets alone. In the
  // first case the short date gets 2425 and the long text the other 6935. Three equal texts share
  // evenly, 3120 each.
  test.each([
    [
      ['2024-01-15', `${'a'.repeat(12)}${' bb'.repeat(13)}`],
      [2425, 6935],
    ],
    [Array(3).fill('a'.repeat(50)), [3120, 3120, 3120]],
    [
      ['a'.repeat(50), 'Distance', 'a'.repeat(60)],
      [4091, 1177, 4092],
    ],
    [
      ['a'.repeat(30), ...Array(7).fill('128.250,00')],
      [2171, ...Array(7).fill(1027)],
    ],
    [
      ['北京朝阳区分公司', ...Array(6).fill('128.250,00'), 'a'.repeat(60)],
      [866, ...Array(6).fill(1027), 2332],
    ],
    [[undefined], [9360]],
  ])('shares the width of a table out by its texts (%#)', async (row, widths) => {
    const xml = await bodyOf({ type: 'table', headers: row.map(() => 'H'), rows: [row] })
    expect(found(xml, /<w:gridCol w:w="(\d+)"/g).map(Number)).toEqual(widths)
  })

  // A row, the size expected in its table, and the header, which is "H" if left out. Sizes are in
  // half points, so "18" is 9 points. Undefined means that the table sets no size of its own. With
  // eight columns of "1" the header alone decides: the longer "Fälligkeit" brings the size down to
  // "14", where "Umsätze" allows "19".
  test.each<[string[], string | undefined, string?]>([
    [Array(8).fill('38.250,00'), '18'],
    [['売上は前年を大きく上回りました'.repeat(9), '38.250,00', 'ada.lovelace@example.com'], undefined],
    [['4006381333931', ...Array(3).fill('a'.repeat(60))], undefined],
    [Array(8).fill('1'), '19', 'Umsätze'],
    [Array(8).fill('1'), '14', 'Fälligkeit'],
    [Array(8).fill('Umsätze'), undefined],
    [['a'.repeat(30), ...Array(7).fill('128.250,00')], '14'],
    [Array(7).fill('a'.repeat(20)), undefined],
  ])('writes a table as small as keeps its words whole, if any size does (%#)', async (row, size, head) => {
    const xml = await bodyOf({ type: 'table', headers: row.map(() => head ?? 'H'), rows: [row] })
    // Cuts off what precedes the table, so that sizes set for the title do not count.
    const [, table] = xml?.split('<w:tbl>') ?? []
    expect(new Set(found(table, /<w:sz w:val="(\d+)"/g))).toEqual(new Set(size ? [size] : []))
  })

  // The first letter decides, not the first character: "(1)" is passed over, and a text that opens
  // in Latin letters stays left to right although Hebrew follows.
  test.each([
    ['(1) مرحبا.', true],
    ['שלום, world.', true],
    ['Hello, עולם.', false],
  ])('writes %j in its own direction', async (text, isReversed) => {
    const xml = await bodyOf({ type: 'paragraph', text }, { type: 'table', headers: [text], rows: [] })
    // Paragraph, run and table each have a mark of their own, and either all three are there or
    // none is.
    expect(['<w:bidi/>', '<w:rtl/>', '<w:bidiVisual/>'].map(mark => xml?.includes(mark))).toEqual(
      Array(3).fill(isReversed),
    )
    const parts = await partsOf({ format: 'pptx', slides: [{ title: text }] })
    expect(parts['ppt/slides/slide1.xml']?.includes('rtl="1"')).toBe(isReversed)
    const sheet = { name: 'S', columns: [{ header: text }], rows: [[1]] }
    const { 'xl/worksheets/sheet1.xml': sheetXml } = await partsOf({ format: 'xlsx', sheets: [sheet] })
    expect(sheetXml?.includes('rightToLeft="1"')).toBe(isReversed)
  })

  // Word joins two tables that follow each other directly into one, so something has to stand
  // between them.
  test('keeps two tables apart', async () => {
    const table: WordBlock = { type: 'table', headers: ['H'], rows: [] }
    expect(await bodyOf(table, table)).not.toContain('</w:tbl><w:tbl>')
  })
})

describe('a deck', () => {
  // An opening slide with a body gets "B" and "C" as separate texts, and the line break at the end
  // adds no empty one. The title layout leaves out body and bullets. A section shows its subtitle,
  // and its body only when there is no subtitle, as the last two cases show.
  test.each<[SlideSpec, string[]]>([
    [{ title: 'T', subtitle: 'S' }, ['T', 'S']],
    [{ title: 'T', body: 'B\nC\n' }, ['T', 'B', 'C', '1']],
    [{ layout: 'title', title: 'T', body: 'B', bullets: ['U'] }, ['T']],
    [{ layout: 'section', title: 'T', subtitle: 'S', body: 'B' }, ['T', 'S']],
    [{ layout: 'section', title: 'T', body: 'B' }, ['T', 'B']],
  ])('that opens with %j shows %j', async (slide, texts) => {
    const parts = await partsOf({ format: 'pptx', slides: [slide] })
    expect(found(parts['ppt/slides/slide1.xml'], /<a:t>(.*?)<\/a:t>/gs)).toEqual(texts)
  })

  test.each([
    [50, { title: 'Results' }],
    [37, { title: 'How our customers moved from paper forms to an application they enjoy' }],
    [14, { title: 'T', body: 'a'.repeat(1400) }],
    [16, { title: 'T', subtitle: 'S', body: 'a'.repeat(450), bullets: Array(2).fill('a'.repeat(250)) }],
  ])('writes %i points for a text that fills its box so (%#)', async (points, slide) => {
    const parts = await partsOf({ format: 'pptx', slides: [slide] })
    // Sizes are in hundredths of a point, so 37 points are written as 3700. It is enough that one
    // run of the slide has the size.
    const sizes = found(parts['ppt/slides/slide1.xml'], /<a:rPr [^>]*sz="(\d+)"/g).map(Number)
    expect(sizes).toContain(points * 100)
  })

  // Only the first bullet's length moves the second place: 73 letters push it from 4.1442 to
  // 4.4661 inches. Forty wide characters need the same room as those 73 letters.
  test.each([
    ['a'.repeat(300), 'U', ['3.6422', '4.1442']],
    ['a'.repeat(300), 'U'.repeat(73), ['3.6422', '4.4661']],
    ['売'.repeat(140), '上'.repeat(40), ['3.6422', '4.4661']],
  ])('stacks its bullets below the body (%#)', async (body, bullet, places) => {
    const parts = await partsOf({ format: 'pptx', slides: [{ title: 'T', body, bullets: [bullet, 'V'] }] })
    // Shapes are picked by their left edge. An inch has 914,400 units, and four decimals hide the
    // rounding to whole units.
    const inches = found(parts['ppt/slides/slide1.xml'], /<a:off x="868680" y="(\d+)"/g).map(y =>
      (Number(y) / 914_400).toFixed(4),
    )
    expect(inches).toEqual(places)
  })

  test('calls each title one, aligned on its own, and no text English', async () => {
    const parts = await partsOf({
      format: 'pptx',
      slides: [
        { title: 'A', subtitle: 'S' },
        { layout: 'section', title: 'B', body: 'S' },
        { title: 'C', subtitle: 'S', speakerNotes: 'N' },
      ],
    })
    const xml = Object.values(parts).join()
    // The title of an opening slide, a section and a content slide must have the same placeholder
    // type, and its alignment must be set in its own paragraph.
    expect(found(xml, /<p:ph type="title"\/>.*?<a:pPr algn="l".*?<a:t>(.*?)</gs)).toEqual(['A', 'B', 'C'])
    expect(xml).not.toContain('lang="en-US"')
  })

  test('keeps the notes, and is compressed', async () => {
    const slide = { title: 'T', speakerNotes: 'Breathe' }
    const spec: OfficeSpec = { format: 'pptx', slides: [slide] }
    const parts = await partsOf(spec)
    expect(parts['ppt/notesSlides/notesSlide1.xml']).toContain('Breathe')
    const { bytes } = await writePackage({ spec, maxBytes: 1e7 })
    expect(bytes.length).toBeLessThan(Object.values(parts).join('').length / 2)
  })
})

describe('a workbook', () => {
  const sheetOf = async (sheet: Omit<SheetSpec, 'name'>) => {
    const parts = await partsOf({ format: 'xlsx', sheets: [{ name: 'S', ...sheet }] })
    return { xml: parts['xl/worksheets/sheet1.xml'], strings: parts['xl/sharedStrings.xml'] }
  }

  // A column type, a cell and what is written for it. `s` is the number of a style. With `t="s"`
  // the value is an index into the shared strings, where 0 is the header "H" and 1 the cell's own
  // text. So 2024-01-15 becomes the day number 45306, while 2023-02-29, which does not exist,
  // stays text. "0049" stays text as well, since a number would lose its zeros. In formulas the
  // leading "=" goes and sheet names are quoted, but quoted text such as "Q1!A1" is left alone.
  test.each([
    ['date', ' 2024-01-15T10:00', 's="7"><v>45306</v></c>'],
    ['date', '2023-02-29', 's="7" t="s"><v>1</v></c>'],
    ['date', '2024-13-01', 's="7" t="s"><v>1</v></c>'],
    ['date', '1900-02-28', 's="7" t="s"><v>1</v></c>'],
    ['text', '2024-01-15', 's="2" t="s"><v>1</v></c>'],
    ['text', '=SUM(A1)', 's="2" t="s"><v>1</v></c>'],
    ['number', 3, 's="3"><v>3</v></c>'],
    ['number', 1e-7, 's="4"><v>1e-7</v></c>'],
    ['boolean', false, 's="8" t="b"><v>0</v></c>'],
    ['boolean', { formula: 'COUNTIF(A3:A9,TRUE)' }, 's="2"><f>COUNTIF(A3:A9,TRUE)</f></c>'],
    ['currency', null, 's="5"/>'],
    ['currency', ' ', 's="5"/>'],
    ['currency', '12.50', 's="5"><v>12.5</v></c>'],
    ['currency', '$300', 's="5"><v>300</v></c>'],
    ['currency', '-$1,250.50', 's="5"><v>-1250.5</v></c>'],
    ['currency', '1.250,50', 's="5" t="s"><v>1</v></c>'],
    ['currency', '12,50', 's="5" t="s"><v>1</v></c>'],
    ['number', '1,250', 's="4" t="s"><v>1</v></c>'],
    ['number', 0.0359, 's="9"><v>0.0359</v></c>'],
    ['percent', 0.0825, 's="10"><v>0.0825</v></c>'],
    ['percent', 0.425, 's="6"><v>0.425</v></c>'],
    ['number', '-3', 's="3"><v>-3</v></c>'],
    ['percent', '0.5', 's="6"><v>0.5</v></c>'],
    ['number', '0049', 's="4" t="s"><v>1</v></c>'],
    ['number', '1234567890123.456', 's="4" t="s"><v>1</v></c>'],
    [
      'text',
      { formula: 'SUM(Q1!B2:Q1!$B$3,Q1:Q4!B4,Ü.1!A1)&"Q1!A1"' },
      's="2"><f>SUM(&apos;Q1&apos;!B2:&apos;Q1&apos;!$B$3,&apos;Q1:Q4&apos;!B4,&apos;Ü.1&apos;!A1)&amp;&quot;Q1!A1&quot;</f></c>',
    ],
    [
      'percent',
      { formula: ` =concat('CONCAT('!A1,"CONCAT(")<1 ` },
      's="6"><f>_xlfn.CONCAT(&apos;CONCAT(&apos;!A1,&quot;CONCAT(&quot;)&lt;1</f></c>',
    ],
  ] as const)('in a %s column writes %j', async (type, cell, written) => {
    const { xml } = await sheetOf({ columns: [{ header: 'H', type }], rows: [[cell]] })
    // Row 1 holds the header, so the cell under test is A2. The match runs to the end of the row,
    // which includes cells that are empty and close themselves.
    expect(found(xml, /<c r="A2" (.*?)<\/row>/g)).toEqual([written])
  })

  // Style numbers: the first three are for cells, the last two for the row of totals.
  const [whole, decimal, allDigits, wholeTotal, decimalTotal] = ['3', '4', '9', '12', '13']
  const f = (formula: string) => ({ formula })
  // A row, the total of its last column, and the styles of the row followed by that total.
  // Fractions spread through references: with 0.5 in B2, `A2-B2` may have decimals, and so may a
  // sum over it. A division, an average, another sheet, an empty cell or a cell that refers to
  // itself counts as possibly fractional. `SUM($B$2:b2)` stays whole beside 0.5 in A2, and the
  // slash inside "n/a" is no division.
  test.each<[SpreadsheetCell[], SpreadsheetCell, (string | undefined)[]]>([
    [[3, f('A2*2')], f('SUM(A2:B2)'), [whole, whole, wholeTotal]],
    [[3, 0.5, f('A2-B2')], f('SUM(C2:C2)'), [whole, decimal, decimal, decimalTotal]],
    [[3, f('A2*0.19'), f('A2+B2')], null, [whole, decimal, decimal, decimalTotal]],
    [[3, f('A2/7'), f('A2-B2')], null, [whole, decimal, decimal, decimalTotal]],
    [[3, f("'Q1'!B4")], f('SUM(B2:B2)'), [whole, decimal, decimalTotal]],
    [[3, f('A2-C2'), null], f('SUM(C2:C2)'), [whole, decimal, decimal, decimalTotal]],
    [[0.5, 3], f('SUM($B$2:b2)'), [decimal, whole, wholeTotal]],
    [[0.5, 3], f('SUMPRODUCT(A2:A2,B2:B2)'), [decimal, whole, decimalTotal]],
    [[3], f('average(A2:A2)'), [whole, decimalTotal]],
    [[3, f('(A2-B2) * 24')], f('SUM(B2:B2)'), [whole, decimal, decimalTotal]],
    [[0.0359, f('A2*7')], f('SUM(B2:B2)'), [allDigits, decimal, decimalTotal]],
    [[3], f('COUNTIF(A2:A2,"n/a")'), [whole, wholeTotal]],
  ])('shows decimals where a result may have some (%#)', async (row, total, styles) => {
    const columns = row.map(() => ({ header: 'H', type: 'number' as const }))
    const totals = row.map((_, index) => (index === row.length - 1 ? total : null))
    const { xml } = await sheetOf({ columns, rows: [row], totals })
    const written = found(xml, /<c r="[A-C][23]" s="(\d+)"/g)
    // Row 2 comes first in the matches and the total of the last column is the final one. The
    // pattern reaches only to column C, so a case can have three columns at most.
    expect([...written.slice(0, row.length), written.at(-1)]).toEqual(styles)
  })

  // A `fitToHeight` of 0 lets the sheet run over as many pages as it needs, so only the width is
  // squeezed. Forty columns would become too small, and nothing is fitted then.
  test.each([
    [6, /fitToPage="1".*orientation="portrait" fitToHeight="0"/],
    [12, /fitToPage="1".*orientation="landscape" fitToHeight="0"/],
    [40, /^(?!.*fitToPage).*orientation="landscape"\/>/],
  ])('puts %i columns side by side on a page as long as they can be read', async (count, layout) => {
    const columns = Array.from({ length: count }, () => ({ header: 'A column' }))
    const { xml } = await sheetOf({ columns, rows: [columns.map(() => null)] })
    expect(xml?.replaceAll('\n', '')).toMatch(layout)
  })

  // The first expected entry is the header row. A text of 61 letters is one over the widest column
  // and wraps, so it needs the same 31 points as two written lines. Forty lines stop at 409.
  test('makes a row as high as the lines of its longest text, up to what Excel takes', async () => {
    const rows = ['short', 'two\nlines', 'a'.repeat(61), 'a\n'.repeat(40), f(`"${'a'.repeat(61)}"`)].map(
      text => [text],
    )
    const { xml } = await sheetOf({ columns: [{ header: 'H' }], rows })
    expect(found(xml, /<row r="\d"(.*?)>/g)).toEqual([
      '',
      '',
      ' ht="31"',
      ' ht="31"',
      ' ht="409"',
      ' ht="31"',
    ])
  })

  // The first column fits the longer of the two texts that `IF` can show, and the second the text
  // it joins from A2. What `SUMIF` compares with never appears in the cell, so the third stays at
  // 15.
  test('leaves room for the texts of formulas, but not for what a sum looks for', async () => {
    const looksFor = f('SUMIF(A2:A2,"Travel and accommodation",A2:A2)')
    const row = [f('IF(A2>1,"Over budget: ask purchasing","OK")'), f('A2&B2'), looksFor]
    const columns = [{ header: 'H' }, { header: 'H' }, { header: 'H', type: 'currency' as const }]
    const { xml } = await sheetOf({ columns, rows: [row] })
    expect(found(xml, / width="(\d+)"/g)).toEqual(['30', '33', '15'])
  })

  test('repeats the header row of each sheet on every printed page', async () => {
    const sheet = { columns: [{ header: 'H' }], rows: [[1]] }
    const parts = await partsOf({
      format: 'xlsx',
      sheets: [
        { name: 'A', ...sheet },
        { name: "Ada's & co", ...sheet },
      ],
    })
    // Sheet ids count from 0. An apostrophe in a sheet name is doubled inside the quotes, and only
    // then is the whole escaped for XML.
    expect(found(parts['xl/workbook.xml'], /(localSheetId=.*?)<\/definedName>/g)).toEqual([
      'localSheetId="0">&apos;A&apos;!$1:$1',
      'localSheetId="1">&apos;Ada&apos;&apos;s &amp; co&apos;!$1:$1',
    ])
  })

  test('sizes its columns, styles its totals and keeps each text once', async () => {
    const columns = Array.from({ length: 28 }, () => ({ header: 'H', type: 'currency' as const }))
    // Fills the row up with nulls to all 28 columns, so that the last one, AB, exists in every
    // row.
    const row = (...first: (string | number)[]) => columns.map((_, index) => first[index] ?? null)
    const { xml, strings } = await sheetOf({
      columns,
      rows: [row('H', 'a'.repeat(70), '売'.repeat(10))],
      totals: row(0, 0, 0, -1_234_567),
    })
    // Seventy letters are capped at 60, ten wide characters take 23, and the fourth column is
    // sized by its total alone.
    expect(found(xml, / width="(\d+)"/g).slice(0, 4)).toEqual(['9', '60', '23', '18'])
    expect(xml).toContain('<dimension ref="A1:AB3"/>')
    expect(xml).toContain('<c r="AB3" s="14"/>')
    // 28 headers and three texts in the row make 31 uses, but "H" is among both, which leaves
    // three different strings.
    expect(strings).toContain('count="31" uniqueCount="3"')
  })
})
