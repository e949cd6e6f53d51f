import { join } from 'node:path'
import { serialQueue } from '../../../node/serial-queue.ts'
import type { ArtifactPreview, PagePreview } from '../../../shared/files.ts'
import type { ArtifactKind, ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import type { ScalePicture } from '../pictures/scale-picture.ts'
import { ArtifactFiles, sha256Of } from './artifact-files.ts'
import { ArtifactIndex } from './artifact-index.ts'
import { MAX_PICTURE_SIDE } from './artifact-limits.ts'
import { type ArtifactRecord, blobsNamedBy } from './artifact-record.ts'
import {
  type GeneratedBinary,
  type GeneratedOffice,
  type GeneratedText,
  type NewArtifact,
  newAttachment,
  newGeneratedBinary,
  newGeneratedOffice,
  newGeneratedText,
} from './new-artifact.ts'
import { readAttachments } from './picked-files.ts'
import { pagePreviewsOf, previewOf } from './previews.ts'
import { assertProviderSizes, type ProviderBlock, providerBlockOf } from './provider-block.ts'
import { removeRevealCopies, writeRevealCopy } from './reveal-copies.ts'

/**
 * Keeps every file that the person attaches to a task or that is made for one. References travel through the page and
 * the daemon, so each that comes back is checked against its record: a task sees only its own files.
 */
export class ArtifactStore {
  readonly #files: ArtifactFiles
  readonly #index: ArtifactIndex
  readonly #revealRoot: string
  readonly #scalePicture: ScalePicture
  /** Changes run one at a time: garbage collection would delete a blob whose record is still to be written. */
  readonly #queued = serialQueue()

  /** Without `scalePicture` the model gets every picture as it is. */
  constructor(root: string, revealRoot: string, scalePicture: ScalePicture = async picture => picture) {
    this.#files = new ArtifactFiles(root)
    this.#index = new ArtifactIndex(join(root, 'index.sqlite'), this.#files.refs, id =>
      this.#files.readRecord(id),
    )
    this.#revealRoot = revealRoot
    this.#scalePicture = scalePicture
  }

  /** The newest first. */
  latest(kind: ArtifactKind, limit: number): Promise<ArtifactRecord[]> {
    return this.#index.latest(kind, limit)
  }

  async importPickedFiles(conversationId: string, paths: readonly string[]): Promise<ArtifactRef[]> {
    const refs: ArtifactRef[] = []
    for (const file of await readAttachments(paths))
      refs.push(await this.#store(newAttachment(conversationId, file)))
    return refs
  }

  async createGenerated(text: GeneratedText): Promise<ArtifactRef> {
    return this.#store(newGeneratedText(text))
  }

  async createGeneratedBinary(file: GeneratedBinary): Promise<ArtifactRef> {
    return this.#store(newGeneratedBinary(file))
  }

  async createGeneratedOffice(office: GeneratedOffice): Promise<ArtifactRef> {
    const { signal } = office
    if (signal?.aborted)
      throw signal.reason instanceof Error ? signal.reason : new Error('The operation was aborted.')
    const artifact = newGeneratedOffice(office)
    try {
      return await this.#store(artifact, signal)
    } catch (cause) {
      if (!signal?.aborted) throw cause
      // The cancellation is the error to report, even if this fails. The next garbage collection takes the blobs.
      await this.#queued(() => this.#removeRecords([artifact.record.ref.id])).catch(() => {})
      throw new Error('Office artifact persistence was stopped before completion.', { cause })
    }
  }

  /** Fails unless these files are the task's own and fit into one message. */
  async assertReferences(refs: readonly ArtifactRef[], conversationId: string): Promise<void> {
    const records: ArtifactRecord[] = []
    for (const ref of refs) records.push(await this.#recordOfReference(ref, conversationId))
    assertProviderSizes(records)
  }

  async providerBlock(ref: ArtifactRef, conversationId: string): Promise<ProviderBlock> {
    const record = await this.#recordOfReference(ref, conversationId)
    return providerBlockOf(this.#files, ref, record, picture => this.#modelCopy(record, picture))
  }

  /**
   * Made once and kept: a picture drawn anew may differ in some byte, and the provider's cache would be lost from there
   * on.
   */
  async #modelCopy({ ref }: ArtifactRecord, picture: Buffer): Promise<Buffer> {
    const copy = await this.#scalePicture(picture, MAX_PICTURE_SIDE).catch(cause => {
      throw new Error(`${ref.name} is too large for the model and could not be made smaller.`, { cause })
    })
    const sha256 = sha256Of(copy)
    await this.#queued(async () => {
      // The task may have been deleted in the meantime.
      const record = await this.#files.readRecord(ref.id)
      if (!record) return
      await this.#files.persistBlob(sha256, copy)
      await this.#persistRecord({ ...record, modelCopy: { sha256 } })
    })
    return copy
  }

  async preview(artifactId: string, conversationId: string): Promise<ArtifactPreview> {
    const { record, bytes } = await this.verifiedBlob(artifactId, conversationId)
    return previewOf(this.#files, record, bytes)
  }

  async pagePreviews(artifactId: string, conversationId: string): Promise<PagePreview[]> {
    return pagePreviewsOf(this.#files, await this.#requireRecord(artifactId, conversationId))
  }

  async verifiedBlob(
    artifactId: string,
    conversationId: string,
  ): Promise<{ record: ArtifactRecord; bytes: Buffer }> {
    const record = await this.#requireRecord(artifactId, conversationId)
    const bytes = await this.#files.readBlobVerified(record.ref.sha256, 'Artifact integrity check failed.')
    return { record, bytes }
  }

  /** Returns the path of a copy under the artifact's own name, for other programs to open. */
  materializeArtifact(artifactId: string, conversationId: string): Promise<string> {
    return this.#queued(async () => {
      const { record, bytes } = await this.verifiedBlob(artifactId, conversationId)
      return writeRevealCopy(this.#revealRoot, record.ref, bytes)
    })
  }

  /** Removes a task's artifacts, and with them the contents that no other task has. Returns their number. */
  releaseConversation(conversationId: string): Promise<number> {
    return this.#queued(async () => {
      await this.#files.ensureFolders()
      const owned = await this.#index.ofTask(conversationId)
      await this.#removeRecords([...owned.keys()])
      const released = await this.#removeUnnamed([...owned.values()].flatMap(blobsNamedBy))
      await removeRevealCopies(this.#revealRoot, released)
      return owned.size
    })
  }

  /** Removes what a crash or a cancellation has left behind: contents that no record names. */
  async collectGarbage(): Promise<void> {
    await this.#queued(async () => this.#removeUnnamed(await this.#files.blobNames()))
  }

  close(): Promise<void> {
    return this.#index.close()
  }

  /** Returns the names of those that were removed. */
  async #removeUnnamed(blobs: string[]): Promise<string[]> {
    const unnamed = (await this.#index.unnamedAmong(blobs)) ?? []
    for (const name of unnamed) await this.#files.removeBlob(name)
    return unnamed
  }

  #persistRecord(record: ArtifactRecord): Promise<void> {
    return this.#index.put(record, () => this.#files.persistRecord(record))
  }

  #removeRecords(ids: readonly string[]): Promise<void> {
    return this.#index.remove(ids, async () => {
      for (const id of ids) await this.#files.removeRecord(id)
    })
  }

  /** Blobs first: after a crash no record names a content that is not there. */
  #store({ record, blobs }: NewArtifact, signal?: AbortSignal): Promise<ArtifactRef> {
    return this.#queued(async () => {
      await this.#files.ensureFolders()
      for (const [sha256, content] of blobs) {
        signal?.throwIfAborted()
        await this.#files.persistBlob(sha256, content)
      }
      signal?.throwIfAborted()
      await this.#persistRecord(record)
      signal?.throwIfAborted()
      return record.ref
    })
  }

  async #recordOfReference(
    { id, name, sha256 }: ArtifactRef,
    conversationId: string,
  ): Promise<ArtifactRecord> {
    const record = await this.#files.readRecord(id)
    if (record?.conversationId === conversationId && record.ref.sha256 === sha256) return record
    throw new Error(`Attachment ${name} is unavailable in this task.`)
  }

  async #requireRecord(artifactId: string, conversationId: string): Promise<ArtifactRecord> {
    const record = await this.#files.readRecord(artifactId)
    if (record?.conversationId === conversationId) return record
    throw new Error('That artifact is no longer available in this task.')
  }
}
