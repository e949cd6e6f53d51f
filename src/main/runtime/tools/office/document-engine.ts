import type { DocumentEngineStatus } from '../../../../shared/application.ts'

/** The person may install the programs while we run. */
const DOCUMENT_ENGINE_TTL_MS = 60_000
const PROBE_TIMEOUT_MS = 5000

/** A probe that has not run, or has failed, is no proof that anything is missing. */
const PRESUMED: DocumentEngineStatus = { available: true, missing: [] }

/** Whether the programs that render office files are installed, as last probed. */
export class DocumentEngine {
  readonly #probe: () => Promise<DocumentEngineStatus>
  #cached: { status: DocumentEngineStatus; probedAt: number } | undefined
  #documentEngineProbe: Promise<DocumentEngineStatus> | undefined

  constructor(probe: () => Promise<DocumentEngineStatus>) {
    this.#probe = probe
  }

  /** Never fails. Callers that come together share one probe. */
  async status(): Promise<DocumentEngineStatus> {
    if (this.#cached && Date.now() - this.#cached.probedAt < DOCUMENT_ENGINE_TTL_MS)
      return this.#cached.status
    this.#documentEngineProbe ??= this.#probeNow().finally(() => {
      this.#documentEngineProbe = undefined
    })
    return this.#documentEngineProbe
  }

  /** For those who cannot wait: the last answer, however old. A stale one is refreshed for the next caller. */
  snapshot(): DocumentEngineStatus {
    void this.status()
    return this.#cached?.status ?? PRESUMED
  }

  async #probeNow(): Promise<DocumentEngineStatus> {
    const status = await this.#probe().catch(() => undefined)
    if (status) this.#cached = { status, probedAt: Date.now() }
    return status ?? PRESUMED
  }
}

export async function probeDocumentEngine(tempRoot: string): Promise<DocumentEngineStatus> {
  const { OfficeGenerationService } = await import('../../../documents/office/index.ts')
  const service = new OfficeGenerationService({ tempRoot })
  const { available, soffice, pdftoppm } = await service.probeCapabilities({ timeoutMs: PROBE_TIMEOUT_MS })
  const missing: DocumentEngineStatus['missing'] = []
  if (!soffice.available) missing.push('LibreOffice')
  if (!pdftoppm.available) missing.push('Poppler')
  return { available, missing }
}
