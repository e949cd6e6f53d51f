/** The rules for single fields. Each returns the value with the type that it has just been shown to have. */

import { isRecord } from '../../../../shared/is-record.ts'
import { invalid } from '../office-error.ts'

export type Fields = Record<string, unknown>

/**
 * The limit counts UTF-16 units, so an emoji usually takes two or more. A NUL character is refused
 * at any length.
 */
export const isSafeText = (value: unknown, limit: number): value is string =>
  typeof value === 'string' && value.length <= limit && !value.includes('\0')

/**
 * Blank text is refused, but what passes is returned untrimmed, with its outer spaces.
 */
export function requiredText(value: unknown, label: string, limit: number): string {
  if (isSafeText(value, limit) && value.trim()) return value
  return invalid(`${label} must contain between 1 and ${limit} safe characters.`)
}

export const possiblyEmptyText = (value: unknown, label: string, limit: number): string =>
  isSafeText(value, limit) ? value : invalid(`${label} must contain at most ${limit} safe characters.`)

/** An absent text is returned as an empty one. */
export const optionalText = (value: unknown, label: string, limit: number): string =>
  value === undefined ? '' : possiblyEmptyText(value, label, limit)

/**
 * Both bounds are inclusive. Only the list itself is checked: its items stay `unknown`, and the
 * caller has to check each one.
 */
export function list(value: unknown, min: number, max: number, refusal: string): unknown[] {
  return Array.isArray(value) && value.length >= min && value.length <= max ? value : invalid(refusal)
}

export const record = (value: unknown, refusal: string): Fields =>
  isRecord(value) ? value : invalid(refusal)

/**
 * Only `undefined` counts as absent; null is refused unless it is among the choices. The
 * comparison is strict, so "1" does not match 1.
 */
export function optionalChoice<T>(value: unknown, choices: readonly T[], refusal: string): T | undefined {
  return value === undefined ? undefined : (choices.find(choice => choice === value) ?? invalid(refusal))
}

/**
 * An empty list gives 0.
 */
export function sumOf<T>(items: readonly T[], measure: (item: T) => number): number {
  let sum = 0
  for (const item of items) sum += measure(item)
  return sum
}
