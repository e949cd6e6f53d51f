import { createHash } from 'node:crypto'
import { chmod, mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../../../node/replace-file.ts'
import { namesIn } from '../file-access.ts'
import { type ArtifactRecord, isSha256, toArtifactRecord } from './artifact-record.ts'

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

  /** What a crash left half written is listed too. */
  blobNames(): Promise<string[]> {
    return namesIn(this.blobs)
  }

  removeBlob(name: string): Promise<void> {
    return rm(join(this.blobs, name), { recursive: true, force: true })
  }

  #blobPath(sha256: string): string {
    if (!isSha256(sha256)) throw new Error('Invalid artifact hash.')
    return join(this.blobs, sha256)
  }

  #recordPath(id: string): string {
    return join(this.refs, `${id}.json`)
  }
}
