import { isEndingSentence } from '../../../shared/daemon/ending-sentences.ts'
import { RpcError } from '../../../shared/daemon/rpc.ts'
import type { DisplayTurn, TurnRecord } from '../../../shared/daemon/threads.ts'
import { DISK_FULL, isDiskFull } from '../../../shared/ipc/storage-failures.ts'
import { type ErrorCopy, providerErrorCopy } from '../../agent/model/provider-error-copy.ts'

type Ending = Pick<TurnRecord, 'errorStatus' | 'errorCode' | 'endCause'> & { error: string }

/** What the person reads of a turn that ended early. Only our own sentences pass; a provider's are put in other words. */
export function endingCopy({ error, errorStatus, errorCode, endCause }: Ending): ErrorCopy {
  if (isDiskFull(error)) return { message: DISK_FULL, action: 'retry' }
  // We refuse a model request with this code when its files cannot be sent, and say which.
  const isOwnSentence =
    endCause !== undefined || errorCode === RpcError.InvalidParams || isEndingSentence(error)
  return isOwnSentence
    ? { message: error, action: 'retry' }
    : providerErrorCopy(error, errorStatus, errorCode)
}

export function displayTurn({ errorStatus, errorCode, ...turn }: TurnRecord): DisplayTurn {
  const { error, endCause } = turn
  if (error === undefined) return turn
  const { message, action } = endingCopy({ error, errorStatus, errorCode, endCause })
  return { ...turn, error: message, errorAction: action }
}
