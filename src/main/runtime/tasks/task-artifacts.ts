import { RpcCallError, RpcError } from '../../../shared/daemon/rpc.ts'
import { errMessage } from '../../../shared/err-message.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import type { HostHandlers } from '../../agent/client-capabilities.ts'
import type { ModelProxyOptions } from '../../agent/model/model-proxy.ts'
import { resolveArtifactMarkers } from '../../documents/artifacts/artifact-markers.ts'
import type { ArtifactStore } from '../../documents/artifacts/artifact-store.ts'
import { errorCode } from '../../documents/file-access.ts'
import { withReason } from '../../ipc/with-reason.ts'
import { log } from '../threads/logging.ts'
import type { CleanUp } from './remove-task.ts'

interface TaskArtifacts {
  checkAttachments(conversationId: string, parts: MessagePart[]): Promise<void>
  resolveBody: NonNullable<ModelProxyOptions['resolveBody']>
  create: NonNullable<HostHandlers['artifact/create']>
  release: CleanUp
}

/** Where a task's life meets the artifact store: a message, a model request, a file the agent makes, its removal. */
export const taskArtifacts = (
  store: ArtifactStore,
  conversationForThread: (threadId: string) => string | undefined,
): TaskArtifacts => ({
  checkAttachments(conversationId, parts) {
    const refs = parts.flatMap(part => (part.type === 'artifact' ? [part.artifact] : []))
    return withReason('BAD_REQUEST', () => store.assertReferences(refs, conversationId))
  },
  resolveBody: (body, { threadId }) =>
    resolveArtifactMarkers(store, body, conversationForThread(threadId)).catch(refuseRequest),
  async create({ threadId, turnId, name, format, content, sourceReferences }) {
    const conversationId = conversationForThread(threadId)
    if (!conversationId) throw new RpcCallError(RpcError.ThreadNotFound, 'Artifact owner task was not found.')
    const text = { conversationId, producerTurnId: turnId, name, format, content, sourceReferences }
    return { artifact: await store.createGenerated(text).catch(explainNotSaved) }
  },
  release: ({ conversationId }) => store.releaseConversation(conversationId),
})

/** Makes the store's sentence the turn's own ending, so that the person learns which file is in the way. */
function refuseRequest(error: unknown): never {
  throw isSentence(error) ? new RpcCallError(RpcError.InvalidParams, error.message) : error
}

/** The person reads this on the file's card, and the model as the tool's result. */
function explainNotSaved(error: unknown): never {
  if (isSentence(error)) refuseRequest(error)
  log.warn('artifact.create_failed', { message: errMessage(error) })
  const why =
    errorCode(error) === 'ENOSPC'
      ? 'There is no space left on the disk.'
      : 'The details are in the local log.'
  throw new RpcCallError(RpcError.Internal, `The file could not be saved. ${why}`)
}

/** The store's own refusals are written for the person. The system's failures have a code, and name paths. */
const isSentence = (error: unknown): error is Error => error instanceof Error && !('code' in error)
