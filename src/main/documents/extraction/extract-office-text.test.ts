/*
 * Runs extractOfficeText on packages built in memory: documents, decks, workbooks, then files it
 * must refuse and input shaped to make scanning slow. Small helpers wrap XML fragments, so that a
 * case shows little more than the markup it is about. Most expectations are the whole output,
 * which pins down tabs, blank lines and order as well as words. The workbook cases share one set
 * of strings and styles, to which their cells point by index.
 */
import { describe, expect, test } from 'vitest'
import { extractOfficeText } from './extract-office-text.ts'
import { officeFile, paragraph, wordFile } from './office-files.fixture.ts'

const NOTICE = '\n\n[Truncated — the rest of the file was not read.]'
const BOX = `<w:txbxContent>${paragraph('in')}</w:txbxContent>`
/**
 * The form case below relies on precedence: a checked element with value 0 leaves the box empty, a
 * default of true ticks it, and a bare checked element ticks it too.
 */
const tickBox = (settings: string) => `<w:checkBox><w:sizeAuto/>${settings}</w:checkBox>`
/**
 * A list with neither result nor default shows its first entry, None. With result 1 and default 0
 * the result wins and gives B&B.
 */
const ENTRIES = '<w:listEntry w:val="None"/><w:listEntry w:val="B&amp;B"/>'
const row = (...cells: string[]) => `<w:tr>${cells.map(cell => `<w:tc>${cell}</w:tc>`).join('')}</w:tr>`
/**
 * Other parts are spread last, so they can add to the package or replace the sheet itself.
 */
const sheetFile = (rows: string, others: Record<string, string> = {}) =>
  officeFile({ 'xl/worksheets/sheet1.xml': `<sheetData>${rows}</sheetData>`, ...others })

// Each case holds a name, the body and the expected text. References are decoded in a single pass,
// so an escaped ampersand followed by "lt;" stays as text, and so do hexadecimal and out-of-range
// ones. In the table, a span of 2 adds one more tab after its cell, gridBefore 2 puts two tabs in
// front, paragraphs in a cell are joined by " / ", and a row of empty cells vanishes.
test.each([
  [
    'empty paragraphs',
    `${paragraph('Hello')}<w:p w:rsidR="1"/>${paragraph(' ')}${paragraph('World')}`,
    'Hello\n\nWorld',
  ],
  ['references', paragraph('&lt;&#233;&amp;lt;&#x41;&#9999999;'), '<é&lt;&#x41;&#9999999;'],
  [
    'tabs and breaks, but no tab stops',
    '<w:p><w:t>100</w:t><w:tabs><w:tab w:pos="1"/></w:tabs><w:tab/><w:t>200</w:t><w:br w:type="page"/><w:t/><w:t a="b">300</w:t></w:p>',
    '100\t200\n300',
  ],
  ['readings', '<w:p><w:ruby><w:rt><w:t>かん</w:t></w:rt><w:t>漢</w:t></w:ruby><w:t>字</w:t></w:p>', '漢字'],
  [
    'a text box once, apart from the words around it',
    `<w:p><w:t>before</w:t><mc:Choice>${BOX}</mc:Choice><mc:Fallback><w:pict>${BOX}</w:pict></mc:Fallback><w:t>behind</w:t></w:p>`,
    'before\n\nin\n\nbehind',
  ],
  [
    'what stands only in the older form',
    `<w:p><w:pict>${BOX}</w:pict><mc:Fallback><w:t>🙂</w:t></mc:Fallback></w:p>`,
    'in\n\n🙂',
  ],
  [
    'a table, whose columns stay aligned',
    '<w:tbl>' +
      row('<w:p/>', paragraph('Yes'), paragraph('No')) +
      row(`<w:tcPr><w:gridSpan w:val="2"/></w:tcPr>${paragraph('Allergies?')}`, paragraph('x')) +
      `<w:tr><w:trPr><w:gridBefore w:val="2"/></w:trPr><w:tc>${paragraph('a')}<w:p><w:t>b</w:t><w:br/><w:tab/><w:t>c</w:t></w:p></w:tc><w:tc><w:p/></w:tc></w:tr>` +
      `${row('<w:p/>', '<w:p/>')}</w:tbl>${paragraph('After')}`,
    '\tYes\tNo\nAllergies?\t\tx\n\t\ta / b c\t\n\nAfter',
  ],
  [
    'the ticks and choices of a form, less those that were removed',
    `<w:p>${tickBox('<w:default/><w:checked w:val="0"/>')}${tickBox('<w:default w:val="true"/>')}${tickBox('<w:checked/>')}` +
      `<w:ddList>${ENTRIES}</w:ddList><w:ddList><w:result w:val="1"/><w:default w:val="0"/>${ENTRIES}</w:ddList>` +
      `<w:sym w:font="Wingdings" w:char="F0FE"/><w:del w:id="1">${tickBox('<w:checked/>')}</w:del></w:p>`,
    '☐☒☒NoneB&B[Wingdings F0FE]',
  ],
  [
    'a moved paragraph once, also with a text box',
    `<w:p><w:rPr><w:moveFrom w:id="1"/></w:rPr><w:moveFrom><w:t>Moved</w:t>${BOX}</w:moveFrom></w:p>${paragraph('Stays')}<w:p><w:moveTo><w:t>Moved</w:t></w:moveTo></w:p>`,
    'Stays\n\nMoved',
  ],
  [
    'a frame around paragraphs and another table',
    `<w:tbl>${row(`<w:tcPr><w:gridSpan w:val="2"/></w:tcPr>${paragraph('One')}${paragraph('Two')}<w:tbl>${row(paragraph('a'), paragraph('b'))}</w:tbl><w:p/>`)}</w:tbl>`,
    'One\n\nTwo\n\na\tb',
  ],
])('a document: %s', (_, body, text) => {
  expect(extractOfficeText(wordFile(body), 'word')).toEqual({ kind: 'word', text, truncated: false })
})

