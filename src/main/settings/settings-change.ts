import { isRecord } from '../../shared/is-record.ts'
import type { SettingsDocument } from './settings-document.ts'

/** Of a group only the members given change. */
export type SettingsChange = {
  [Name in keyof SettingsDocument]?: SettingsDocument[Name] extends object
    ? Partial<SettingsDocument[Name]>
    : SettingsDocument[Name]
}

type Group = Record<string, unknown>

/** The document with a change over it; whoever keeps the result validates it. */
export function applyChange(document: SettingsDocument, change: SettingsChange): Group {
  const changed: Group = { ...document }
  for (const [name, value] of given(change)) {
    const before = changed[name]
    changed[name] =
      isRecord(before) && isRecord(value) ? { ...before, ...Object.fromEntries(given(value)) } : value
  }
  return changed
}

/**
 * The present document without one change: what the change touched goes back to `before`, unless somebody has
 * changed it again since. `after` is the document as the change left it.
 */
export function takeBack(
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
