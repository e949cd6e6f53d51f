import { stepOutcome } from '../../shared/daemon/step-outcome.ts'
import type { ThreadState } from '../contracts.ts'
import { inOneLine } from '../in-one-line.ts'

/**
 * Tells the model which files no longer hold what it last wrote to them, since its history still says that they do.
 * Nothing when there is none.
 */
export function undoneEditsNote({ items }: ThreadState): string | undefined {
  const undone = new Set<string>()
  for (const item of items.values()) {
    if (item.type !== 'fileChange') continue
    const outcome = stepOutcome(item)
    for (const path of item.paths) {
      if (outcome === 'undone') undone.add(path)
      else if (outcome === 'completed') undone.delete(path)
    }
  }
  if (undone.size === 0) return undefined
  const files = [...undone].map(path => `\n- ${inOneLine(path)}`).join('')
  return `The person has undone your last edit of these files. Read them again before you build on them, and do not repeat the edit unless you are asked to:${files}`
}

/** Grows with each undo, also with another one of a file that the note names already. */
export const countUndoneEdits = ({ items }: ThreadState): number =>
  [...items.values()].filter(item => stepOutcome(item) === 'undone').length
