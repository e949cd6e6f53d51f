import { createHash } from 'node:crypto'
import { closeSync, fstatSync, openSync, read, readSync } from 'node:fs'
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { promisify } from 'node:util'
import { errMessage } from '../../../shared/err-message.ts'
import { fileIdentity, READ_UNTRUSTED } from '../file-access.ts'
import { type Pieces, SMALL_PIECE_BYTES, type ZipWriter } from '../zip/zip-writer.ts'
import { jsonPieces } from './json-pieces.ts'

const CHUNK_BYTES = 1024 * 1024
const readInPool = promisify(read)

/** Fills the archive, and keeps account of what went in and what had to be left out. */
export class ExportArchive {
  readonly entries: { path: string; byteSize: number; sha256: string }[] = []
  readonly skipped: { path: string; reason: string }[] = []
  readonly #zip: ZipWriter
  readonly #ownFiles: ReadonlySet<string>
  readonly #chunk = Buffer.allocUnsafe(CHUNK_BYTES)

  /** `ownFiles` are the archive and the one it replaces: saved inside the workspace, it must not copy itself. */
  constructor(zip: ZipWriter, ownFiles: ReadonlySet<string>) {
    this.#zip = zip
    this.#ownFiles = ownFiles
  }

  skip(path: string, reason: string): void {
    this.skipped.push({ path, reason })
  }

  addText(path: string, texts: Iterable<string>): Promise<void> {
    return this.#add(path, encoded(texts), true)
  }

  addJson(path: string, value: object): Promise<void> {
    return this.addText(path, jsonPieces(value))
  }

  /** Returns whether the file went in. One that cannot be opened is skipped; a failure after that ends the export. */
  async addFile(path: string, source: string, { compress = true } = {}): Promise<boolean> {
    // A long run of empty or unreadable files would otherwise block the event loop.
    await yieldToEventLoop()
    let file: number
    try {
      file = openSync(source, READ_UNTRUSTED)
    } catch (error) {
      this.skip(path, `the file could not be read: ${errMessage(error)}`)
      return false
    }
    try {
      const stats = fstatSync(file)
      if (!stats.isFile()) this.skip(path, 'the entry is not a regular file')
      if (!stats.isFile() || this.#ownFiles.has(fileIdentity(stats))) return false
      await this.#add(path, this.#chunks(file, stats.size), compress)
      return true
    } finally {
      closeSync(file)
    }
  }

  /** Only up to the size that the file had: one that keeps growing would never end. */
  async *#chunks(file: number, size: number): AsyncGenerator<Uint8Array> {
    for (let at = 0; at < size; ) {
      const wanted = Math.min(size - at, CHUNK_BYTES)
      const got =
        wanted <= SMALL_PIECE_BYTES
          ? readSync(file, this.#chunk, 0, wanted, at)
          : (await readInPool(file, this.#chunk, 0, wanted, at)).bytesRead
      if (got === 0) return
      at += got
      yield this.#chunk.subarray(0, got)
    }
  }

  async #add(path: string, pieces: Pieces, compress: boolean): Promise<void> {
    const hash = createHash('sha256')
    let byteSize = 0
    async function* measured() {
      for await (const piece of pieces) {
        hash.update(piece)
        byteSize += piece.length
        yield piece
      }
    }
    await this.#zip.add(path, measured(), compress)
    this.entries.push({ path, byteSize, sha256: hash.digest('hex') })
  }
}

/** Short texts are joined, since each piece is compressed by itself. */
function* encoded(texts: Iterable<string>): Generator<Uint8Array> {
  let joined = ''
  for (const text of texts) {
    joined += text
    if (joined.length < SMALL_PIECE_BYTES) continue
    yield Buffer.from(joined)
    joined = ''
  }
  yield Buffer.from(joined)
}
