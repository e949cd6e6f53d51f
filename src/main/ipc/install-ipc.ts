import type { Platform } from '../../platform/contract.ts'
import { createLogger } from '../log/index.ts'
import { invokeGuard, type ValidateSender } from '../windows/index.ts'
import { defaultCollaborators } from './defaults/default-collaborators.ts'
import { answerPage } from './page-requests.ts'
import { attachProcedureAdapter } from './procedure-adapter.ts'
import { type Collaborators, createContextFactory } from './procedure-context.ts'
import { appRouter } from './router/app-router.ts'

const log = createLogger('ipc')

/**
 * Lets the interface call the main process; returns the function that ends it. Whatever the runtime does not offer
 * answers by default.
 */
export function installIpc(
  { messages, clipboard }: Pick<Platform, 'messages' | 'clipboard'>,
  validateSender: ValidateSender,
  offered: Partial<Collaborators> = {},
): () => void {
  const defaults = defaultCollaborators()
  const {
    auth = defaults.auth,
    settings = defaults.settings,
    flags = defaults.flags,
    telemetry = defaults.telemetry,
    services = defaults.services,
  } = offered
  const onSenderRejected = () => telemetry.event('ipc_sender_rejected')

  const detachProcedures = attachProcedureAdapter({
    messages,
    router: appRouter,
    createContext: createContextFactory({ auth, settings, flags, telemetry, services }),
    validateSender: sender => validateSender(sender, 'app'),
    onSenderRejected,
    // The page is told to look here. What it had sent may hold keys and is left out.
    onError: (error, path) => log.error('ipc.procedure_failed', error, { path }),
  })
  const stopAnswering = answerPage({
    handleInvoke: invokeGuard({ messages, validateSender, onSenderRejected }),
    importDroppedFiles: dropped => services.artifacts.importDroppedFiles(dropped),
    writeText: text => clipboard.writeText(text),
  })
  return () => {
    stopAnswering()
    detachProcedures()
  }
}
