/*
 * Exports all local data into one archive and starts its complete deletion. Both refuse while any
 * thread is busy. An export goes from the save dialog to the archive writer; a deletion first asks
 * for the remote side, then schedules the purge callback and answers.
 */
import type { Dialogs } from '../../../platform/contract.ts'
import { BRAND } from '../../../shared/brand.ts'
import type { DbHandle } from '../../db/index.ts'
import { purgePreview } from '../../documents/deletion/purge-preview.ts'
import type { RemoteDeletion } from '../../documents/deletion/remote-deletion.ts'
import type { DataService } from '../../ipc/services.ts'
import type { PathResolver } from '../../paths/index.ts'
import type { SettingsStore } from '../../settings/index.ts'
import { log } from '../threads/logging.ts'
import { conflict } from '../threads/refusals.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'

export interface DataFacadeOptions {
  db: DbHandle
  paths: PathResolver
  settings: SettingsStore
  version: string
  threads: ThreadRegistry
  dialogs: Dialogs
  remoteDeletion: RemoteDeletion
  /** Shuts the application down, deletes the local data and starts anew. */
  purge: () => void
}

/** All of the person's data at once: taking it along, and getting rid of it. */
export function dataFacade(options: DataFacadeOptions): DataService {
  const { db, paths, settings, version, threads, dialogs, remoteDeletion, purge } = options
  const assertNothingRunning = (remedy: string) => {
    // The remedy finishes the sentence that the person reads, so each caller passes the advice
    // that fits its own action.
    if (threads.isAnyBusy) throw conflict(`A task is running. ${remedy}`)
  }
  return {
    async exportAll() {
      const remedy = 'Wait for it to finish, then export again.'
      assertNothingRunning(remedy)
      // Colons are unwelcome in file names, and 19 characters end at the seconds:
      // 2025-03-04T05:06:07.890Z becomes 2025-03-04T05-06-07. The time is UTC.
      const stamp = new Date().toISOString().replaceAll(':', '-').slice(0, 19)
      const path = await dialogs.saveFile({
        title: `Export ${BRAND.name} data`,
        button: 'Export',
        name: `${BRAND.name}-export-${stamp}.orvo-export.zip`,
      })
      // Cancelling is an ordinary answer with zero counts, not an error.
      if (!path) return { exported: false, path: null, files: 0, bytes: 0, skipped: 0 }
      // A saved task may have started while the dialog was open.
      assertNothingRunning(remedy)

      // Imported here so that the archive code is loaded only once an export is really going to be
      // written.
      const { writeExportArchive } = await import('../../documents/export/write-export-archive.ts')
      const { files, bytes, skipped } = await writeExportArchive(path, {
        db,
        rolloutsDir: paths.rollouts,
        artifactsDir: paths.artifacts,
        workspaceDir: paths.workspace,
        settings: settings.current,
        app: { name: BRAND.name, version, channel: paths.channel },
      })
      log.info('data.exported', { files, bytes, skipped })
      return { exported: true, path, files, bytes, skipped }
    },
    purgePreview: () => purgePreview(paths),
    async purgeAll() {
      assertNothingRunning('Stop it first, then delete everything.')
      // Awaited before anything local is touched: if the request rejects, the purge is never
      // scheduled and the local data stays. A result that merely reports no remote deletion does
      // not hold the purge back.
      const remoteDeleted = await remoteDeletion.request()
      log.info('data.purge_started', { remoteDeleted })
      // The page hears the answer before it is gone.
      setTimeout(purge, 0)
      // This says only that the purge is scheduled. Its outcome cannot be reported here, as the
      // callback runs after the answer is made.
      return { started: true, remoteDeleted }
    },
    pendingRemoteDeletion: () => remoteDeletion.pending(),
  }
}