test('a document that Word wrote in the browser has a number in the name of its main part', () => {
  // The package reader allows digits after "word/document", so this part is not filtered out.
  const file = officeFile({ 'word/document2.xml': paragraph('Hello') })
  expect(extractOfficeText(file, 'word').text).toBe('Hello')
})

test('a deck has its slides in order, each with its own notes and without its footer', () => {
  // The layout link comes first, so the notes have to be found by relationship type and not by
  // place.
  const links = (target: string) =>
    `<Relationships><Relationship Type="x/slideLayout" Target="a"/>${target}</Relationships>`
  // Parts 10, 9 and 1 are given out of order and must come out by number, as slides 1, 2 and 3.
  // Slide 10 links to notes 1. Slide 9 has no relationships part, so it falls back to the notes
  // numbered like its position, 2. Slide 1 has relationships but no notes link, and so gets none.
  const deck = officeFile({
    'ppt/slides/slide10.xml': '<p:sp><a:p><a:t>100</a:t><a:br/><a:t>200</a:t></a:p></p:sp>',
    'ppt/slides/_rels/slide10.xml.rels': links(
      '<Relationship Target="../notesSlides/notesSlide1.xml" Type="x/notesSlide"/>',
    ),
    'ppt/slides/slide9.xml': '<p:sp><p:ph idx="1" type="ftr"/><a:t>Footer</a:t></p:sp>',
    'ppt/slides/slide1.xml':
      '<p:sp><a:p><a:t>One</a:t><a:fld type="datetime1"><a:t>today</a:t></a:fld></a:p></p:sp>' +
      '<a:tr><a:tc><a:p/></a:tc><a:tc><a:p><a:t>a</a:t></a:p><a:p><a:t>b</a:t></a:p></a:tc></a:tr>',
    'ppt/slides/_rels/slide1.xml.rels': links(''),
    'ppt/notesSlides/notesSlide1.xml':
      '<a:p><a:t>12</a:t><a:t>.5 % in </a:t><a:t>Q3</a:t></a:p><a:p/><a:p><a:t>Linked</a:t></a:p>',
    'ppt/notesSlides/notesSlide2.xml': '<a:p><a:t>By position</a:t></a:p>',
  })
  // Runs are joined with nothing between them, which keeps "12" and ".5 % in " one number. The
  // empty notes paragraph leaves no blank line.
  expect(extractOfficeText(deck, 'slides').text).toBe(
    '## Slide 1\nOne\n\ta / b\n\n## Slide 2\nSpeaker notes: By position\n\n## Slide 3\n100\n200\nSpeaker notes: 12.5 % in Q3\nLinked',
  )
})

