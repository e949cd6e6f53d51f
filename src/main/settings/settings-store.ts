import { mkdir, readFile, rename } from 'node:fs/promises'
import { dirname } from 'node:path'
import { replaceFile } from '../../node/replace-file.ts'
import { isRecord } from '../../shared/is-record.ts'
import { createLogger, MAIN_EVENTS } from '../log/index.ts'
import { applyChange, type SettingsChange } from './settings-change.ts'
import { SETTINGS_SCHEMA_VERSION, type SettingsDocument, SettingsSchema } from './settings-document.ts'

const log = createLogger('settings')

/** Owns the settings file. The document in memory is the truth; the file follows it, change by change. */
export class SettingsStore {
  readonly #file: string
  readonly #listeners = new Set<(document: SettingsDocument) => void>()
  #current: SettingsDocument
  #saved: SettingsDocument
  #writes: Promise<void> = Promise.resolve()
  #writeError: unknown

  private constructor(file: string, document: SettingsDocument) {
    this.#file = file
    this.#current = document
    this.#saved = document
  }

  /** Never fails: what cannot be used is repaired, and a file that cannot be read at all is kept beside ours. */
  static async open(file: string): Promise<SettingsStore> {
    const { raw, failure } = await readJson(file)
    const parsed = SettingsSchema.safeParse(raw)
    const document = parsed.data ?? SettingsSchema.parse({})
    const from = versionOf(raw)

    let repaired = true
    if (failure) log.warn(MAIN_EVENTS.settingsRepaired, { reason: 'unreadable', code: failure })
    else if (!parsed.success) log.warn(MAIN_EVENTS.settingsRepaired, { reason: 'schema' })
    else if (from !== undefined && from !== SETTINGS_SCHEMA_VERSION) {
      log.info(MAIN_EVENTS.settingsRepaired, { reason: 'migrated', from, to: SETTINGS_SCHEMA_VERSION })
    } else if (JSON.stringify(raw) !== JSON.stringify(document)) {
      log.info(MAIN_EVENTS.settingsRepaired, { reason: 'fields' })
    } else repaired = false

    const store = new SettingsStore(file, document)
    if (failure || !parsed.success) {
      // Where this fails, so does the write that would replace the file.
      await rename(file, `${file}.damaged`).catch(() => {})
    }
    if (repaired) store.#persist()
    log.info(MAIN_EVENTS.settingsLoaded, { repaired, schemaVersion: document.schemaVersion })
    return store
  }

  get current(): SettingsDocument {
    return this.#current
  }

  /** The last document that reached the file. */
  get saved(): SettingsDocument {
    return this.#saved
  }

  /** Takes effect at once. Whether it was also written, `flush` tells. */
  update(change: SettingsChange): SettingsDocument {
    this.#current = SettingsSchema.parse(applyChange(this.#current, change))
    this.#persist()
    for (const listener of this.#listeners) listener(this.#current)
    return this.#current
  }

  subscribe(listener: (document: SettingsDocument) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Waits for the changes made so far; fails when the last write did. */
  async flush(): Promise<void> {
    await this.#writes
    if (this.#writeError) throw this.#writeError
  }

  #persist(): void {
    const document = this.#current
    this.#writes = this.#writes.then(async () => {
      try {
        await mkdir(dirname(this.#file), { recursive: true })
        await replaceFile(this.#file, JSON.stringify(document, null, 2))
        this.#saved = document
        this.#writeError = undefined
      } catch (error) {
        this.#writeError = error
        log.error(MAIN_EVENTS.settingsWriteFailed, error)
      }
    })
  }
}

async function readJson(file: string): Promise<{ raw: unknown; failure?: string }> {
  try {
    return { raw: JSON.parse(await readFile(file, 'utf8')) }
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code
    return code === 'ENOENT' ? { raw: {} } : { raw: {}, failure: code ?? 'parse' }
  }
}

function versionOf(raw: unknown): number | undefined {
  return isRecord(raw) && typeof raw.schemaVersion === 'number' ? raw.schemaVersion : undefined
}
