import { lstat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { OfficeFormat } from '../artifacts/artifact-record.ts'
import { stemOf } from '../artifacts/file-names.ts'
import { OfficeGenerationError } from './office-error.ts'
import { boundedPositive, type OfficeOperationOptions, OperationDeadline } from './operation-deadline.ts'
import {
  createPrivateFolder,
  createPrivateRoot,
  discardFolder,
  movePrivately,
  removeFolder,
  writePrivateFile,
} from './private-files.ts'
import { type OfficeCapabilities, probePrograms } from './rendering/probe-programs.ts'
import { type Render, renderPages } from './rendering/render-pages.ts'
import type { PageReport, PdfReport } from './rendering/validate-render.ts'
import { safeFileName } from './safe-file-name.ts'
import { miscountedTotals } from './spec/miscounted-totals.ts'
import type { OfficeSpec } from './spec/office-spec.ts'
import { assertValidOfficeSpec } from './spec/validate-spec.ts'
import { OFFICE_TEMP_PREFIX } from './temp-prefix.ts'
import type { OoxmlReport } from './writers/validate-ooxml.ts'
import { writeInWorker } from './writers/write-in-worker.ts'

const DEFAULT_TIMEOUT_MS = 120_000
const DEFAULT_MAX_OUTPUT_BYTES = 25 * 1024 * 1024

export interface OfficeServiceOptions {
  /** Where the private folders are made. */
  tempRoot?: string
  /** For one whole call. When it is over while the pages are drawn, the file comes without a render. */
  defaultTimeoutMs?: number
  /** For the file, the PDF and each page image, one by one. */
  maxOutputBytes?: number
  /** A file that prints more pages comes without a render. */
  maxPages?: number
}

export interface OfficeGenerationResult {
  format: OfficeFormat
  fileName: string
  mimeType: string
  /** Holds every path named here, until the result is handed to `cleanup`. */
  temporaryRoot: string
  original: { path: string; bytes: Uint8Array; size: number }
  /** Null when nothing was rendered. */
  pdfPath: string | null
  pngPaths: string[]
  validation: {
    valid: true
    ooxml: OoxmlReport
    pdf: PdfReport | null
    pages: PageReport[]
    visualInspectionRequired: boolean
    /** A sentence for each sheet whose totals may leave out rows. */
    miscountedTotals: string[]
  }
}

/**
 * Turns a spec into a checked Word, PowerPoint or Excel file and, where LibreOffice and Poppler are installed, into a
 * PDF and an image of each page. Calls may overlap: each works in a folder of its own.
 */
export class OfficeGenerationService {
  readonly #tempRoot: string
  readonly #defaultTimeoutMs: number
  readonly #maxBytes: number
  readonly #maxPages: number
  readonly #ownedRoots = new Set<string>()

  constructor({
    tempRoot = tmpdir(),
    defaultTimeoutMs = DEFAULT_TIMEOUT_MS,
    maxOutputBytes = DEFAULT_MAX_OUTPUT_BYTES,
    maxPages = Number.POSITIVE_INFINITY,
  }: OfficeServiceOptions = {}) {
    this.#tempRoot = resolve(tempRoot)
    this.#defaultTimeoutMs = boundedPositive(defaultTimeoutMs, 'default timeout')
    this.#maxBytes = boundedPositive(maxOutputBytes, 'maximum output size')
    this.#maxPages = maxPages
  }

  /** A program that is missing or broken is an answer, not a failure. */
  async probeCapabilities(options: OfficeOperationOptions = {}): Promise<OfficeCapabilities> {
    const deadline = new OperationDeadline(options, this.#defaultTimeoutMs)
    const scratch = await createPrivateRoot(this.#tempRoot, `${OFFICE_TEMP_PREFIX}probe-`)
    return probePrograms(scratch, deadline).finally(() => discardFolder(scratch))
  }

  /** `spec` is to be an `OfficeSpec`, and is checked in full. A call that fails leaves nothing on disk. */
  async generate(spec: unknown, options: OfficeOperationOptions = {}): Promise<OfficeGenerationResult> {
    assertValidOfficeSpec(spec)
    const deadline = new OperationDeadline(options, this.#defaultTimeoutMs)
    const root = await createPrivateRoot(this.#tempRoot, OFFICE_TEMP_PREFIX)
    try {
      const result = await this.#generateIn(root, spec, deadline)
      this.#ownedRoots.add(root)
      return result
    } catch (cause) {
      await discardFolder(root)
      if (cause instanceof OfficeGenerationError) throw cause
      throw new OfficeGenerationError('generation_failed', 'Orvo could not generate the Office file.', {
        cause,
      })
    }
  }

  /** Removes the folder of a result of this instance, and never anything else. */
  async cleanup(target: OfficeGenerationResult | string): Promise<void> {
    const root = resolve(typeof target === 'string' ? target : target.temporaryRoot)
    if (!this.#ownedRoots.has(root)) {
      throw new OfficeGenerationError(
        'unsafe_cleanup',
        'Orvo refused to remove an unowned temporary directory.',
      )
    }
    // A root that is already gone is as good as removed.
    const found = await lstat(root).catch(() => undefined)
    if (found && !found.isDirectory()) {
      throw new OfficeGenerationError('unsafe_cleanup', 'Orvo refused to remove an unsafe temporary path.')
    }
    await removeFolder(root)
    this.#ownedRoots.delete(root)
  }

  async #generateIn(
    root: string,
    spec: OfficeSpec,
    deadline: OperationDeadline,
  ): Promise<OfficeGenerationResult> {
    const { format } = spec
    const work = await createPrivateFolder(root, '.work')
    const pagesFolder = await createPrivateFolder(root, 'pages')
    // Side by side, for each takes a good part of the time of a small file. Both end before either fails the call.
    const limits = deadline.remaining()
    const probing = this.probeCapabilities(limits)
    const writing = writeInWorker({ spec, maxBytes: this.#maxBytes }, limits)
    await Promise.allSettled([probing, writing])
    const programs = await unlessTimedOut(probing)
    const { bytes, ooxml } = await writing

    const fileName = safeFileName(spec.fileName, format, titleOf(spec))
    const path = join(root, fileName)
    // The converter gets a copy under a fixed name: no word of the agent's reaches a command line.
    const source = join(work, `source.${format}`)
    await Promise.all([writePrivateFile(path, bytes), writePrivateFile(source, bytes)])

    const caps = { maxBytes: this.#maxBytes, maxPages: this.#maxPages }
    const render = programs?.available
      ? await unlessTimedOut(renderPages({ programs, work, source, format, deadline, ...caps }))
      : null
    const kept = render && (await moveRender(render, join(root, `${stemOf(fileName)}.pdf`), pagesFolder))
    await removeFolder(work)

    const { pdf = null, pages = [] } = kept ?? {}
    return {
      format,
      fileName,
      mimeType: ooxml.mimeType,
      temporaryRoot: root,
      original: { path, bytes, size: bytes.length },
      pdfPath: pdf?.path ?? null,
      pngPaths: pages.map(page => page.path),
      validation: {
        valid: true,
        ooxml,
        pdf,
        pages,
        visualInspectionRequired: pdf !== null,
        miscountedTotals: miscountedTotals(spec),
      },
    }
  }
}

/** A file that is written is worth keeping, also when there was no time to draw its pages. */
async function unlessTimedOut<T>(step: Promise<T>): Promise<T | null> {
  try {
    return await step
  } catch (error) {
    if (error instanceof OfficeGenerationError && error.code === 'timeout') return null
    throw error
  }
}

function titleOf(spec: OfficeSpec): string {
  switch (spec.format) {
    case 'docx':
      return spec.title
    case 'pptx':
      return spec.title ?? spec.slides[0].title
    case 'xlsx':
      return spec.title ?? spec.sheets[0].name
  }
}

async function moveRender(render: Render, pdfPath: string, pagesFolder: string): Promise<Render> {
  await movePrivately(render.pdf.path, pdfPath)
  const pages: PageReport[] = []
  for (const image of render.pages) {
    const path = join(pagesFolder, `page-${String(image.page).padStart(4, '0')}.png`)
    await movePrivately(image.path, path)
    pages.push({ ...image, path })
  }
  return { pdf: { ...render.pdf, path: pdfPath }, pages }
}
