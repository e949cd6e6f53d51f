import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import type * as z from 'zod'
import { replaceFile } from '../../../node/replace-file.ts'
import { serialQueue } from '../../../node/serial-queue.ts'

/** One record in a file that only its owner may read. It is read once; from then on only our own changes count. */
export class SecretFile<Stored> {
  readonly #path: string
  readonly #schema: z.ZodType<Stored>
  #stored: Promise<Stored | null> | undefined
  readonly #writeQueue = serialQueue()

  constructor(path: string, schema: z.ZodType<Stored>) {
    this.#path = path
    this.#schema = schema
  }

  /** Null for a file that is missing or makes no sense; the next change replaces it. */
  read(): Promise<Stored | null> {
    this.#stored ??= readFile(this.#path, 'utf8').then(
      text => this.#recordIn(text),
      () => null,
    )
    return this.#stored
  }

  /**
   * Stores what is made of the record, and returns whether it did: null leaves the record as it is. Changes wait for
   * one another, so that none brings back what another has replaced.
   */
  change(make: (stored: Stored | null) => Promise<Stored | null>): Promise<boolean> {
    return this.#writeQueue(async () => {
      const next = await make(await this.read())
      if (next === null) return false
      await mkdir(dirname(this.#path), { recursive: true })
      await replaceFile(this.#path, JSON.stringify(next, null, 2))
      this.#stored = Promise.resolve(next)
      return true
    })
  }

  /** The record is forgotten even when its file cannot be deleted. */
  remove(): Promise<void> {
    return this.#writeQueue(async () => {
      this.#stored = Promise.resolve(null)
      await rm(this.#path, { force: true })
    })
  }

  #recordIn(text: string): Stored | null {
    try {
      return this.#schema.parse(JSON.parse(text))
    } catch {
      return null
    }
  }
}
