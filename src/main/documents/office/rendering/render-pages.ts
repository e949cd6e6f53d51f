import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { childEnvironment } from '../../../../node/child-environment.ts'
import type { OfficeFormat } from '../../artifacts/artifact-record.ts'
import type { OfficeErrorCode } from '../office-error.ts'
import type { OperationDeadline } from '../operation-deadline.ts'
import { createPrivateFolder } from '../private-files.ts'
import { createProfile } from './libreoffice-profile.ts'
import { runOfficeProcess } from './office-process.ts'
import type { RenderPrograms } from './probe-programs.ts'
import {
  countPdfPages,
  orderedRasterPaths,
  type PageReport,
  type PdfReport,
  validatePdf,
  validatePngPages,
} from './validate-render.ts'

const UNATTENDED = [
  '--headless',
  '--nologo',
  '--nodefault',
  '--nolockcheck',
  '--norestore',
  '--nofirststartwizard',
]
const PDF_FILTERS = {
  docx: 'pdf:writer_pdf_Export',
  pptx: 'pdf:impress_pdf_Export',
  xlsx: 'pdf:calc_pdf_Export',
}
const DOTS_PER_INCH = '144'

interface RenderJob {
  programs: RenderPrograms
  /** The folder in which all is written, the programs' own temporary files too. */
  work: string
  /** A file named "source". */
  source: string
  format: OfficeFormat
  deadline: OperationDeadline
  maxBytes: number
  maxPages: number
}

export interface Render {
  pdf: PdfReport
  pages: PageReport[]
}

/** Has LibreOffice print the file to a PDF, and Poppler draw its pages. Null when it has too many. */
export async function renderPages(job: RenderJob): Promise<Render | null> {
  const { programs, work, source, format, deadline, maxBytes, maxPages } = job
  const profile = await createProfile(work)
  const converted = await createPrivateFolder(work, 'converted')
  const raster = await createPrivateFolder(work, 'raster')
  const env = { ...childEnvironment(), TMPDIR: await createPrivateFolder(work, 'process-temp') }
  const run = (program: string, failureCode: OfficeErrorCode, args: string[]) =>
    runOfficeProcess(program, args, { cwd: work, env, failureCode, ...deadline.remaining() })

  await run(programs.soffice.path, 'conversion_failed', [
    ...UNATTENDED,
    `-env:UserInstallation=${pathToFileURL(profile)}`,
    ...['--convert-to', PDF_FILTERS[format], '--outdir', converted, source],
  ])
  const pdfPath = join(converted, 'source.pdf')
  // Before the PDF is judged: one that is not kept must not fail the call by its size.
  if ((await countPdfPages(pdfPath)) > maxPages) return null
  const pdf = await validatePdf(pdfPath, maxBytes)

  await run(programs.pdftoppm.path, 'rasterization_failed', [
    '-png',
    '-r',
    DOTS_PER_INCH,
    pdfPath,
    join(raster, 'page'),
  ])
  return { pdf, pages: await validatePngPages(await orderedRasterPaths(raster), maxBytes) }
}
