/*
 * Turns the untyped values of a SQLite row into checked TypeScript values, and encodes booleans
 * and JSON for storing. The `opt` readers check the type and let NULL through; the `req` readers
 * build on them and refuse null in `required`. A mismatch in these throws `DbRowError`, while
 * `decodeJsonColumn` answers damaged content with the fallback of its caller.
 */
import * as z from 'zod'
import { isRecord } from '../../../shared/is-record.ts'
import type { Row } from './handle.ts'

/**
 * A stored value that breaks the schema.
 * @internal Exported for tests.
 */
export class DbRowError extends Error {
  override readonly name = 'DbRowError'

  constructor(column: string, detail: string) {
    super(`db: column "${column}" ${detail}`)
  }
}

export function optText(row: Row, column: string): string | null {
  // A column absent from the row is undefined and becomes null here. A misspelt name therefore
  // reads as NULL in an `opt` reader and fails only in a `req` one.
  const value = row[column] ?? null
  if (value === null || typeof value === 'string') return value
  throw new DbRowError(column, `expected TEXT, got ${typeof value}`)
}

export function reqText(row: Row, column: string): string {
  return required(optText(row, column), column)
}

export function optInt(row: Row, column: string): number | null {
  const value = row[column] ?? null
  if (value === null || typeof value === 'number') return value
  throw new DbRowError(column, `expected INTEGER, got ${typeof value}`)
}

export function reqInt(row: Row, column: string): number {
  return required(optInt(row, column), column)
}

/**
 * Any number but 0 is true, so 5 reads as true. NULL throws instead of reading as false.
 */
export const reqBool = (row: Row, column: string): boolean => reqInt(row, column) !== 0

export const boolValue = (value: boolean): 0 | 1 => (value ? 1 : 0)

export function optEnum<T extends string>(row: Row, column: string, allowed: readonly T[]): T | null {
  const text = optText(row, column)
  if (text === null) return null
  // `find` returns the element of `allowed`, which has the type T without a cast. The comparison
  // is exact: 'Auto' does not match 'auto'.
  const value = allowed.find(candidate => candidate === text)
  if (value === undefined) throw new DbRowError(column, `has unknown value ${JSON.stringify(text)}`)
  return value
}

export function reqEnum<T extends string>(row: Row, column: string, allowed: readonly T[]): T {
  return required(optEnum(row, column, allowed), column)
}

/** Reads a value that this build does not know as none. */
export function knownEnum<T extends string>(row: Row, column: string, known: readonly T[]): T | null {
  // A value that is no text still throws here; only NULL and text outside `known` give null.
  const text = optText(row, column)
  return known.find(candidate => candidate === text) ?? null
}

function required<T>(value: T | null, column: string): T {
  if (value === null) throw new DbRowError(column, 'is NULL but declared NOT NULL')
  return value
}

export const stringArraySchema = z.array(z.string())
export const reactionsSchema = z.record(z.string(), stringArraySchema)
export const jsonObjectSchema = z.custom<Record<string, unknown>>(isRecord)
/**
 * A profile whose `v` is not exactly 1 fails as a whole, so `decodeJsonColumn` gives the fallback
 * for it.
 */
export const remoteAuthorProfileSchema = z.object({
  v: z.literal(1),
  userId: z.string(),
  email: z.string(),
  displayName: z.string(),
  avatarUrl: z.string().nullable(),
})
export type RemoteAuthorProfile = z.infer<typeof remoteAuthorProfileSchema>

/** A damaged column reads as its fallback: one bad value must not hide the rest of its row. */
export function decodeJsonColumn<T, F>(schema: z.ZodType<T>, stored: string | null, fallback: F): T | F {
  // SQL NULL ends here, while the JSON text "null" is parsed and left to the schema to accept or
  // refuse.
  if (stored === null) return fallback
  let value: unknown
  try {
    value = JSON.parse(stored)
  } catch {
    return fallback
  }
  const parsed = schema.safeParse(value)
  return parsed.success ? parsed.data : fallback
}

export const encodeJsonColumn = (value: unknown): string => JSON.stringify(value)
