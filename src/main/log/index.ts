export type { LogFields } from './log-sink.ts'
export { createLogger, flushLogs, initLogging } from './logger.ts'
export { MAIN_EVENTS } from './main-events.ts'
export {
  describeBodyWithoutContents,
  holdsMask,
  isSecretKey,
  maskSecrets,
  redact,
  redactForLog,
  redactString,
} from './redact.ts'
export { RotatingFile } from './rotating-file.ts'
export { serializeError } from './serialize-error.ts'
