import type { TurnRecord } from '../../../shared/daemon/threads.ts'
import { displayTurn } from '../threads/display-turn.ts'

/** How a turn ended, as Missions and saved runs count it. */
export interface TurnEnding {
  outcome: 'completed' | 'failed' | 'interrupted'
  /** A sentence for the person, never the provider's own text. */
  error: string | null
}

export function turnEnding(turn: TurnRecord): TurnEnding {
  return { outcome: missionTurnOutcome(turn), error: displayTurn(turn).error ?? null }
}

/** A turn that stopped for an approval or at its safety boundary has done what it could, so it counts as completed. */
function missionTurnOutcome({ status, endCause }: TurnRecord): TurnEnding['outcome'] {
  if (endCause || status === 'completed') return 'completed'
  return status === 'interrupted' ? status : 'failed'
}
