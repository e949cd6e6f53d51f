import { isRecord } from '../../shared/is-record.ts'
import type { SettingsDocument } from './settings-document.ts'

/** Of a group only the members given change. */
type Change<Settings> = {
  [Name in keyof Settings]?: Settings[Name] extends object ? Partial<Settings[Name]> : Settings[Name]
}
export type SettingsChange = Change<SettingsDocument>

type Group = Record<string, unknown>

/** The settings, stored or shown, with a change over them. */
export function applyChange<Settings extends object>(settings: Settings, change: Change<Settings>): Settings {
  const changed = { ...settings } as Group
  for (const [name, value] of given(change)) {
    const before = changed[name]
    changed[name] =
      isRecord(before) && isRecord(value) ? { ...before, ...Object.fromEntries(given(value)) } : value
  }
  return changed as Settings
}

/**
 * The present document without one change: what the change touched goes back to `before`, unless somebody has
 * changed it again since. `after` is the document as the change left it.
 */
export function revertChange(
  change: SettingsChange,
  before: SettingsDocument,
  after: SettingsDocument,
  now: SettingsDocument,
): SettingsDocument {
  return restore(change, before, after, now) as SettingsDocument
}

function restore(touched: unknown, before: unknown, after: unknown, now: unknown): unknown {
  if (isRecord(touched) && isRecord(before) && isRecord(after) && isRecord(now)) {
    const members = given(touched).map(([name, value]) => [
      name,
      restore(value, before[name], after[name], now[name]),
    ])
    return { ...now, ...Object.fromEntries(members) }
  }
  return JSON.stringify(now) === JSON.stringify(after) ? before : now
}

const given = (group: object): [string, unknown][] =>
  Object.entries(group).filter(([, value]) => value !== undefined)
