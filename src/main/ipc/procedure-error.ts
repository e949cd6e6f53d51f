import type { TRPCDefaultErrorShape, TRPCError } from '@trpc/server'
import * as z from 'zod'
import type { ProcedureError } from '../../shared/ipc/procedure-messages.ts'
import { explainStorageFailure } from '../../shared/ipc/storage-failures.ts'
import type { Telemetry } from './procedure-context.ts'

type ErrorCode = TRPCError['code']
type TelemetryCode =
  | 'bad_request'
  | 'unauthorized'
  | 'forbidden'
  | 'not_found'
  | 'conflict'
  | 'timeout'
  | 'unavailable'
  | 'internal'

const HIDDEN_FAILURE = 'Something went wrong on this device. The details are in the local log.'

const TELEMETRY_CODES: { readonly [Code in ErrorCode]?: TelemetryCode } = {
  BAD_REQUEST: 'bad_request',
  PARSE_ERROR: 'bad_request',
  UNPROCESSABLE_CONTENT: 'bad_request',
  UNAUTHORIZED: 'unauthorized',
  FORBIDDEN: 'forbidden',
  METHOD_NOT_SUPPORTED: 'forbidden',
  NOT_FOUND: 'not_found',
  CONFLICT: 'conflict',
  PRECONDITION_FAILED: 'conflict',
  TIMEOUT: 'timeout',
  CLIENT_CLOSED_REQUEST: 'timeout',
  TOO_MANY_REQUESTS: 'unavailable',
  PAYLOAD_TOO_LARGE: 'unavailable',
}

const telemetryCodeFor = (code: ErrorCode): TelemetryCode => TELEMETRY_CODES[code] ?? 'internal'

/** What the page learns of a failure, and a record of it under the same identifier. */
export function formatError(failure: {
  error: TRPCError
  shape: TRPCDefaultErrorShape
  path: string | undefined
  ctx: { telemetry: Telemetry } | undefined
}): ProcedureError {
  const { error, shape, path, ctx } = failure
  const telemetryErrorId = ctx?.telemetry.mintErrorId() ?? 'unreported'
  ctx?.telemetry.event('ipc_procedure_error', {
    code: telemetryCodeFor(error.code),
    errorId: telemetryErrorId,
  })
  return {
    message: redactMessage(error),
    code: shape.code,
    data: {
      code: error.code,
      httpStatus: shape.data.httpStatus,
      ...(path && { path }),
      telemetryErrorId,
    },
  }
}

/** A failure that nobody meant for the person may hold paths or keys: its own text stays in the log. */
function redactMessage({ code, message, cause }: TRPCError): string {
  if (code === 'INTERNAL_SERVER_ERROR') return explainStorageFailure(message) ?? HIDDEN_FAILURE
  // Unless somebody put it into words, a refused input reads as raw JSON.
  return cause instanceof z.ZodError && cause.message === message ? describeChecks(cause) : message
}

/** What an input failed at. A check with a sentence of its own needs no name beside it. */
export function describeChecks({ issues }: z.ZodError): string {
  const complaints = issues.map(({ code, path, message }) =>
    code === 'custom' || path.length === 0 ? message : `${path.join('.')}: ${message}`,
  )
  return complaints.join('\n')
}
