import { createHash } from 'node:crypto'
import { chmod, mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { replaceFile } from '../../../node/replace-file.ts'
import { createLogger } from '../../log/index.ts'
import { namesIn } from '../file-access.ts'
import { type ArtifactRecord, blobsNamedBy, isSha256, toArtifactRecord } from './artifact-record.ts'

const log = createLogger('artifacts')

export const sha256Of = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex')

/** The store on disk: `blobs/<sha256>` holds each content once, `refs/<id>.json` the record of each artifact. */
export class ArtifactFiles {
  readonly blobs: string
  readonly refs: string

  constructor(root: string) {
    this.blobs = join(root, 'blobs')
    this.refs = join(root, 'refs')
  }

  async ensureFolders(): Promise<void> {
    for (const folder of [this.blobs, this.refs]) {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      await chmod(folder, 0o700)
    }
  }

  async persistBlob(sha256: string, content: Uint8Array): Promise<void> {
    const path = this.#blobPath(sha256)
    const stored = await readFile(path).catch(() => null)
    if (!stored) await replaceFile(path, content)
    else if (!stored.equals(content)) throw new Error('The artifact store contains a hash collision.')
  }

  /** Fails with `errorMessage` when the bytes on disk are no longer those that were stored. */
  async readBlobVerified(sha256: string, errorMessage: string): Promise<Buffer> {
    const bytes = await readFile(this.#blobPath(sha256))
    if (sha256Of(bytes) !== sha256) throw new Error(errorMessage)
    return bytes
  }

  persistRecord(record: ArtifactRecord): Promise<void> {
    return replaceFile(this.#recordPath(record.ref.id), JSON.stringify(record))
  }

  async readRecord(id: string): Promise<ArtifactRecord | undefined> {
    if (!/^[0-9a-f-]{36}$/i.test(id)) return undefined
    try {
      return toArtifactRecord(JSON.parse(await readFile(this.#recordPath(id), 'utf8')))
    } catch {
      return undefined // Missing and damaged are the same to every caller.
    }
  }

  removeRecord(id: string): Promise<void> {
    return rm(this.#recordPath(id), { force: true })
  }

  /** Every record that can be read, by the id under which it is filed. */
  async records(): Promise<Map<string, ArtifactRecord>> {
    const records = new Map<string, ArtifactRecord>()
    for (const id of idsAmong(await namesIn(this.refs))) {
      const record = await this.readRecord(id)
      if (record) records.set(id, record)
    }
    return records
  }

  /** Undefined unless every record could be read: one that cannot may name any blob. */
  async referencedBlobs(): Promise<Set<string> | undefined> {
    const names = await readdir(this.refs).catch(() => null)
    if (!names) {
      log.warn('artifacts.gc_aborted', { reason: 'the refs directory could not be listed' })
      return undefined
    }
    const referenced = new Set<string>()
    for (const id of idsAmong(names)) {
      const record = await this.readRecord(id)
      if (!record) {
        log.warn('artifacts.gc_aborted', { reason: 'a ref could not be read', ref: `${id}.json` })
        return undefined
      }
      for (const sha256 of blobsNamedBy(record)) referenced.add(sha256)
    }
    return referenced
  }

  /** What a crash left half written goes too. */
  async removeBlobsExcept(kept: ReadonlySet<string>): Promise<void> {
    for (const name of await namesIn(this.blobs)) {
      if (!kept.has(name)) await rm(join(this.blobs, name), { recursive: true, force: true })
    }
  }

  #blobPath(sha256: string): string {
    if (!isSha256(sha256)) throw new Error('Invalid artifact hash.')
    return join(this.blobs, sha256)
  }

  #recordPath(id: string): string {
    return join(this.refs, `${id}.json`)
  }
}

const idsAmong = (names: string[]): string[] =>
  names.filter(name => name.endsWith('.json')).map(name => basename(name, '.json'))
