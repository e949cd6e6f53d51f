/*
 * Reports on the application, the daemon and the storage, and lets the person choose a workspace
 * folder. Health and retries go straight to the daemon link, and the document engine answers for
 * itself. Runtime states are derived from the link's handshake on each request, so nothing here
 * has to be kept up to date.
 */
import { basename } from 'node:path'
import type { Dialogs } from '../../../platform/contract.ts'
import type { AppInfo, RuntimeName, RuntimeStatus } from '../../../shared/application.ts'
import { DAMAGED, READ_ONLY } from '../../../shared/ipc/storage-failures.ts'
import type { DbHandle } from '../../db/index.ts'
import type { SystemService } from '../../ipc/services.ts'
import type { SettingsStore } from '../../settings/index.ts'
import type { DaemonLink } from '../daemon/daemon-link.ts'
import { chosenFolder, rememberChosenFolder } from '../tasks/chosen-folders.ts'
import { resolveWorkspace } from '../tasks/workspace-folder.ts'
import type { DocumentEngine } from '../tools/office/document-engine.ts'

export interface SystemFacadeOptions {
  appInfo: () => AppInfo
  link: DaemonLink
  documentEngine: DocumentEngine
  dialogs: Dialogs
  devFixtures: boolean
  settings: SettingsStore
  db: DbHandle
  /** Why nothing can be written to the databases: a sentence for the person. */
  readOnlyReason?: string
  restart: (readOnly: boolean) => void
}

/** The application itself, and whether the programs behind it answer. */
export function systemFacade(options: SystemFacadeOptions): SystemService {
  const { appInfo, link, documentEngine, dialogs, devFixtures, db, readOnlyReason = '', restart } = options

  /** Only the daemon is a runtime of ours, and it comes with the application: nothing is ever downloaded. */
  function statusOf(name: RuntimeName, whileDown: string): RuntimeStatus {
    const { packaged } = appInfo()
    // The version doubles as the sign of life: agentd is ready once a handshake has given one. Any
    // other name has no version, so it is absent, and its message stays null because no
    // reconnecting will bring it.
    const version = name === 'agentd' ? link.client.handshake?.protocolVersion : undefined
    return {
      name,
      state: version ? 'ready' : 'absent',
      version: version ?? null,
      bytes: 0,
      verified: { sha256: false, codesign: packaged, spctl: packaged },
      message: name === 'agentd' && !version ? whileDown : null,
    }
  }

  return {
    info: async () => appInfo(),
    serviceNotice: async () => null,
    async chooseWorkspace() {
      // The environment variable is heeded only with devFixtures set. If it is unset or empty, the
      // dialog opens as usual.
      const chosen =
        (devFixtures && process.env.ORVO_E2E_WORKSPACE) ||
        (await dialogs.chooseFolder({ title: 'Choose a workspace', button: 'Use this folder' }))
      if (!chosen) return null
      const path = await resolveWorkspace(chosen)
      // Remembered after resolving, so that the stored path is the same one the interface
      // receives. A cancelled dialog has already returned and leaves the settings untouched.
      rememberChosenFolder(options.settings, path)
      // The root folder has an empty basename, so for / the path itself serves as the name.
      return { path, name: basename(path) || path }
    },
    chosenWorkspace: path => chosenFolder(options, path),
    // Despite the name this starts nothing: it gives the same status as runtimeStatuses, with
    // wording for someone who is waiting.
    ensureRuntime: async name => statusOf(name, 'The runtime is reconnecting.'),
    runtimeStatuses: async () => [statusOf('agentd', 'The runtime is not connected.')],
    // No progress is ever reported, so the listener is ignored and the returned function has
    // nothing to undo.
    onRuntimeProgress: () => () => {},
    documentEngine: () => documentEngine.status(),
    runtimeHealth: async () => link.health.current,
    retryRuntime: () => link.retryRuntimeStart(),
    async storageNotice() {
      // Read-only comes first: a damaged database that is already open read-only would otherwise
      // be offered the same remedy again.
      if (db.readOnly) return { message: `${READ_ONLY} ${readOnlyReason}`, remedy: 'try-again' }
      return db.damaged ? { message: DAMAGED, remedy: 'open-read-only' } : null
    },
    restart: async ({ readOnly }) => restart(readOnly),
    onRuntimeHealth: listener => link.health.onChange(listener),
  }
}
