/**
 * Readers for JSON that others wrote: request parameters, the provider's stream, stored logs. A value of the wrong type
 * reads as empty, so that nothing of an older or a newer version is refused over a detail.
 */
import { isRecord } from '../shared/is-record.ts'

export type Members = Record<string, unknown>

export const recordOf = (value: unknown): Members => (isRecord(value) ? value : {})

/** The members of a JSON text; whatever is no object has none. */
export function parseRecord(json: string): Members {
  try {
    return recordOf(JSON.parse(json))
  } catch {
    return {}
  }
}

export const stringOf = (value: unknown): string => (typeof value === 'string' ? value : '')

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const stringsOf = (value: unknown): string[] =>
  listOf(value).filter(entry => typeof entry === 'string')
