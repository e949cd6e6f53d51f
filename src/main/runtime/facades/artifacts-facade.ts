/*
 * Answers the interface's requests about files by joining the artifact store to the platform's
 * dialogs and its way of opening things. Picked and dropped files end in the same import.
 * Revealing, opening and exporting begin alike: the store materializes the artifact, and the rest
 * works on the path it returns. Nothing is remembered between calls.
 */
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { TRPCError } from '@trpc/server'
import { replaceSharedFile } from '../../../node/replace-file.ts'
import type { Dialogs, Outside } from '../../../platform/contract.ts'
import { MAX_LIBRARY_FILES } from '../../../shared/files.ts'
import { type DbHandle, getConversation } from '../../db/index.ts'
import type { ArtifactStore } from '../../documents/artifacts/artifact-store.ts'
import { wouldRunAsProgram } from '../../documents/artifacts/executable-extensions.ts'
import type { ArtifactsService } from '../../ipc/services.ts'
import { withReason } from '../../ipc/with-reason.ts'

export interface ArtifactsFacadeOptions {
  db: DbHandle
  artifacts: ArtifactStore
  platform: { dialogs: Dialogs; outside: Outside }
  devFixtures: boolean
}

/** The files of tasks: how they come in, are looked at, and go out to the person's other programs. */
export function artifactsFacade(options: ArtifactsFacadeOptions): ArtifactsService {
  const { db, artifacts, platform, devFixtures } = options
  return {
    async list() {
      const generated = await artifacts.latest('generated', MAX_LIBRARY_FILES)
      return generated.map(({ ref: { id, name, mime, bytes, format }, createdAt, conversationId }) => {
        // The title is looked up for each file as the list is made, so a renamed task shows its
        // present name. It is null when the conversation is not found or has no title yet.
        const conversationTitle = getConversation(db, conversationId)?.title ?? null
        return { id, name, mime, bytes, format, createdAt, conversationId, conversationTitle }
      })
    },
    async pickAttachments({ conversationId }) {
      // The environment variable counts only while devFixtures is set. Its single path then stands
      // in for the dialog's answer, and the import below runs as usual.
      const scripted = devFixtures && process.env.ORVO_E2E_ATTACHMENT
      const paths = scripted
        ? [scripted]
        : await platform.dialogs.chooseFiles({ title: 'Attach files', button: 'Attach' })
      // Only the person can mend a file that is refused, so they are told why.
      return withReason('BAD_REQUEST', () => artifacts.importPickedFiles(conversationId, paths))
    },
    importDroppedFiles: ({ conversationId, paths }) => artifacts.importPickedFiles(conversationId, paths),
    preview: ({ artifactId, conversationId }) => artifacts.preview(artifactId, conversationId),
    pages: ({ artifactId, conversationId }) => artifacts.pagePreviews(artifactId, conversationId),
    async reveal({ artifactId, conversationId }) {
      platform.outside.showInFolder(await artifacts.materializeArtifact(artifactId, conversationId))
    },
    async open({ artifactId, conversationId }) {
      const path = await artifacts.materializeArtifact(artifactId, conversationId)
      // This must come before openFile, because afterwards the program would already be running.
      // The check is made on the materialized path, the very one that would be opened.
      if (wouldRunAsProgram(path)) {
        const message =
          'That file would run as a program, so it will not be opened here. Save it first if you meant to.'
        throw new TRPCError({ code: 'FORBIDDEN', message })
      }
      // A truthy result means that the file was not opened, so the condition reads the other way
      // round from what one might expect.
      if (await platform.outside.openFile(path)) {
        const message = 'Your Mac has no app for that file. Save it somewhere and open it from there.'
        throw new TRPCError({ code: 'BAD_REQUEST', message })
      }
    },
    async export({ artifactId, conversationId }) {
      const copy = await artifacts.materializeArtifact(artifactId, conversationId)
      const path = await platform.dialogs.saveFile({
        title: 'Export artifact',
        button: 'Export',
        name: basename(copy),
      })
      // Read only now: the person may have changed the copy while the dialog was open.
      if (path) await replaceSharedFile(path, await readFile(copy))
      // A cancelled dialog gives null: nothing is written, and the answer is false rather than an
      // error. A read or write that fails rejects the call before this line.
      return { exported: path !== null }
    },
  }
}
