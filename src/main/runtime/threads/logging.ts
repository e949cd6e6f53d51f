import { errMessage } from '../../../shared/err-message.ts'
import type { AgentLog } from '../../agent/agent-log.ts'
import { createLogger, type LogFields } from '../../log/index.ts'

export const log = createLogger('runtime')

/** A record as one text, so that the logger redacts all that it holds. */
export const logPayload = (record: object): LogFields => ({ detail: JSON.stringify(record) })

/** Writes a service's records to the log under one event. */
export const logTo =
  (event: string): AgentLog =>
  record =>
    log.info(event, logPayload(record))

/** Runs a step whose failure must not keep the next ones from running: it is logged as `event` instead. */
export function attempt<T>(event: string, step: () => T, fields?: LogFields): T | undefined {
  try {
    return step()
  } catch (error) {
    log.warn(event, { ...fields, message: errMessage(error) })
    return undefined
  }
}
