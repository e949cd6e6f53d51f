import { errMessage } from '../../shared/err-message.ts'
import type { AgentLog } from '../agent/agentd-client.ts'
import { createLogger, type LogFields } from '../log/index.ts'

export const log = createLogger('runtime')

/** A service's records as log lines. What they hold becomes one text, so that all of it is redacted. */
export const logTo =
  (event: string): AgentLog =>
  record =>
    log.info(event, { detail: JSON.stringify(record) })

/** Runs a step whose failure must not keep the next ones from running: it is logged as `event` instead. */
export function attempt<T>(event: string, step: () => T, fields?: LogFields): T | undefined {
  try {
    return step()
  } catch (error) {
    log.warn(event, { ...fields, message: errMessage(error) })
    return undefined
  }
}
