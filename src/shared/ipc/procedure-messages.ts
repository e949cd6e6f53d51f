import { isRecord } from '../is-record.ts'

/** The page asks on the first channel; the main process answers, that page alone, on the second. */
export const PROCEDURE_CHANNEL = 'orvo:procedures'
export const PROCEDURE_REPLY_CHANNEL = `${PROCEDURE_CHANNEL}:reply`

export const PROCEDURE_TYPES = ['query', 'mutation', 'subscription'] as const
export type ProcedureType = (typeof PROCEDURE_TYPES)[number]

const MAX_PATH_CHARS = 200

/** `id` is the page's own count; input and data travel in the serializer's envelope. */
export type ClientMessage =
  | { kind: 'op'; id: number; type: ProcedureType; path: string; input: unknown }
  | { kind: 'abort'; id: number }

export type ServerMessage = { id: number } & ServerAnswer
/** "complete" and "error" end a request; "started" comes before the first value of a subscription. */
export type ServerAnswer =
  | { kind: 'started' }
  | { kind: 'data'; data: unknown }
  | { kind: 'complete' }
  | { kind: 'error'; error: ProcedureError }

export interface ProcedureError {
  /** What the person may be shown. */
  message: string
  code: number
  data: { code: string; httpStatus: number; path?: string; telemetryErrorId: string }
}

/** The same rule on both ends: the bridge sends nothing else, the main process reads nothing else. */
export function isClientMessage(value: unknown): value is ClientMessage {
  if (!isRecord(value)) return false
  const { kind, id, path, type } = value
  if (!Number.isInteger(id)) return false
  if (kind === 'abort') return true
  const isKnownType = PROCEDURE_TYPES.some(known => known === type)
  return kind === 'op' && typeof path === 'string' && path.length <= MAX_PATH_CHARS && isKnownType
}
