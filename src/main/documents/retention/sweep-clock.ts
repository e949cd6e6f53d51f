import type { DbHandle } from '../../db/index.ts'
import { DAY_MS } from './retention-policy.ts'

const SWEEP_CLOCK_KEY = 'retention_swept_at'
const MAX_SANE_SWEEP_GAP_MS = 7 * DAY_MS

/** Why ages cannot be trusted now, or null. Under a clock that is years ahead, everything would look old. */
export function clockAnomaly(db: DbHandle, now: number): string | null {
  const last = lastSweep(db)
  if (last === null) return null
  if (now < last) return 'the clock moved backwards since the last sweep'
  if (now - last <= MAX_SANE_SWEEP_GAP_MS) return null
  return `the clock moved ${Math.round((now - last) / DAY_MS)} days since the last sweep`
}

export function recordSweep(db: DbHandle, now: number): void {
  db.prepare(
    'INSERT INTO audit_control (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
  ).run(SWEEP_CLOCK_KEY, now)
}

function lastSweep(db: DbHandle): number | null {
  try {
    const value = db.prepare('SELECT value FROM audit_control WHERE key = ?').get(SWEEP_CLOCK_KEY)?.value
    return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : null
  } catch {
    return null // The sweep's own use of the database will report what is wrong with it.
  }
}
