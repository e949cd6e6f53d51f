/*
 * Each tool maps its arguments to a spec, has the generation service build the file, reads the
 * rendered pages into memory, stores everything as one artifact and tells the model what it may
 * claim about the result. Calls are tracked by thread in a map of abort controllers, and a new
 * call aborts the one still running in its thread. The signal goes along through generation,
 * reading and storing, so an abort can take effect at each stage. The service's temporary files
 * are removed after the artifact is stored or has failed.
 */
import { readFile } from 'node:fs/promises'
import type { DynamicToolResult } from '../../../../shared/daemon/methods.ts'
import {
  MAX_FILE_BYTES,
  MAX_MESSAGE_BYTES,
  MAX_OFFICE_PAGES,
} from '../../../documents/artifacts/artifact-limits.ts'
import type { ArtifactStore } from '../../../documents/artifacts/artifact-store.ts'
import type { OfficeGenerationResult } from '../../../documents/office/generation-service.ts'
import type { ToolArguments } from '../tool-arguments.ts'
import { dynamicToolResult, type ToolCall, type ToolHandlers } from '../tool-call.ts'
import { documentSpec, presentationSpec, sourceReferencesOf, spreadsheetSpec } from './office-arguments.ts'

const SERVICE_LIMITS = {
  defaultTimeoutMs: 50_000,
  maxOutputBytes: MAX_FILE_BYTES,
  maxPages: MAX_OFFICE_PAGES,
}

const RENDERED = 'A rendered PDF preview is attached. Inspect it before making a final quality claim.'
/**
 * The model reads this sentence in the result; without it, nothing would say why no pages are
 * attached.
 */
const NOT_RENDERED =
  'No rendered preview on this Mac — the file passed structural validation only. Do not claim to have visually inspected it.'

type SpecOf = (args: ToolArguments) => object

/** The tools that make a Word, PowerPoint or Excel file and store it, with its rendered pages, as an artifact. */
export class OfficeTools {
  readonly handlers: ToolHandlers = {
    create_document: call => this.#handleOfficeTool(call, documentSpec),
    create_presentation: call => this.#handleOfficeTool(call, presentationSpec),
    create_spreadsheet: call => this.#handleOfficeTool(call, spreadsheetSpec),
  }
  readonly #artifacts: Pick<ArtifactStore, 'createGeneratedOffice'>
  readonly #tempRoot: string
  /** The running call of each thread. */
  readonly #officeOperations = new Map<string, AbortController>()

  constructor(artifacts: Pick<ArtifactStore, 'createGeneratedOffice'>, tempRoot: string) {
    this.#artifacts = artifacts
    this.#tempRoot = tempRoot
  }

  /**
   * An aborted call still counts until it has settled and removed its entry.
   */
  get isBusy(): boolean {
    return this.#officeOperations.size > 0
  }

  /**
   * This only signals. The entry stays until the call's own `finally` runs, and a thread without a
   * call is left alone.
   */
  abort(threadId: string): void {
    this.#officeOperations.get(threadId)?.abort()
  }

  abortAll(): void {
    for (const operation of this.#officeOperations.values()) operation.abort()
  }

  async #handleOfficeTool(call: ToolCall, specOf: SpecOf): Promise<DynamicToolResult> {
    const { threadId } = call
    // The daemon makes one call at a time, so it has given up on one that is still running.
    this.abort(threadId)
    const operation = new AbortController()
    // The new controller takes the place of the aborted one before anything is awaited, so `abort`
    // always reaches the latest call of the thread.
    this.#officeOperations.set(threadId, operation)
    try {
      // The spec is built inside the `try`, so malformed arguments also release the entry. Without
      // `await`, the `finally` would run while the file is still being made, and the call could no
      // longer be aborted.
      return await this.#create(call, specOf(call.args), operation.signal)
    } finally {
      // An aborted call may settle after its successor has registered. If A is replaced by B, A
      // finds B's controller here and must leave it, or B would be lost to `abort` and `isBusy`.
      if (this.#officeOperations.get(threadId) === operation) this.#officeOperations.delete(threadId)
    }
  }

  async #create(
    { conversationId, turnId, args }: ToolCall,
    spec: object,
    signal: AbortSignal,
  ): Promise<DynamicToolResult> {
    const { OfficeGenerationService } = await import('../../../documents/office/index.ts')
    const service = new OfficeGenerationService({ tempRoot: this.#tempRoot, ...SERVICE_LIMITS })
    // This stands before the `try` because a generation that throws returns nothing that could be
    // handed to `cleanup`.
    const generated = await service.generate(spec, { signal })
    try {
      // The render is read from files, so this has to be done before the `finally` below removes
      // them.
      const { previewPdf, renderedPages } = await readRender(generated, signal)
      const artifact = await this.#artifacts.createGeneratedOffice({
        conversationId,
        producerTurnId: turnId,
        name: generated.fileName,
        format: generated.format,
        content: generated.original.bytes,
        previewPdf,
        renderedPages,
        sourceReferences: sourceReferencesOf(args),
        signal,
      })
      // With no miscounted totals the joined text is empty and becomes undefined, which leaves
      // `totals` out of the JSON.
      const verification = {
        structural_checks: 'passed',
        totals: generated.validation.miscountedTotals.join(' ') || undefined,
        rendered_pages: renderedPages.length,
        preview: previewPdf ? RENDERED : NOT_RENDERED,
      }
      return dynamicToolResult(true, { artifact, verification }, [artifact])
    } finally {
      // What cannot be removed now goes at the next launch, and changes nothing of the call's outcome.
      await service.cleanup(generated).catch(() => {})
    }
  }
}

/** Nothing when the file and its pages are more than one message may hold: the file alone is still good. */
async function readRender({ original, pdfPath, validation }: OfficeGenerationResult, signal: AbortSignal) {
  // `readFile` is not given the signal here, so an abort is noticed only between reads.
  const assertWanted = () => {
    if (signal.aborted) throw new Error('Office generation was stopped before it could be saved.')
  }
  assertWanted()
  const previewPdf = pdfPath ? await readFile(pdfPath) : null
  // The file and the PDF count against the limit as well as the pages. The sum is compared as each
  // page is added; reaching the limit exactly is still allowed.
  let totalBytes = original.size + (previewPdf?.length ?? 0)
  const renderedPages = []
  for (const { path, width, height } of validation.pages) {
    assertWanted()
    const content = await readFile(path)
    totalBytes += content.length
    // All or nothing: a null PDF makes the caller report that there is no preview, which would be
    // untrue if some pages were kept.
    if (totalBytes > MAX_MESSAGE_BYTES) return { previewPdf: null, renderedPages: [] }
    renderedPages.push({ content, width, height })
  }
  // An abort during the last read would otherwise go unnoticed here.
  assertWanted()
  return { previewPdf, renderedPages }
}
