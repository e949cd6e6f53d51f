// A provider's answer is never trusted to have its shape: what is missing or of another type reads as empty.
import { isRecord } from '../../../shared/is-record.ts'

export type Fields = Record<string, unknown>

export const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {})

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const stringsOf = (value: unknown): string[] =>
  listOf(value).filter(entry => typeof entry === 'string')

export const stringOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null)

/** Takes an empty text for a missing one. */
export const filledOrNull = (value: unknown): string | null => stringOrNull(value) || null

export const numberOrNull = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) ? value : null

export const hasId = ({ id }: { id: string | null }): boolean => id !== null
