import { ENDING_SENTENCES } from '../../shared/daemon/ending-sentences.ts'
import { RpcCallError } from '../../shared/daemon/rpc.ts'
import type { TurnRecord } from '../../shared/daemon/threads.ts'
import { errMessage } from '../../shared/err-message.ts'
import type { ToolResult } from '../contracts.ts'
import { ModelStreamError } from '../model/stream-broker.ts'

/** Ends a turn at an action that the person put off or declined. That is no failure. */
export class ApprovalEndedTurn extends Error {
  override name = 'ApprovalEndedTurn'
  readonly endCause: NonNullable<ToolResult['endCause']>

  constructor(endCause: ApprovalEndedTurn['endCause']) {
    super(
      endCause === 'approval_held'
        ? 'This turn stopped at a question that is waiting for you.'
        : 'This turn stopped because the action it needed was declined.',
    )
    this.endCause = endCause
  }
}

/** What had happened to a turn when it failed. */
export interface TurnStop {
  interrupted: boolean
  timedOut: boolean
  isMission: boolean
}

type BadEnding = Pick<TurnRecord, 'status' | 'error' | 'errorStatus' | 'errorCode' | 'endCause'>

export function badEnding(failure: unknown, { timedOut, isMission, ...stop }: TurnStop): BadEnding {
  // The main process ends the stream of a task that it stops before it tells us to stop the turn.
  const interrupted =
    stop.interrupted ||
    (failure instanceof ModelStreamError && failure.message === 'the turn was interrupted')
  const endCause = interrupted
    ? undefined
    : failure instanceof ApprovalEndedTurn
      ? failure.endCause
      : timedOut && isMission
        ? 'safety_limit'
        : undefined
  return {
    status: interrupted || endCause ? 'interrupted' : 'failed',
    error: sentenceFor(failure, { interrupted, timedOut, isMission }),
    ...(failure instanceof ModelStreamError && { errorStatus: failure.status }),
    ...(failure instanceof RpcCallError && { errorCode: failure.code }),
    ...(endCause && { endCause }),
  }
}

function sentenceFor(failure: unknown, { interrupted, timedOut, isMission }: TurnStop): string {
  if (interrupted) return ENDING_SENTENCES.stopped
  if (!timedOut || failure instanceof ApprovalEndedTurn) return errMessage(failure) || 'The turn failed.'
  return isMission
    ? 'This segment reached its safety boundary. The Mission will continue if its limits allow.'
    : ENDING_SENTENCES.timedOut
}
