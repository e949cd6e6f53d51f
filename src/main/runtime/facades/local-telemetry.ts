import { randomUUID } from 'node:crypto'
import type { Telemetry } from '../../ipc/procedure-context.ts'
import { log } from '../logging.ts'

/** Counts what happens, in the local log only. The detail is one text, so that all of it is cleaned. */
export const localTelemetry: Telemetry = {
  event: (name, fields = {}) => log.info(`telemetry.${name}`, { detail: JSON.stringify(fields) }),
  mintErrorId: () => randomUUID(),
}
