/*
 * Shows the open, save and choose-folder dialogs and answers what their page asks. Each message is
 * parsed, queued behind the one before it, and turned into a listing, a refusal, a question about
 * replacing a file, or the end of the dialog. `at` is the folder that the open dialog shows,
 * `folder` carries it over to the next dialog, and `taken` holds the accepted paths until
 * `showDialog` has settled.
 */
import { access, constants, mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, resolve } from 'node:path'
import { isFolder } from '../../../node/is-folder.ts'
import type { Dialogs } from '../../contract.ts'
import { log } from '../../log.ts'
import type { Engines } from '../engines/engine-pool.ts'
import filePage from '../injected/dialogs/file-dialog.ts?script'
import type { FileDialogProps, FileDialogReply, FileDialogRequest, Listing } from './dialog-messages.ts'
import { showDialog } from './dialog-page.ts'

const WINDOW_SIZE = { width: 640, height: 520 }

/**
 * The open, save and choose-folder dialogs. The browser's own picker gives no paths, so the dialog is an internal page
 * that asks this process for folder listings and hands it the chosen paths to check.
 */
export function fileDialogs(engines: Engines): Omit<Dialogs, 'message'> {
  /** Where the last dialog ended; forgotten with the process. */
  let folder = homedir()

  /** Returns the absolute paths that the person chose; none when the dialog was cancelled. */
  const choose = async (props: FileDialogProps): Promise<string[]> => {
    // The remembered folder may have been deleted since the last dialog, so it is tested at each
    // opening.
    let at = (await isFolder(folder)) ? folder : homedir()
    let taken: string[] = []
    // The tail of the queue of requests. Each new one is chained to it and starts when the one
    // before has been answered.
    let last = Promise.resolve()

    const answer = async (
      request: Exclude<FileDialogRequest, { type: 'cancel' }>,
    ): Promise<FileDialogReply | null> => {
      switch (request.type) {
        case 'list':
          return list(request.path)
        case 'make':
          // Not recursive, so a name that exists fails with EEXIST and a missing parent with
          // ENOENT, which `why` puts into words. `at` is still unchanged on the next line, so the
          // path resolves to the new folder and the dialog moves into it.
          await mkdir(absolute(request.path))
          return list(request.path)
        case 'take': {
          const paths = request.paths.map(absolute)
          // An empty list of paths passes the check and ends the dialog with nothing chosen, as a
          // cancel does.
          const reply = await check(props.mode, paths, request.replace)
          if (reply === 'enter') return list(paths[0] ?? at)
          if (reply === null) taken = paths
          return reply
        }
      }
    }
    const list = async (path: string): Promise<FileDialogReply> => {
      const listing = await listFolder(absolute(path))
      // Reached only when the folder could be read, so a refused one leaves the dialog, and the
      // next dialog, where they were.
      at = folder = listing.path
      return { type: 'listing', listing }
    }
    // With `at` as /data/in, "a.txt" becomes /data/in/a.txt and "~/a.txt" lies in the home folder.
    // "~a.txt" stays an ordinary name, because the tilde counts only alone or before a slash.
    const absolute = (path: string) => resolve(at, path.replace(/^~(?=\/|$)/, homedir()))

    try {
      await showDialog(
        engines,
        { title: props.title, script: filePage, props, window: WINDOW_SIZE },
        (message, page) => {
          const request: FileDialogRequest = JSON.parse(message)
          // Skips the queue, so that a slow listing does not hold up the closing.
          if (request.type === 'cancel') return page.close()
          // One after the other, so that a quick second click shows its folder last.
          last = last.then(async () => {
            // A failed file operation becomes a refusal, which keeps the page open for another
            // try.
            const reply = await answer(request).catch(
              (error): FileDialogReply => ({ type: 'refused', reason: why(error) }),
            )
            // The reply is null only after an accepted `take`, which has set `taken` by then.
            if (reply) await page.call('onReply', reply)
            else page.close()
          })
          // The dialog may be closed before its answer comes.
          last = last.catch(() => {})
        },
      )
    } catch (error) {
      // The error goes no further: with nothing taken, the caller sees the same result as after a
      // cancel.
      log('warn', 'platform.file_dialog_not_shown', { error })
    }
    return taken
  }

  return {
    chooseFolder: async ({ title, button }) =>
      (await choose({ mode: 'folder', title, button, name: '' }))[0] ?? null,
    chooseFiles: ({ title, button }) => choose({ mode: 'files', title, button, name: '' }),
    // Only the last part of the suggested name is used: "reports/may.pdf" is offered as "may.pdf".
    saveFile: async ({ title, button, name }) =>
      (await choose({ mode: 'save', title, button, name: basename(name) }))[0] ?? null,
  }
}

async function listFolder(path: string): Promise<Listing> {
  const found = (await readdir(path, { withFileTypes: true })).filter(({ name }) => !name.startsWith('.'))
  // A symbolic link does not count as a directory in its own entry, so its target is looked up.
  const entries = await Promise.all(
    found.map(async entry => ({
      name: entry.name,
      folder: entry.isSymbolicLink() ? await isFolder(resolve(path, entry.name)) : entry.isDirectory(),
    })),
  )
  // Numeric order puts "file2" before "file10".
  const { compare } = new Intl.Collator(undefined, { numeric: true })
  entries.sort((a, b) => Number(b.folder) - Number(a.folder) || compare(a.name, b.name))
  // The root is its own `dirname`, which is how the top is recognised.
  return { path, parent: dirname(path) === path ? null : dirname(path), entries }
}

/** Null when these paths are a valid choice; "enter" when one is a folder where a file is wanted. */
async function check(
  mode: FileDialogProps['mode'],
  paths: string[],
  replace: boolean,
): Promise<FileDialogReply | 'enter' | null> {
  // The first path that is no valid choice decides the reply.
  for (const path of paths) {
    const found = await stat(path).catch(() => null)
    if (mode === 'folder') {
      if (!found?.isDirectory()) return { type: 'refused', reason: 'There is no such folder.' }
    } else if (found?.isDirectory()) {
      return 'enter'
    } else if (mode === 'files') {
      if (!found) return { type: 'refused', reason: 'There is no such file.' }
    } else if (!(await isFolder(dirname(path)))) {
      // Tested before writability, because a missing folder is not writable either and would get
      // the wrong reason.
      return { type: 'refused', reason: `There is no folder “${dirname(path)}”.` }
    } else if (!(await isWritable(dirname(path)))) {
      return { type: 'refused', reason: 'Nothing can be saved in this folder. Choose another.' }
    } else if (found && !replace) {
      // Asked last, once the folder is known to be usable. The same path passes when it comes
      // again with `replace` set.
      return { type: 'replace?', path }
    }
  }
  return null
}

const isWritable = (path: string) =>
  access(path, constants.W_OK).then(
    () => true,
    () => false,
  )

function why(error: unknown): string {
  switch ((error as NodeJS.ErrnoException).code) {
    case 'EEXIST':
      return 'Something of that name is there already.'
    case 'ENOENT':
    case 'ENOTDIR':
      return 'There is no such folder.'
    case 'EACCES':
    case 'EPERM':
      return 'You have no access to this folder.'
    default:
      return 'This folder cannot be used.'
  }
}
