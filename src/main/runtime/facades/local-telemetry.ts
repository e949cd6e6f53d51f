import { randomUUID } from 'node:crypto'
import type { Telemetry } from '../../ipc/procedure-context.ts'
import { log, logPayload } from '../threads/logging.ts'

/** Counts what happens, in the local log only. Nothing is sent anywhere. */
export const localTelemetry: Telemetry = {
  event: (name, fields = {}) => log.info(`telemetry.${name}`, logPayload(fields)),
  mintErrorId: () => randomUUID(),
}
