import { appendFile, mkdir, rename, rm, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { redact } from './redact.ts'
import type { SerializedError } from './serialize-error.ts'

export type LogLevel = 'debug' | 'info' | 'warn' | 'error'
export type LogFields = Record<string, unknown>

export interface LogRecord {
  t: number
  level: LogLevel
  scope: string
  event: string
  fields?: LogFields
  err?: SerializedError
}

export interface LogOptions {
  file: string
  minLevel?: LogLevel
  /** The size at which the file is rotated. */
  maxBytes?: number
  /** How many files are kept, the current one included. */
  maxFiles?: number
  /** Also show each record on the console. */
  console?: boolean
}

const DEFAULT_OPTIONS = { minLevel: 'info', maxBytes: 2 * 1024 * 1024, maxFiles: 5, console: false } as const
const LEVEL_RANK: Record<LogLevel, number> = { debug: 10, info: 20, warn: 30, error: 40 }
const MAX_BACKLOG = 500

/** One JSON line a record, in the order of the calls. Records made before `init` wait for the file. */
export class LogSink {
  #options: Required<LogOptions> | undefined
  #backlog: LogRecord[] = []
  #bytes = 0
  #chain: Promise<void> = Promise.resolve()

  /** Fails when the log's folder cannot be made; records then go on waiting. */
  async init(options: LogOptions): Promise<void> {
    await mkdir(dirname(options.file), { recursive: true, mode: 0o700 })
    this.#bytes = await stat(options.file).then(
      found => found.size,
      () => 0, // no log yet
    )
    this.#options = { ...DEFAULT_OPTIONS, ...options }
    for (const record of this.#backlog.splice(0)) this.write(record)
  }

  write(record: LogRecord): void {
    const options = this.#options
    if (!options) {
      if (this.#backlog.length < MAX_BACKLOG) this.#backlog.push(record)
      if (process.env.NODE_ENV !== 'production') echo(record)
      return
    }
    if (LEVEL_RANK[record.level] < LEVEL_RANK[options.minLevel]) return
    if (options.console) echo(record)
    const line = `${encode(record)}\n`
    this.#chain = this.#chain
      .then(async () => {
        // Counted when written, not when queued, or a burst of lines would rotate the older files away.
        this.#bytes += Buffer.byteLength(line)
        if (this.#bytes > options.maxBytes) await this.#rotate(options)
        await appendFile(options.file, line, { mode: 0o600 })
      })
      // A log that cannot be written must stop neither its caller nor the next line.
      .catch(() => {})
  }

  /** Resolves once everything written before the call is in the file. */
  flush(): Promise<void> {
    return this.#chain
  }

  async #rotate({ file, maxFiles }: Required<LogOptions>): Promise<void> {
    const older = (age: number) => (age === 0 ? file : `${file}.${age}`)
    for (let age = maxFiles - 2; age >= 0; age--) {
      await rename(older(age), older(age + 1)).catch(() => {}) // the first rotations find gaps
    }
    await rm(older(maxFiles), { force: true }).catch(() => {}) // left by a build that kept more
    this.#bytes = 0
  }
}

function encode(value: LogRecord | LogFields): string {
  try {
    return JSON.stringify(value)
  } catch {
    // A field that JSON cannot hold must not make the log call fail.
    return JSON.stringify(redact(value))
  }
}

function echo({ level, scope, event, fields = {} }: LogRecord): void {
  const stream = level === 'warn' || level === 'error' ? process.stderr : process.stdout
  stream.write(`[${scope}] ${event} ${encode(fields)}\n`)
}
