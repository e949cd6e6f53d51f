/*
 * Prepares a turn's record for display, replacing the error of a classified failure with wording
 * and an action for the person.
 */
import type { DisplayTurn, TurnRecord } from '../../../shared/daemon/threads.ts'
import { providerErrorCopy } from '../../../shared/daemon/turn-failure.ts'

export function displayTurn({ failure, errorStatus, errorCode, ...turn }: TurnRecord): DisplayTurn {
  // The raw failure fields are already split off, so neither return carries them.
  if (turn.error === undefined || !failure) return turn
  const { message, action } = providerErrorCopy(failure, turn.error)
  return { ...turn, error: message, errorAction: action }
}
