/*
 * Measures the generation of Office documents: a one-page memo against running soffice and
 * pdftoppm directly, and the longest stall of the event loop while large tables and sheets are
 * made. One memo is generated before any timing. It shows whether the rendering tools are there,
 * and it is the source that the bare side converts.
 */
import { execFile } from 'node:child_process'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { OfficeGenerationService } from '../../src/main/documents/office/index.ts'
import { createProfile } from '../../src/main/documents/office/rendering/libreoffice-profile.ts'
import { compare, longestStall, timed } from '../runner.ts'

const run = promisify(execFile)
const base = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
const service = new OfficeGenerationService({ tempRoot: base, maxPages: 100 })
/**
 * Cleaning up belongs to each measured generation, and it keeps results from piling up over the
 * rounds.
 */
const generate = async (spec: object) => service.cleanup(await service.generate(spec))

const memo = { format: 'docx', title: 'Memo', blocks: [{ type: 'paragraph', text: 'Rye is up.' }] }
const source = join(base, 'memo.docx')
const first = await service.generate(memo)
if (!first.pdfPath) throw new Error('This benchmark needs LibreOffice and Poppler.')
// soffice names its output after the source, so this name leads to the memo.pdf that pdftoppm
// reads later.
cpSync(first.original.path, source)

/** With a fresh profile, as conversions that may overlap need it, and without the self-test. */
async function bareRender(): Promise<number> {
  const folder = mkdtempSync(join(base, 'bare-'))
  // soffice takes the profile's place as a file URL. Creating the profile happens before the clock
  // starts.
  const profile = `-env:UserInstallation=${pathToFileURL(await createProfile(folder))}`
  return timed(async () => {
    await run('soffice', ['--headless', profile, '--convert-to', 'pdf', '--outdir', folder, source])
    await run('pdftoppm', ['-png', '-r', '144', join(folder, 'memo.pdf'), join(folder, 'page')])
  })
}

await compare({
  what: 'a document of one page, against bare soffice and pdftoppm',
  ours: () => timed(() => generate(memo)),
  baseline: bareRender,
  target: { times: 1.5 },
})

const times = <T>(length: number, make: (n: number) => T) => Array.from({ length }, (_, n) => make(n))
/**
 * With 200 rows of 8 columns a table has 1,600 cells below its headers, so ten of them have
 * 16,000.
 */
const table = {
  type: 'table',
  headers: times(8, column => `Column ${column}`),
  rows: times(200, row => times(8, column => `${row}.${column}`)),
}
/**
 * One sheet has 1,000 rows of 40 numbers, so ten sheets have 400,000 cells.
 */
const sheet = (n: number) => ({
  name: `Sheet ${n}`,
  columns: times(40, column => ({ header: `Column ${column}`, type: 'number' })),
  rows: times(1000, row => times(40, column => row * column)),
})

for (const [what, spec] of [
  ['ten full tables', { format: 'docx', title: 'Tables', blocks: times(10, () => table) }],
  ['ten full sheets', { format: 'xlsx', sheets: times(10, sheet) }],
] as const) {
  await compare({
    what: `the longest stall while ${what} are written and rendered, against idling`,
    ours: () => longestStall(() => generate(spec)),
    baseline: () => longestStall(() => sleep(1000)),
    target: { ms: 100 },
    rounds: 1,
  })
}
rmSync(base, { recursive: true, force: true })
