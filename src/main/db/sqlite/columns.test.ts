/*
 * Checks the column readers against one hand-made row, so no database is involved. Values that fit
 * come back converted, values that break the schema throw a named error, and damaged JSON yields
 * the fallback.
 */
import { expect, test } from 'vitest'
import {
  DbRowError,
  decodeJsonColumn,
  optEnum,
  optInt,
  optText,
  reqBool,
  reqEnum,
  reqInt,
  reqText,
  stringArraySchema,
} from './columns.ts'

const row = { none: null, text: 'Auto', whole: 5, real: 2.5, zero: 0 }

test('a stored value reads as what its column declares', () => {
  expect([optText(row, 'text'), optText(row, 'none'), optText(row, 'missing')]).toEqual(['Auto', null, null])
  // The integer readers test only for a JavaScript number, so 2.5 passes through unrounded.
  expect([reqInt(row, 'whole'), optInt(row, 'real'), optInt(row, 'none')]).toEqual([5, 2.5, null])
  expect([reqBool(row, 'whole'), reqBool(row, 'zero')]).toEqual([true, false])
  expect([reqEnum(row, 'text', ['Auto']), optEnum(row, 'none', ['Auto'])]).toEqual(['Auto', null])
})

// Each read is wrapped in a function so that it throws inside `expect`, not while this table is
// built.
test.each([
  [() => reqText(row, 'none'), 'db: column "none" is NULL but declared NOT NULL'],
  [() => reqText(row, 'whole'), 'db: column "whole" expected TEXT, got number'],
  [() => optInt(row, 'text'), 'db: column "text" expected INTEGER, got string'],
  [() => reqEnum(row, 'text', ['auto']), 'db: column "text" has unknown value "Auto"'],
])('a value that breaks the schema is named', (read, message) => {
  expect(read).toThrow(DbRowError)
  expect(read).toThrow(message)
})

test('a damaged JSON column reads as its fallback', () => {
  const read = (stored: string | null) => decodeJsonColumn(stringArraySchema, stored, 'fallback')
  // '{' fails to parse, '[1]' parses but is no list of strings, and null never reaches the parser.
  expect(['["a"]', '{', '[1]', null].map(read)).toEqual([['a'], 'fallback', 'fallback', 'fallback'])
})
