import type { FileHandle } from 'node:fs/promises'
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { promisify } from 'node:util'
import { constants, crc32, deflateRaw, deflateRawSync } from 'node:zlib'
import { METHOD } from './zip-format.ts'
import { centralHeader, endRecords, localHeader, type WrittenEntry } from './zip-headers.ts'

const BUFFER_BYTES = 1024 * 1024
/** Up to this size, a trip to the thread pool costs about as much as the work. */
export const SMALL_PIECE_BYTES = 64 * 1024
/** Each piece is deflated by itself and left open at a whole byte; this empty last block then ends the stream. */
const FINAL_BLOCK = Buffer.from([0x03, 0x00])
const OPEN_ENDED = { level: 6, finishFlush: constants.Z_SYNC_FLUSH }
/** The directory of a large archive, written in one go, would hold the main thread for a noticeable time. */
const HEADERS_AT_ONCE = 250
const deflateInPool = promisify(deflateRaw)

export type Pieces = Iterable<Uint8Array> | AsyncIterable<Uint8Array>

/**
 * Writes an archive of any size into an empty file, one entry after the other. It holds one piece at a time, hands it
 * to zlib whole (a stream for each entry takes several times as long), and then yields to the event loop.
 */
export class ZipWriter {
  readonly #file: FileHandle
  readonly #modified: Date
  readonly #entries: WrittenEntry[] = []
  readonly #buffer = Buffer.allocUnsafe(BUFFER_BYTES)
  #buffered = 0
  #flushed = 0

  constructor(file: FileHandle, modified: Date) {
    this.#file = file
    this.#modified = modified
  }

  /** A piece's memory may be used again as soon as the next is asked for. */
  async add(name: string, pieces: Pieces, compress: boolean): Promise<void> {
    const entry: WrittenEntry = {
      name: Buffer.from(name),
      method: compress ? METHOD.deflated : METHOD.stored,
      modified: this.#modified,
      crc: 0,
      size: 0,
      packedSize: 0,
      offset: this.#length,
    }
    await this.#append(localHeader(entry))
    const start = this.#length
    for await (const piece of pieces) {
      // zlib's crc32 starts over when it is given no bytes.
      if (piece.length === 0) continue
      entry.crc = crc32(piece, entry.crc)
      entry.size += piece.length
      for (const packed of compress ? await deflate(piece) : [piece]) await this.#append(packed)
      await yieldToEventLoop()
    }
    if (compress) await this.#append(FINAL_BLOCK)
    entry.packedSize = this.#length - start
    await this.#overwrite(localHeader(entry), entry.offset)
    this.#entries.push(entry)
  }

  async finish(): Promise<void> {
    const start = this.#length
    for (const [index, entry] of this.#entries.entries()) {
      if (index % HEADERS_AT_ONCE === 0) await yieldToEventLoop()
      await this.#append(centralHeader(entry))
    }
    await this.#append(endRecords(this.#entries.length, start, this.#length))
    await this.#flush()
  }

  get #length(): number {
    return this.#flushed + this.#buffered
  }

  async #append(bytes: Uint8Array): Promise<void> {
    if (this.#buffered + bytes.length > BUFFER_BYTES) await this.#flush()
    if (bytes.length > BUFFER_BYTES) return this.#write(bytes)
    this.#buffer.set(bytes, this.#buffered)
    this.#buffered += bytes.length
  }

  /** A header is never split by a flush: it lies whole in the buffer or whole in the file. */
  async #overwrite(header: Buffer, offset: number): Promise<void> {
    if (offset >= this.#flushed) this.#buffer.set(header, offset - this.#flushed)
    else await this.#file.write(header, 0, header.length, offset)
  }

  async #flush(): Promise<void> {
    await this.#write(this.#buffer.subarray(0, this.#buffered))
    this.#buffered = 0
  }

  async #write(bytes: Uint8Array): Promise<void> {
    await this.#file.appendFile(bytes)
    this.#flushed += bytes.length
  }
}

/** The halves of a large piece are deflated side by side, which leaves two of the pool's threads to the rest. */
async function deflate(piece: Uint8Array): Promise<Buffer[]> {
  if (piece.length <= SMALL_PIECE_BYTES) return [deflateRawSync(piece, OPEN_ENDED)]
  const middle = piece.length >>> 1
  const halves = [piece.subarray(0, middle), piece.subarray(middle)]
  return Promise.all(
    halves.map(half => deflateInPool(half, { ...OPEN_ENDED, chunkSize: 4 * SMALL_PIECE_BYTES })),
  )
}
