import type { TurnRecord } from '../../../shared/threads.ts'
import { displayTurn } from '../events/display-turn.ts'

/** How a turn ended, as Missions and saved runs count it. */
export interface TurnEnding {
  outcome: 'completed' | 'failed' | 'interrupted'
  /** A sentence for the person, never the provider's own text. */
  error: string | null
}

/** A turn that stopped for an approval or at its safety boundary has done what it could, so it counts as completed. */
export function turnEnding(turn: TurnRecord): TurnEnding {
  const { status, endCause, error = null } = displayTurn(turn)
  if (endCause || status === 'completed') return { outcome: 'completed', error }
  return { outcome: status === 'interrupted' ? status : 'failed', error }
}
