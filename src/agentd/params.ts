import { isRecord } from '../shared/is-record.ts'

/**
 * Request parameters are read leniently: a member of the wrong type counts as absent, so that an older or a
 * newer host is never refused over a detail.
 */
export type Members = Record<string, unknown>

export const record = (value: unknown): Members => (isRecord(value) ? value : {})

/** The members of a JSON text; whatever is no object has none. */
export function parseRecord(json: string): Members {
  try {
    return record(JSON.parse(json))
  } catch {
    return {}
  }
}

export const text = (value: unknown): string => (typeof value === 'string' ? value : '')

export const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const texts = (value: unknown): string[] => list(value).filter(entry => typeof entry === 'string')

/** A limit held to its range; a fraction counts by its whole part. */
export function limit(value: unknown, most: number, usual: number): number {
  if (typeof value !== 'number' || Number.isNaN(value)) return usual
  return Math.min(most, Math.max(1, Math.trunc(value)))
}
