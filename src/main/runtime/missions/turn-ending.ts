import type { TurnRecord } from '../../../shared/daemon/threads.ts'
import type { FailureKind } from '../../../shared/daemon/turn-failure.ts'
import { displayTurn } from '../threads/display-turn.ts'

/** How a turn ended, as Missions and saved runs count it. */
export interface TurnEnding {
  outcome: 'completed' | 'failed' | 'interrupted'
  /** A sentence for the person, never the provider's own text. */
  error: string | null
  /** The provider or the connection failed for a while: the same work may well succeed now. */
  isBreakdown?: boolean
}

const BREAKDOWNS: (FailureKind | undefined)[] = ['rate_limit', 'provider_failed', 'connection_lost']

export function turnEnding(turn: TurnRecord): TurnEnding {
  return {
    outcome: missionTurnOutcome(turn),
    error: displayTurn(turn).error ?? null,
    isBreakdown: BREAKDOWNS.includes(turn.failure?.kind),
  }
}

/** A turn that stopped for an approval or at its safety boundary has done what it could, so it counts as completed. */
function missionTurnOutcome({ status, endCause }: TurnRecord): TurnEnding['outcome'] {
  if (endCause || status === 'completed') return 'completed'
  return status === 'interrupted' ? status : 'failed'
}
