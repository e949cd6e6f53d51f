import type { Page } from '../../ipc/services.ts'

/** Lists run from the latest update backwards, and a cursor is the update time of the last row already seen. */
export function updatedBefore(cursor: string | null): number | undefined {
  const time = cursor ? Number(cursor) : Number.NaN
  return Number.isFinite(time) ? time : undefined
}

export function pageOf<Row extends { updatedAt: number }, Item>(
  rows: Row[],
  limit: number,
  toItem: (row: Row) => Item,
): Page<Item> {
  const last = rows[limit - 1]
  return { items: rows.map(toItem), nextCursor: last ? String(last.updatedAt) : null }
}
