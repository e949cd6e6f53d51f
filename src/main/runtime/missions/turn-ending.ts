import type { TurnRecord } from '../../../shared/threads.ts'
import { providerErrorCopy } from '../../agent/model/provider-error-copy.ts'

export type TurnOutcome = 'completed' | 'failed' | 'interrupted'

/** How a turn ended, as Missions and saved runs count it. */
export interface TurnEnding {
  outcome: TurnOutcome
  /** A sentence for the person, never the provider's own text. */
  error: string | null
}

/** A turn that stopped for an approval or at its safety boundary has done what it could, so it counts as completed. */
export function turnEnding({ status, endCause, error, errorStatus, errorCode }: TurnRecord): TurnEnding {
  if (endCause) return { outcome: 'completed', error: error ?? null }
  return {
    outcome: status === 'completed' || status === 'interrupted' ? status : 'failed',
    error: error ? providerErrorCopy(error, errorStatus, errorCode).message : null,
  }
}
