import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import type { MissionCheckpoint } from '../../../shared/tasks/missions.ts'
import type { TurnEnding } from './turn-ending.ts'

/**
 * Stands in for the report of a segment that gave none. The remaining work is carried over. An agent that has handed
 * its browser to the person ends its turn, and can do nothing more until they give it back.
 */
export function synthesizeCheckpoint(
  { outcome, error }: TurnEnding,
  { previous, awaitsHandBack }: { previous: MissionCheckpoint | null; awaitsHandBack: boolean },
): MissionCheckpoint {
  const question = {
    completed: null,
    failed: error ?? 'The segment failed without reporting.',
    interrupted: 'The Mission was stopped before this segment reported.',
  }[outcome]
  return {
    status: outcome !== 'completed' ? 'blocked' : awaitsHandBack ? 'needs_user' : 'continue',
    accomplished: [],
    remaining: previous?.remaining ?? [],
    evidence: [],
    question,
  }
}

/** The message that starts the next segment. Its origin keeps it from being shown as the person's. */
export const continuationParts = (checkpoint: MissionCheckpoint): MessagePart[] => [
  { v: 1, type: 'text', text: continuationText(checkpoint), origin: 'mission' },
]

function continuationText(checkpoint: MissionCheckpoint): string {
  const remaining = checkpoint.remaining.filter(entry => entry.trim() !== '')
  return remaining.length > 0
    ? `Continue the Mission. Remaining: ${remaining.join('; ')}`
    : 'Continue the Mission from where the last segment stopped.'
}

export const isContinuation = ([first]: readonly MessagePart[]): boolean =>
  first?.type === 'text' && first.origin === 'mission'
