/** Stands before a text whose beginning is left out. */
export const EARLIER_OUTPUT_CUT = '[… earlier output truncated …]\n'

/** Keeps the newest output of a stream, in whole chunks. */
export class TailBuffer {
  truncated = false
  readonly #maxBytes: number
  readonly #chunks: string[] = []
  #bytes = 0

  constructor(maxBytes: number) {
    this.#maxBytes = maxBytes
  }

  push(chunk: string): void {
    this.#chunks.push(chunk)
    this.#bytes += Buffer.byteLength(chunk)
    while (this.#bytes > this.#maxBytes && this.#chunks.length > 1) {
      this.#bytes -= Buffer.byteLength(this.#chunks.shift() ?? '')
      this.truncated = true
    }
  }

  text(): string {
    const kept = this.#chunks.join('')
    return this.truncated ? EARLIER_OUTPUT_CUT + kept : kept
  }
}
