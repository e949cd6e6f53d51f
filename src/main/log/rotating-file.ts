import { appendFile, rename, rm, stat } from 'node:fs/promises'

export interface RotationLimits {
  /** The size at which the file is rotated. */
  maxBytes?: number
  /** How many files are kept, the current one included. */
  maxFiles?: number
}

/** A log that keeps its newest part: "main.log", and before it "main.log.1" and so on. */
export class RotatingFile {
  readonly #path: string
  readonly #maxBytes: number
  readonly #maxFiles: number
  /** Undefined until the file was looked at. */
  #bytes: number | undefined
  #chain: Promise<void> = Promise.resolve()

  constructor(path: string, { maxBytes = 2 * 1024 * 1024, maxFiles = 5 }: RotationLimits = {}) {
    this.#path = path
    this.#maxBytes = maxBytes
    this.#maxFiles = maxFiles
  }

  /** In the order of the calls. */
  append(text: string): void {
    this.#chain = this.#chain
      .then(async () => {
        // Counted when written, not when queued, or a burst of lines would rotate the older files away.
        this.#bytes = (this.#bytes ?? (await sizeOf(this.#path))) + Buffer.byteLength(text)
        if (this.#bytes > this.#maxBytes) await this.#rotate()
        await appendFile(this.#path, text, { mode: 0o600 })
      })
      // A log that cannot be written must stop neither its caller nor the next line.
      .catch(() => {})
  }

  /** Resolves once everything appended before the call is in the file. */
  flush(): Promise<void> {
    return this.#chain
  }

  async #rotate(): Promise<void> {
    const older = (age: number) => (age === 0 ? this.#path : `${this.#path}.${age}`)
    for (let age = this.#maxFiles - 2; age >= 0; age--) {
      await rename(older(age), older(age + 1)).catch(() => {}) // the first rotations find gaps
    }
    await rm(older(this.#maxFiles), { force: true }).catch(() => {}) // left by a build that kept more
    this.#bytes = 0
  }
}

const sizeOf = (path: string): Promise<number> =>
  stat(path).then(
    found => found.size,
    () => 0, // no log yet
  )
