import type { DbHandle, SqlValue } from './handle.ts'

type Columns = Record<string, SqlValue>

export const insertRow = (db: DbHandle, table: string, values: Columns): void => write(db, table, values, '')

/** Inserts a row or, when its key is taken, replaces every column of that row except the kept ones. */
export function upsertRow(
  db: DbHandle,
  table: string,
  values: Columns,
  { key, keep = [] }: { key: string[]; keep?: string[] },
): void {
  const replaced = Object.keys(values).filter(column => !key.includes(column) && !keep.includes(column))
  const changes = replaced.map(column => `${column} = excluded.${column}`)
  write(db, table, values, `ON CONFLICT (${key}) DO UPDATE SET ${changes}`)
}

/** Sets the columns for which a value was given, in the row with that id. */
export function updateRow(db: DbHandle, table: string, id: string, values: Partial<Columns>): void {
  const given = Object.entries(values).filter((entry): entry is [string, SqlValue] => entry[1] !== undefined)
  const changes = given.map(([column]) => `${column} = ?`)
  db.prepare(`UPDATE ${table} SET ${changes} WHERE id = ?`).run(...given.map(([, value]) => value), id)
}

function write(db: DbHandle, table: string, values: Columns, onConflict: string): void {
  const columns = Object.keys(values)
  const placeholders = columns.map(() => '?')
  db.prepare(`INSERT INTO ${table} (${columns}) VALUES (${placeholders}) ${onConflict}`).run(
    ...Object.values(values),
  )
}
