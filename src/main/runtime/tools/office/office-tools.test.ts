import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { ArtifactStore } from '../../../documents/artifacts/artifact-store.ts'
import {
  CANNOT_REPLACE_PROGRAMS,
  drawsPages,
  hangingConverter,
  onlyPrograms,
  printsPdf,
  working,
} from '../../../documents/office/programs.fixture.ts'
import { scratchFolder } from '../../../documents/scratch-folder.fixture.ts'
import type { ToolArguments } from '../tool-arguments.ts'
import { presentationSpec, sourceReferencesOf, spreadsheetSpec } from './office-arguments.ts'
import { OfficeTools } from './office-tools.ts'

function setUp() {
  const { root } = scratchFolder()
  const temp = join(root, 'runtime')
  mkdirSync(temp)
  const artifacts = new ArtifactStore(join(root, 'artifacts'), join(root, 'reveals'))
  // The temporary folder is apart from the artifacts, so a test can tell leftovers of a call from
  // what it stored.
  const office = new OfficeTools(artifacts, temp)
  /** Returns the record that the model reads. */
  const create = async (
    args: ToolArguments = { title: 'Memo', blocks: [] },
    threadId = 'thread',
    tool: keyof typeof office.handlers = 'create_document',
  ) => {
    // Handlers are called directly, without the dispatcher, so what they throw reaches the test as
    // a rejection.
    const call = { threadId, turnId: 'turn', callId: 'call', conversationId: 'task', args }
    const [first] = (await office.handlers[tool]?.(call))?.contentItems ?? []
    return first?.type === 'inputText' && JSON.parse(first.text)
  }
  return { office, artifacts, create, temporaryFiles: () => readdirSync(temp) }
}

describe.skipIf(CANNOT_REPLACE_PROGRAMS)('an office call', () => {
  // In each case the file itself is stored; only the preview differs. Three pages of 9 MiB make 27
  // MiB, more than a message may hold, so the PDF and all its pages are dropped together.
  test.each([
    ['two pages', { soffice: printsPdf(2), pdftoppm: drawsPages('1 2') }, 2, /^A rendered PDF preview/],
    ['101 pages', { soffice: printsPdf(101), pdftoppm: working('exit 1') }, 0, /^No rendered preview/],
    [
      'pages that are too large together',
      { soffice: printsPdf(3), pdftoppm: drawsPages('1 2 3', { bytes: 9 * 1024 * 1024 }) },
      0,
      /^No rendered preview/,
    ],
    ['no renderer', {}, 0, /^No rendered preview/],
  ])('with %s stores the file and says what the model can see of it', async (_, programs, pages, preview) => {
    onlyPrograms(programs)
    const { artifacts, create, temporaryFiles } = setUp()
    const { artifact, verification } = await create()
    expect(verification).toEqual({
      structural_checks: 'passed',
      rendered_pages: pages,
      preview: expect.stringMatching(preview),
    })
    expect(await artifacts.latest('generated', 9)).toMatchObject([
      { ref: { name: 'Memo.docx' }, producerTurnId: 'turn' },
    ])
    expect(await artifacts.pagePreviews(artifact.id, 'task')).toHaveLength(pages)
    // The service's working files must be gone once the call has settled, whether or not there was
    // a preview.
    expect(temporaryFiles()).toEqual([])
  })

  test('says which totals leave out rows', async () => {
    onlyPrograms({})
    // The header takes row 1 and the data rows 2 and 3, so a sum over A2:A2 misses the last row.
    const sheets = [{ name: 'S', columns: [{ header: 'H' }], rows: [[1], [2]], totals: ['=SUM(A2:A2)'] }]
    const { verification } = await setUp().create({ sheets }, 'thread', 'create_spreadsheet')
    expect(verification.totals).toBe('The rows of "S" end at row 3, but its totals hold =SUM(A2:A2).')
  })

  test('is ended by the next one of its thread, even a malformed one, and by no other', async () => {
    const converter = hangingConverter()
    const { office, create } = setUp()
    // The rejections are caught at once, as the first call is aborted before the test awaits it;
    // each promise then resolves to the error's code.
    const [first, other] = [create(), create(undefined, 'other')].map(call => call.catch(error => error.code))
    await expect.poll(converter.started).toBe(true)
    // The earlier call of the thread is aborted before the new arguments are read, so even a call
    // without `blocks` ends it.
    await expect(create({ title: 'Memo' })).rejects.toThrow('blocks is missing or invalid.')
    expect(await first).toBe('aborted')
    // The malformed call has removed its own entry, so what keeps the tools busy is the call of
    // the other thread.
    expect(office.isBusy).toBe(true)
    office.abortAll()
    expect(await other).toBe('aborted')
    expect(office.isBusy).toBe(false)
  })
})

test('notes and sources are renamed, trimmed, and left out when blank', () => {
  const slides = [
    { title: 'A', speaker_notes: ' Breathe ' },
    { title: 'B', speaker_notes: ' ' },
  ]
  // `toStrictEqual` would fail on a `speakerNotes` that is present but undefined: a blank note
  // must leave no member at all.
  expect(presentationSpec({ slides }).slides).toStrictEqual([
    { title: 'A', speakerNotes: 'Breathe' },
    { title: 'B' },
  ])

  const source = { title: ' T ', url: 'https://example.com', cited_text: 'C' }
  // The list has 51 entries and is cut to 50 before the incomplete ones are dropped. The first has
  // no address, so 49 remain.
  const kept = sourceReferencesOf({ source_references: [{ title: 'No address' }, ...Array(50).fill(source)] })
  expect(kept).toEqual(Array(49).fill({ title: 'T', url: 'https://example.com', citedText: 'C' }))
})

test('a formula written as text becomes a live one, and other texts stay as they are', () => {
  // Near misses of the formula pattern: the first two have `=` or `>` after the equals sign, the
  // third has neither a cell reference nor a parenthesis, and the last does not begin with an
  // equals sign.
  const texts = ['=== Q3 ===', '=> see A1', '= as before', 'a = B2']
  const sheets = [
    { name: 'A', rows: [['=SUM(A1:A2)', "='My sheet'!$B$2*2", ...texts]], totals: ['=TODAY()', 1] },
  ]
  expect(spreadsheetSpec({ sheets }).sheets).toEqual([
    {
      name: 'A',
      rows: [[{ formula: '=SUM(A1:A2)' }, { formula: "='My sheet'!$B$2*2" }, ...texts]],
      totals: [{ formula: '=TODAY()' }, 1],
    },
  ])
})
