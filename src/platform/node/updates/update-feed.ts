import { hash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { replaceFile } from '../../../node/replace-file.ts'
import type { Offer, UpdateEvents } from '../../contract.ts'
import { fault } from '../../fault.ts'
import { fetchBytes } from './fetch-bytes.ts'
import type { Successor } from './install.ts'
import { isNewer } from './newer-version.ts'
import type { Offered } from './update-offer.ts'

const DOWNLOAD_WITHIN_MS = 30 * 60_000

export interface FeedParts {
  url: string
  key: string
  /** The version that runs. */
  running: string
  /** Where the archive is kept until it is installed. */
  file: string
  /** Fails for an archive that could not be installed. */
  tryOut: (successor: Successor) => Promise<void>
  raise: <K extends keyof UpdateEvents>(name: K, event: UpdateEvents[K]) => void
}

/** An archive that can be checked. */
type SignedFile = Required<Offered['files'][0]>

/** One feed: what it offers, and the archive that was fetched from it. Once closed it is silent. */
export class Feed {
  readonly #parts: FeedParts
  readonly #closed = new AbortController()
  #checking: Promise<Offer> | undefined
  #downloads = Promise.resolve()
  #ready: { version: string; file: SignedFile } | undefined

  constructor(parts: FeedParts) {
    this.#parts = parts
  }

  /** Rejects when the offer cannot be fetched. A download that it starts reports through events. */
  check(): Promise<Offer> {
    this.#checking ??= this.#check().finally(() => {
      this.#checking = undefined
    })
    return this.#checking
  }

  /** The version of the last `downloaded` event. */
  get ready(): string | undefined {
    return this.#ready?.version
  }

  /** That version with its archive, which is fetched again when another program has cleaned the cache folder. */
  async successor(): Promise<Successor> {
    if (!this.#ready) throw fault('FAILED', 'No update has been downloaded.')
    const { version, file } = this.#ready
    return { version, archive: await this.#archive(file) }
  }

  close(): void {
    this.#closed.abort()
    rmSync(this.#parts.file, { force: true })
  }

  async #check(): Promise<Offer> {
    const { url, key, running, file } = this.#parts
    this.#raise('checking', {})
    // Imported late: it needs the schema library, which would slow the start.
    const { readOffer } = await import('./update-offer.ts')
    const offer = await readOffer(url, key, this.#closed.signal)
    if (isNewer(offer.version, running)) {
      this.#raise('available', offer)
      // One after the other, so that the second offer of one archive finds it there.
      this.#downloads = this.#downloads.then(() => this.#download(offer))
    } else {
      this.#raise('none', {})
      // Deletes the archive left by the update that is now running.
      if (!this.#ready) await rm(file, { force: true })
    }
    return offer
  }

  async #download(offer: Offered): Promise<void> {
    const { version, files } = offer
    const [{ url, size, sha512 }] = files
    // Nothing is fetched that could not be checked.
    if (!sha512) return
    const file = { url, size, sha512 }
    try {
      await this.#parts.tryOut({ version, archive: await this.#archive(file) })
      this.#ready = { version, file }
      this.#raise('downloaded', offer)
    } catch (error) {
      this.#raise('error', error as Error)
    }
  }

  async #archive(file: SignedFile): Promise<Uint8Array> {
    return (await this.#kept(file.sha512)) ?? this.#fetch(file)
  }

  async #fetch({ url: name, size, sha512 }: SignedFile): Promise<Uint8Array> {
    const { url, file } = this.#parts
    let reported = 0
    const archive = await fetchBytes(`${url}/${name}`, {
      maxBytes: size,
      withinMs: DOWNLOAD_WITHIN_MS,
      stopped: this.#closed.signal,
      onReceived: bytes => {
        const percent = Math.floor((bytes / size) * 100)
        if (percent > reported) this.#raise('progress', { percent })
        reported = percent
      },
    })
    if (!archive) throw fault('FAILED', 'The feed names an archive that it does not have.')
    if (sha512Of(archive) !== sha512) throw fault('FAILED', 'The archive has another sha512 than was signed.')
    await mkdir(dirname(file), { recursive: true, mode: 0o700 })
    await replaceFile(file, archive, { beforeRename: () => this.#closed.signal.throwIfAborted() })
    return archive
  }

  /** The archive when it is there and whole, perhaps from an earlier start. */
  async #kept(sha512: string): Promise<Uint8Array | null> {
    const archive = await readFile(this.#parts.file).catch(() => null)
    return archive && sha512Of(archive) === sha512 ? archive : null
  }

  #raise: FeedParts['raise'] = (name, event) => {
    if (!this.#closed.signal.aborted) this.#parts.raise(name, event)
  }
}

const sha512Of = (bytes: Uint8Array): string => hash('sha512', bytes, 'base64')
