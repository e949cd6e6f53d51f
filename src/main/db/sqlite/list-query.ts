import { reqInt } from './columns.ts'
import type { DbHandle, SqlValue } from './handle.ts'

/** How many rows a list may return: at least one, at most `most`. */
export const pageLimit = (wanted: number, most: number): number =>
  Math.min(Math.max(Math.floor(wanted), 1), most)

/** Joins the conditions for which a value was given. */
export function whereGiven(filters: Record<string, SqlValue | undefined>): {
  where: string
  values: SqlValue[]
} {
  const conditions = ['TRUE']
  const values: SqlValue[] = []
  for (const [condition, value] of Object.entries(filters)) {
    if (value === undefined || value === null) continue
    conditions.push(condition)
    values.push(value)
  }
  return { where: conditions.join(' AND '), values }
}

export function countRows(db: DbHandle, from: string, ...values: SqlValue[]): number {
  const [row = {}] = db.all(`SELECT count(*) AS count FROM ${from}`, ...values)
  return reqInt(row, 'count')
}
