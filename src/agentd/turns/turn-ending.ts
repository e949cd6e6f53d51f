import { ENDING_SENTENCES } from '../../shared/daemon/ending-sentences.ts'
import { RpcCallError } from '../../shared/daemon/rpc.ts'
import type { TurnEndCause, TurnRecord, TurnStatus } from '../../shared/daemon/threads.ts'
import { turnFailure } from '../../shared/daemon/turn-failure.ts'
import { errMessage } from '../../shared/err-message.ts'
import type { ToolResult } from '../contracts.ts'
import { ModelStreamError } from '../model/stream-broker.ts'

/** Ends a turn at an action that the person put off or declined. That is no failure. */
export class ApprovalEndedTurn extends Error {
  override name = 'ApprovalEndedTurn'
  readonly endCause: NonNullable<ToolResult['endCause']>

  constructor(endCause: ApprovalEndedTurn['endCause']) {
    super(ENDING_SENTENCES[endCause])
    this.endCause = endCause
  }
}

/** What had happened to a turn when it failed. */
export interface TurnStop {
  interrupted: boolean
  timedOut: boolean
  isMission: boolean
}

type BadEnding = Pick<TurnRecord, 'status' | 'error' | 'failure' | 'errorStatus' | 'errorCode' | 'endCause'>

export function badEnding(error: unknown, { interrupted, timedOut, isMission }: TurnStop): BadEnding {
  if (interrupted) return explained('interrupted', 'stopped')
  if (error instanceof ApprovalEndedTurn) return endedBy(error.endCause)
  if (timedOut) return isMission ? endedBy('safety_limit') : explained('failed', 'timedOut')

  const text = errMessage(error) || 'The turn failed.'
  const errorStatus = error instanceof ModelStreamError ? error.status : undefined
  const errorCode = error instanceof RpcCallError ? error.code : undefined
  const failure = error instanceof ModelStreamError ? error.failure : turnFailure(text, undefined, errorCode)
  // The main process ends the model's answer to a task that it stops before it tells us to stop the turn.
  if (failure.kind === 'interrupted') return explained('interrupted', 'stopped')
  return { status: 'failed', error: text, failure, errorStatus, errorCode }
}

const explained = (status: TurnStatus, sentence: keyof typeof ENDING_SENTENCES): BadEnding => ({
  status,
  error: ENDING_SENTENCES[sentence],
  failure: { kind: 'explained' },
})

const endedBy = (endCause: TurnEndCause): BadEnding => ({ ...explained('interrupted', endCause), endCause })
