/*
 * Turns the attributes of a file tag into the facts that its card shows, or rejects them as a
 * whole.
 */
import type { DiffStat } from '../../../../shared/daemon/thread-items.ts'
import { basename } from '../../../foundation/format/index.ts'

/**
 * The widget registry passes this same list on as the allowed attributes, so the two cannot drift
 * apart.
 */
export const FILE_ATTRIBUTES = ['path', 'label', 'action', 'added', 'removed']
const ACTIONS = ['created', 'updated', 'deleted'] as const

export interface FileCardFacts {
  path: string
  title: string
  action?: (typeof ACTIONS)[number]
  lines?: DiffStat
}

/** Nothing if any attribute is unknown or malformed. */
export function readFileAttributes(attributes: Record<string, string>): FileCardFacts | undefined {
  const { path, label, added, removed } = attributes
  // An unknown action finds nothing and then fails the comparison below; a missing one is
  // undefined on both sides and passes.
  const action = ACTIONS.find(known => known === attributes.action)
  const counts = [added, removed].filter(count => count !== undefined)
  const isValid =
    Object.keys(attributes).every(name => FILE_ATTRIBUTES.includes(name)) &&
    action === attributes.action &&
    counts.every(count => /^\d+$/.test(count))
  if (!path || !isValid) return undefined
  // One count is enough: added="3" alone gives 3 added and 0 removed.
  const lines = counts.length > 0 ? { added: Number(added ?? 0), removed: Number(removed ?? 0) } : undefined
  return { path, title: label?.trim() || basename(path), action, lines }
}
