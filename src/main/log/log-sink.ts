import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { redact } from './redact.ts'
import { RotatingFile, type RotationLimits } from './rotating-file.ts'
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

export interface LogOptions extends RotationLimits {
  file: string
  minLevel?: LogLevel
  /** Also show each record on the console. */
  console?: boolean
}

const LEVEL_RANK: Record<LogLevel, number> = { debug: 10, info: 20, warn: 30, error: 40 }
const MAX_BACKLOG = 500

/** One JSON line a record, in the order of the calls. Records made before `init` wait for the file. */
export class LogSink {
  #open: { file: RotatingFile; minLevel: LogLevel; console: boolean } | undefined
  #backlog: LogRecord[] = []

  /** Fails when the log's folder cannot be made; records then go on waiting. */
  async init({ file, minLevel = 'info', console = false, ...limits }: LogOptions): Promise<void> {
    await mkdir(dirname(file), { recursive: true, mode: 0o700 })
    const open = { file: new RotatingFile(file, limits), minLevel, console: false }
    this.#open = open
    // The console has shown these already.
    for (const record of this.#backlog.splice(0)) this.write(record)
    open.console = console
  }

  write(record: LogRecord): void {
    const open = this.#open
    if (!open) {
      if (this.#backlog.length < MAX_BACKLOG) this.#backlog.push(record)
      if (process.env.NODE_ENV !== 'production') echo(record)
      return
    }
    if (LEVEL_RANK[record.level] < LEVEL_RANK[open.minLevel]) return
    if (open.console) echo(record)
    open.file.append(`${encode(record)}\n`)
  }

  /** Resolves once everything written before the call is in the file. */
  async flush(): Promise<void> {
    await this.#open?.file.flush()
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

function echo({ level, scope, event, fields = {}, err }: LogRecord): void {
  const stream = level === 'warn' || level === 'error' ? process.stderr : process.stdout
  stream.write(`[${scope}] ${event} ${encode(fields)}${err ? ` ${err.message}` : ''}\n`)
}
