/*
 * Runs whole calls of the office service and checks both what they return and what they leave in
 * the temporary folder. The first group needs the real programs and reads the printed PDF back as
 * text. The second puts shell scripts in their place before a call starts, which brings about one
 * failure at a time. The last test stops at the checks that come before any folder or program is
 * touched.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { join, relative } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder } from '../scratch-folder.fixture.ts'
import type { OfficeServiceOptions } from './generation-service.ts'
import { OfficeGenerationService } from './generation-service.ts'
import { OfficeGenerationError } from './office-error.ts'
import {
  CANNOT_REPLACE_PROGRAMS,
  drawsPages,
  hangingConverter,
  onlyPrograms,
  printsPdf,
  working,
} from './programs.fixture.ts'

/**
 * Without a file name of its own, so the file is named after the title: "Memo.docx".
 */
const memo = { format: 'docx', title: 'Memo', blocks: [] }

/**
 * Each call makes a new folder and a new service, so two calls in one test give instances that own
 * nothing in common.
 */
function setUp(options: OfficeServiceOptions = {}) {
  const { root } = scratchFolder()
  return {
    service: new OfficeGenerationService({ tempRoot: root, ...options }),
    // A function, because the folder has to be listed after the call or the cleanup under test.
    left: () => readdirSync(root),
  }
}

/**
 * Awaited while the file loads, since `runIf` needs the answer before any test starts.
 */
const { available } = await new OfficeGenerationService().probeCapabilities()

// "npm test" installs the programs on Linux, so there their absence is a failure.
describe.runIf(available || process.platform === 'linux')('with LibreOffice and Poppler', () => {
  // The column gaps and page breaks that "-layout" prints become single spaces, so the expected
  // texts depend on words and their order alone.
  const printedText = (pdf: string | null) =>
    execFileSync('pdftotext', ['-layout', pdf ?? '', '-'], { encoding: 'utf8' })
      .replace(/\s+/g, ' ')
      .trim()

  test('a document comes with its PDF and pages, for its owner only, and each list counts from 1', async () => {
    const { service, left } = setUp()
    const steps = { type: 'numbered', items: ['Mix', 'Bake'] }
    const result = await service.generate({
      ...memo,
      title: 'R&D\x0b<1>',
      blocks: [steps, { type: 'pageBreak' }, steps],
    })
    expect(printedText(result.pdfPath)).toBe('R&D <1> 1. Mix 2. Bake 1. Mix 2. Bake')
    expect(result.validation.pages).toMatchObject([1, 2].map(page => ({ page, width: 1224, height: 1584 })))
    // The mask cuts the file type out of the mode and leaves the permissions. As the listing is
    // complete, it also shows that ".work" is gone.
    const modes = readdirSync(result.temporaryRoot, { recursive: true, encoding: 'utf8' })
      .sort()
      .map(name => `${name} ${(statSync(join(result.temporaryRoot, name)).mode & 0o777).toString(8)}`)
    expect(modes).toEqual([
      'R&D--1.docx 600',
      'R&D--1.pdf 600',
      'pages 700',
      'pages/page-0001.png 600',
      'pages/page-0002.png 600',
    ])
    await service.cleanup(result)
    expect(left()).toEqual([])
  })

  test('the formulas of a workbook are computed, and its dates are the days that were given', async () => {
    const columns = [
      { header: 'Day', type: 'date' },
      { header: 'Sum', type: 'currency' },
    ]
    // Excel counts a 29 February 1900 that never was, so these neighbouring days have the numbers
    // 61 and 59. A conversion that ignores the gap would print one of them a day off.
    const rows = [
      ['1900-03-01', 1200],
      ['1900-02-28', 0.5],
    ]
    // The header takes row 1, so B2:B3 are the two amounts: 1200 + 0.5 gives $1,200.50. The
    // ampersand makes the quotes around the sheet's name necessary.
    const totals = [{ formula: '=concat("A", "ll")' }, { formula: "SUM('R&D'!B2:B3)" }]
    const result = await setUp().service.generate({
      format: 'xlsx',
      sheets: [{ name: 'R&D', columns, rows, totals }],
    })
    expect(printedText(result.pdfPath)).toBe('Day Sum 1900-03-01 $1,200.00 1900-02-28 $0.50 All $1,200.50')
  })

  test.each([
    [3, 3],
    [2, 0],
  ])('where %i pages are allowed, a deck of three slides has %i drawn', async (maxPages, drawn) => {
    const slides = ['One', 'Two', 'Three'].map(title => ({ title }))
    const result = await setUp({ maxPages }).service.generate({ format: 'pptx', slides })
    expect(result.fileName).toBe('One.pptx')
    // Over the limit there is no PDF either: a render comes whole or not at all.
    expect([result.pngPaths.length, result.pdfPath !== null]).toEqual([drawn, drawn > 0])
  })
})