describe('a workbook', () => {
  // A cell's s attribute is a position in cellXfs, counted from 0: 1 is format 14, a date, and 9
  // is the five-digit code. The xf in cellStyleXfs must not be counted, or every index would shift
  // by one. Format 15 is redefined here as a number of days, which has to win over its built-in
  // meaning as a date.
  const others = {
    'xl/sharedStrings.xml':
      '<si/><si><r><t>ri</t></r><r><t>ch</t></r><rPh sb="0" eb="1"><t>aloud</t></rPh></si>',
    'xl/styles.xml':
      '<numFmt numFmtId="164" formatCode="hh:mm"/><numFmt numFmtId="15" formatCode="[Red]0 &quot;days&quot;"/>' +
      '<numFmt numFmtId="165" formatCode="[h]:mm;[Red]-[h]:mm"/><numFmt numFmtId="167" formatCode="0\\ _P_t_s"/><numFmt numFmtId="166" formatCode="[mm]:ss"/><numFmt numFmtId="168" formatCode="00000"/>' +
      '<cellStyleXfs><xf numFmtId="14"/></cellStyleXfs>' +
      '<cellXfs><xf/><xf numFmtId="14"><a/></xf><xf numFmtId="164"/><xf numFmtId="15"/>' +
      '<xf numFmtId="165"/><xf numFmtId="46"/><xf numFmtId="166"/><xf numFmtId="30"/><xf numFmtId="167"/><xf numFmtId="168"/></cellXfs>',
  }
  // Worked values: 59.378819 is day 59, 28 February 1900, and 32,730 seconds, 09:05:30. An elapsed
  // 1.6458333333333333 days is 39.5 hours, so 39:30. A reference beyond column XFD is ignored, and
  // its cell takes the next free column.
  test.each([
    ['<c t="s"><v>1</v></c><c t="inlineStr"><is><t>a</t></is></c><c t="b"><v>1</v></c>', 'rich\ta\ttrue'],
    [
      '<c><v>0.30000000000000004</v></c><c><v>4.006381333931E12</v></c><c><v>12345678901.230001</v></c><c><v>3.0</v></c>',
      '0.3\t4006381333931\t12345678901.23\t3',
    ],
    [
      '<c s="1"><v>45000</v></c><c s="2"><v>0.5</v></c><c s="1"><v>59.378819</v></c>',
      '2023-03-15\t12:00\t1900-02-28 09:05:30',
    ],
    [
      '<c s="4"><v>1.6458333333333333</v></c><c s="4"><v>-0.1</v></c><c s="5"><v>1</v></c><c s="6"><v>0.0625</v></c>',
      '39:30\t-2:24\t24:00:00\t90:00',
    ],
    ['<c s="2"><v>0</v></c><c s="7"><v>46027</v></c>', '00:00\t2026-01-05'],
    [
      '<c s="0"><v>45000</v></c><c s="3"><v>7</v></c><c s="1"><v>-1</v></c><c s="8"><v>-2</v></c>',
      '45000\t7\t-1\t-2',
    ],
    ['<c s="9"><v>1067</v></c><c s="9"><v>2.5</v></c><c s="9"><v>-7</v></c>', '01067\t2.5\t-7'],
    [
      '<c t="str"><f>_xlfn.CONCAT(A1&amp;"x")</f></c><c t="b"><f>A1&gt;1</f><v/></c><c><f>1+1</f><v>2</v></c>',
      '=CONCAT(A1&"x")\t=A1>1\t2',
    ],
    ['<c t="str"><f>""</f><v></v></c><c t="inlineStr"><is><t>a_x000D_\nb</t></is></c>', '\ta b'],
    ['<c r="A1" s="1"/><c r="C1"><v>1</v></c><c r="ZZZZZZZ1"><v>2</v></c>', '\t\t1\t2'],
  ])('%s', (cells, row) => {
    // The two rows in front hold no text, so they must yield nothing and leave the heading to the
    // first filled row.
    const workbook = sheetFile(`<row r="1"><c r="XFD1"/></row><row/><row>${cells}</row>`, others)
    expect(extractOfficeText(workbook, 'sheet').text).toBe(`## Sheet 1\n${row}`)
  })

  test('may have a prefix to its elements, and other names for its parts', () => {
    // The sheet's name has no number and the strings part has capitals; both are still found,
    // since names are lowercased and the number is optional.
    const workbook = officeFile({
      'xl/worksheets/sheet.xml':
        '<?xml version="1.0"?><x:worksheet><x:row><x:c t="s"><x:v>0</x:v></x:c></x:row></x:worksheet>',
      'xl/SharedStrings.xml': '<x:sst><x:si><x:t>Total</x:t></x:si></x:sst>',
    })
    expect(extractOfficeText(workbook, 'sheet').text).toBe('## Sheet 1\nTotal')
  })

  test('may count its days from 1904', () => {
    // Serial 0 is the first day of the 1904 system; counted from 1900 it would give 1899-12-31.
    const parts = { ...others, 'xl/workbook.xml': '<workbookPr date1904="true"/>' }
    expect(extractOfficeText(sheetFile('<row><c s="1"><v>0</v></c></row>', parts), 'sheet').text).toContain(
      '1904-01-01',
    )
  })

  test('is cut at the limit, also where one row would be terabytes', () => {
    // 300,000 cells that each name a text of 4,000,000 characters make 1.2 trillion. The test can
    // end only because cells are yielded one at a time and reading stops after the first.
    const row = `<row>${'<c t="s"><v>0</v></c>'.repeat(300_000)}</row>`
    const workbook = sheetFile(row, { 'xl/sharedStrings.xml': `<si><t>${'x'.repeat(4_000_000)}</t></si>` })
    // The heading counts towards the 400,000 characters, while the notice comes on top of them.
    const text = '## Sheet 1\n'.padEnd(400_000, 'x') + NOTICE
    expect(extractOfficeText(workbook, 'sheet')).toEqual({ kind: 'sheet', text, truncated: true })
  })
})

