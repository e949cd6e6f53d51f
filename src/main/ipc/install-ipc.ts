/*
 * Opens both ways by which the interface reaches the main process: procedure calls, routed through
 * the tRPC router, and a few plain page requests. The two share one message layer, one sender
 * validator and one telemetry event for refused senders. Failures part here: those of procedures
 * are logged through the adapter's callback, those of dropped files are logged and reworded in
 * place. The function returned takes down both.
 */
import type { Platform } from '../../platform/contract.ts'
import { errMessage } from '../../shared/err-message.ts'
import { explainStorageFailure } from '../../shared/ipc/storage-failures.ts'
import { createLogger } from '../log/index.ts'
import { invokeGuard, type ValidateSender } from '../windows/index.ts'
import { handlePageRequests } from './page-requests.ts'
import { attachProcedureAdapter } from './procedure-adapter.ts'
import { type Collaborators, createContextFactory } from './procedure-context.ts'
import { appRouter } from './router/app-router.ts'

const log = createLogger('ipc')

/** Lets the interface call the main process; returns the function that ends it. */
export function installIpc(
  { messages, clipboard }: Pick<Platform, 'messages' | 'clipboard'>,
  validateSender: ValidateSender,
  { auth, settings, flags, telemetry, services }: Collaborators,
): () => void {
  const onSenderRejected = () => telemetry.event('ipc_sender_rejected')

  const detachProcedures = attachProcedureAdapter({
    messages,
    router: appRouter,
    createContext: createContextFactory({ auth, settings, flags, telemetry, services }),
    // The procedure adapter passes the sender alone, so the 'app' argument is bound here; the page
    // requests hand the validator to the guard as it is.
    validateSender: sender => validateSender(sender, 'app'),
    onSenderRejected,
    // The page's error message points to this log line. The input may hold keys, so it is not logged.
    onError: (error, path) => log.error('ipc.procedure_failed', error, { path }),
  })
  const detachPageRequests = handlePageRequests({
    handleInvoke: invokeGuard({ messages, validateSender, onSenderRejected }),
    async importDroppedFiles(dropped) {
      try {
        return await services.artifacts.importDroppedFiles(dropped)
      } catch (error) {
        log.warn('attachments.drop_failed', { error: errMessage(error) })
        const sentence = explainStorageFailure(errMessage(error))
        // Only a storage failure gets a new sentence. Any other error is thrown on unchanged, so
        // its own text is what the caller is rejected with.
        throw sentence ? new Error(sentence) : error
      }
    },
    writeText: text => clipboard.writeText(text),
  })
  return () => {
    detachPageRequests()
    detachProcedures()
  }
}