describe.skipIf(CANNOT_REPLACE_PROGRAMS)('with programs that are missing or misbehave', () => {
  test('the file is still made, and the probe says what is wrong', async () => {
    // A folder with the program's name lies where the program would be, and must not be taken for
    // it.
    mkdirSync(join(onlyPrograms({ soffice: 'exit 1' }), 'pdftoppm'))
    const { service } = setUp()
    expect(await service.probeCapabilities()).toMatchObject({
      available: false,
      soffice: { available: false, reason: 'Office rendering failed.' },
      pdftoppm: { path: null, reason: 'pdftoppm was not found in a trusted install location or PATH.' },
    })
    const result = await service.generate(memo)
    expect(result).toMatchObject({
      pdfPath: null,
      pngPaths: [],
      validation: { visualInspectionRequired: false },
    })
    // The folder for the pages is made before it is known whether anything can be drawn, so it
    // stays, empty.
    expect(readdirSync(result.temporaryRoot).sort()).toEqual(['Memo.docx', 'pages'])
  })

  const onePage = printsPdf(1)
  // The rows follow a render from conversion to drawing. In the first three the converter already
  // fails, so the second program has nothing to do. "1 3" leaves out page 2.
  test.each([
    [working('echo "no\nfilter" >&2; exit 2'), '', 'conversion_failed: Office rendering failed: no filter'],
    [working(''), '', 'conversion_failed: LibreOffice did not produce a valid, bounded PDF.'],
    [
      `${onePage}; seq 500 >> converted/source.pdf`,
      '',
      'conversion_failed: LibreOffice produced a malformed PDF.',
    ],
    [onePage, working('exit 9'), 'rasterization_failed: Office rendering failed.'],
    [onePage, working(''), 'rasterization_failed: PDF rasterization produced no page images.'],
    [
      onePage,
      drawsPages('1 3'),
      'rasterization_failed: PDF rasterization produced a non-contiguous page set.',
    ],
    [
      onePage,
      working('seq 50 > raster/page-1.png'),
      'rasterization_failed: PDF rasterization produced a malformed PNG.',
    ],
    [
      onePage,
      drawsPages('1', { pixels: 90 }),
      'rasterization_failed: PDF rasterization produced an implausible page size.',
    ],
  ])('a bad render fails the call and leaves nothing (%#)', async (soffice, pdftoppm, failure) => {
    onlyPrograms({ soffice, pdftoppm })
    const { service, left } = setUp()
    // Should the call succeed, its result is no string and the comparison fails too.
    expect(await service.generate(memo).catch(({ code, message }) => `${code}: ${message}`)).toBe(failure)
    expect(left()).toEqual([])
  })

  test('pages are ordered by their number, and no program sees a model key', async () => {
    // The appended line makes page 2 the only one of a different size. Sorted by name it would
    // come fifth, behind page-1, page-10, page-11 and page-12. A key in the environment ends the
    // script with 1, which fails the call.
    const pdftoppm = `[ -z "$ANTHROPIC_API_KEY" ] || exit 1\n${drawsPages('$(seq 12)')}; echo 2 >> raster/page-2.png`
    onlyPrograms({ soffice: printsPdf(12), pdftoppm })
    vi.stubEnv('ANTHROPIC_API_KEY', 'secret')
    const { temporaryRoot, validation } = await setUp().service.generate(memo)
    const marked = validation.pages.filter(({ size }) => size !== validation.pages[0]?.size)
    expect(marked.map(({ path }) => relative(temporaryRoot, path))).toEqual(['pages/page-0002.png'])
  })

  test('a converter that hangs is ended by the signal or the time limit, which spares the file', async () => {
    const converter = hangingConverter()
    const { service, left } = setUp()
    const stop = new AbortController()
    const stopped = service.generate(memo, { signal: stop.signal })
    // Without this wait the signal could end the call before the converter runs, and the hanging
    // program would go untested.
    await expect.poll(converter.started).toBe(true)
    stop.abort()
    await expect(stopped).rejects.toMatchObject({
      code: 'aborted',
      message: 'Office generation was cancelled.',
    })
    expect(left()).toEqual([])

    // The deadline reads `Date` and its timer uses `setTimeout`, so both must move together.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
    onTestFinished(() => void vi.useRealTimers())
    const again = hangingConverter()
    const late = service.generate(memo, { timeoutMs: 50_000 })
    await expect.poll(again.started).toBe(true)
    // Exactly the whole budget. Unlike the cancellation above, a time-out while drawing costs only
    // the render.
    vi.advanceTimersByTime(50_000)
    expect(await late).toMatchObject({ fileName: 'Memo.docx', pdfPath: null, pngPaths: [] })
  })

  test('a file beyond the size limit is refused with its own code', async () => {
    onlyPrograms({})
    await expect(setUp({ maxOutputBytes: 1000 }).service.generate(memo)).rejects.toStrictEqual(
      new OfficeGenerationError('invalid_ooxml', 'Generated DOCX must be between 512 bytes and 1000 bytes.'),
    )
  })

  test('cleanup removes only a folder that this instance handed out', async () => {
    onlyPrograms({})
    const { service } = setUp()
    const { temporaryRoot } = await service.generate(memo)
    // The folder exists, but ownership is kept per instance.
    await expect(setUp().service.cleanup(temporaryRoot)).rejects.toThrow('an unowned temporary directory')
    rmSync(temporaryRoot, { recursive: true })
    // The link stands at a path that the service does own, so only the look at the path itself can
    // stop the removal.
    symlinkSync(scratchFolder().root, temporaryRoot)
    await expect(service.cleanup(temporaryRoot)).rejects.toThrow('an unsafe temporary path')
    rmSync(temporaryRoot)
    // The refusal above left the path owned, so a folder that is gone still counts as removed.
    // Only then is it forgotten, which is why the same call fails next.
    await service.cleanup(temporaryRoot)
    await expect(service.cleanup(temporaryRoot)).rejects.toMatchObject({ code: 'unsafe_cleanup' })
  })
})

test('a wrong spec or time limit is refused before anything else', async () => {
  const { service } = setUp()
  // Both the spec and the signal are bad; the code shows that the spec is checked first.
  await expect(service.generate({}, { signal: AbortSignal.abort() })).rejects.toMatchObject({
    code: 'invalid_spec',
  })
  await expect(service.generate(memo, { timeoutMs: 2.5 })).rejects.toThrow(
    'Office operation timeout must be a positive integer.',
  )
})