describe('refuses', () => {
  const lying = wordFile(paragraph('x'.repeat(100_000)))
  // In a ZIP central directory record, offset 24 holds the uncompressed size: the entry now claims
  // 10 bytes but inflates to over 100,000.
  lying.writeUInt32LE(10, lying.indexOf('PK\x01\x02') + 24)
  const overlapping = wordFile(paragraph('x'))
  // Offset 20 holds the compressed size, set here to one byte more than the whole file.
  overlapping.writeUInt32LE(overlapping.length + 1, overlapping.indexOf('PK\x01\x02') + 20)

  // Every case is read as a Word file, so the workbook fails for lack of a document part. The
  // bomb's 9 MiB of spaces exceed the limit of 8 MiB for one entry.
  test.each([
    ['an old binary file', Buffer.from('d0cf11e0a1b11ae1', 'hex'), /older Office file/],
    ['a file with a password', Buffer.from('EncryptedPackage', 'utf16le'), /is encrypted/],
    ['a cut archive', wordFile(paragraph('x')).subarray(0, -30), /older Office file/],
    ['an entry larger than declared', lying, /older Office file/],
    ['entries longer than the archive', overlapping, /older Office file/],
    ['a bomb', wordFile(' '.repeat(9 << 20)), /too much document text/],
    ['another kind of file', sheetFile('<row><c><v>1</v></c></row>'), /no readable text/],
  ])('%s', (_, bytes, sentence) => {
    expect(() => extractOfficeText(bytes, 'word')).toThrow(sentence)
  })
})

// With a search that starts anew at each tag, any of these would take hours.
test.each([
  '<',
  '<w:t><a:t><c><p:sp><si><row>',
  '<w:t <a:t <c <row <numFmt ',
  '<w:del><w:ddList><w:listEntry>',
  '<row><c r="XFD1"/></row>',
])('gets through megabytes of %s', piece => {
  // The leading "a" gives the document and the slide some text whatever the piece is. The repeat
  // count keeps the input near 2,000,000 characters for pieces of any length.
  const xml = `<w:p><w:t>a${piece.repeat(2_000_000 / piece.length)}</w:t></w:p>`
  // One package serves all three readers and stays below the size limits, so that it is scanned
  // and not refused. The unclosed brackets strain the search for bracketed sections in a number
  // format, and the plain row in front gives the sheet its text.
  const bytes = officeFile({
    'word/document.xml': xml,
    'ppt/slides/slide1.xml': xml,
    'xl/styles.xml': `<numFmt formatCode="${'['.repeat(1_000_000)}"/>${xml}`,
    'xl/worksheets/sheet1.xml': `<row><c><v>1</v></c></row>${xml}`,
  })
  for (const kind of ['word', 'slides', 'sheet'] as const)
    expect(extractOfficeText(bytes, kind).text).not.toBe('')
})
