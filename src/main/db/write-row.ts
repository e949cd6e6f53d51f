import type { DbHandle, Row, SqlValue } from './handle.ts'

type Columns = Record<string, SqlValue>

/** Inserts one row and answers it as the database keeps it, defaults included. */
export const insertRow = (db: DbHandle, table: string, values: Columns): Row | undefined =>
  write(db, table, values, '')

/** Inserts a row or, when its key is taken, replaces every column of that row except the kept ones. */
export function upsertRow(
  db: DbHandle,
  table: string,
  values: Columns,
  { key, keep = [] }: { key: string[]; keep?: string[] },
): Row | undefined {
  const replaced = Object.keys(values).filter(column => !key.includes(column) && !keep.includes(column))
  const changes = replaced.map(column => `${column} = excluded.${column}`)
  return write(db, table, values, `ON CONFLICT (${key}) DO UPDATE SET ${changes}`)
}

function write(db: DbHandle, table: string, values: Columns, onConflict: string): Row | undefined {
  const columns = Object.keys(values)
  const placeholders = columns.map(() => '?')
  // Not `get`, which stops at the first row and would miss it when the commit fails.
  const [row] = db.all(
    `INSERT INTO ${table} (${columns}) VALUES (${placeholders}) ${onConflict} RETURNING *`,
    ...Object.values(values),
  )
  return row
}
