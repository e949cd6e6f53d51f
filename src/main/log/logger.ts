import { type LogFields, type LogLevel, type LogOptions, LogSink } from './log-sink.ts'
import { redactLogText } from './log-text.ts'
import { serializeError } from './serialize-error.ts'

export interface Logger {
  readonly scope: string
  debug(event: string, fields?: LogFields): void
  info(event: string, fields?: LogFields): void
  warn(event: string, fields?: LogFields): void
  error(event: string, error?: unknown, fields?: LogFields): void
  /** Logs, and returns, the milliseconds since `startedAt`. */
  timing(event: string, startedAt: number, fields?: LogFields): number
  child(subScope: string): Logger
}

const EVENT_CODE = /^[a-z][a-z0-9_]*(?:\.[a-z0-9_]+)+$/

const sink = new LogSink()

/** Opens the process's one log. Until then records are kept and shown on the console. */
export const initLogging = (options: LogOptions): Promise<void> => sink.init(options)
export const flushLogs = (): Promise<void> => sink.flush()

/**
 * A logger can be made and used at any time. Texts among the fields are cleaned; nested values are written as
 * they are, so clean them with `redact` first.
 */
export function createLogger(scope: string): Logger {
  const record = (level: LogLevel, event: string, fields: LogFields = {}, err?: { thrown: unknown }) => {
    const kept = cleanFields(fields)
    sink.write({
      t: Date.now(),
      level,
      scope,
      event: event.length <= 64 && EVENT_CODE.test(event) ? event : 'log.invalid_event_code',
      ...(kept && { fields: kept }),
      ...(err && { err: serializeError(err.thrown) }),
    })
  }
  return {
    scope,
    debug: (event, fields) => record('debug', event, fields),
    info: (event, fields) => record('info', event, fields),
    warn: (event, fields) => record('warn', event, fields),
    error: (event, error, fields) => record('error', event, fields, { thrown: error }),
    timing(event, startedAt, fields) {
      const ms = Math.round(Date.now() - startedAt)
      record('info', event, { ...fields, ms })
      return ms
    },
    child: subScope => createLogger(`${scope}.${subScope}`),
  }
}

function cleanFields(fields: LogFields): LogFields | undefined {
  const kept = Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => [name, typeof value === 'string' ? redactLogText(value).slice(0, 4000) : value])
  return kept.length > 0 ? Object.fromEntries(kept) : undefined
}
