import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, resolve } from 'node:path'
import type { Dialogs } from '../../contract.ts'
import { log } from '../../log.ts'
import type { Engines } from '../engines/engine-pool.ts'
import filePage from '../injected/file-dialog.ts?script'
import type { FileReply, FileWish, FileWords, Listing } from './dialog-messages.ts'
import { openDeskPage } from './dialog-page.ts'

const window = { width: 640, height: 520 }

export function fileDialogs(engines: Engines): Omit<Dialogs, 'message'> {
  /** Where the last dialog ended; forgotten with the process. */
  let folder = homedir()

  /** Answers the whole paths that the person took, none when it was cancelled. */
  const choose = async (words: FileWords): Promise<string[]> => {
    let at = (await isFolder(folder)) ? folder : homedir()
    let taken: string[] = []
    let last = Promise.resolve()

    const answer = async (wish: Exclude<FileWish, { wish: 'cancel' }>): Promise<FileReply | null> => {
      switch (wish.wish) {
        case 'list':
          return list(wish.path)
        case 'make':
          await mkdir(wholePath(wish.path))
          return list(wish.path)
        case 'take': {
          const paths = wish.paths.map(wholePath)
          const reply = await check(words.task, paths, wish.replace)
          if (reply === 'enter') return list(paths[0] ?? at)
          if (reply === null) taken = paths
          return reply
        }
      }
    }
    const list = async (path: string): Promise<FileReply> => {
      const listing = await listFolder(wholePath(path))
      at = folder = listing.path
      return { reply: 'listing', listing }
    }
    const wholePath = (path: string) => resolve(at, path.replace(/^~(?=\/|$)/, homedir()))

    try {
      const page = await openDeskPage(
        engines,
        { title: words.title, script: filePage, words, window },
        (told, page) => {
          const wish: FileWish = JSON.parse(told)
          if (wish.wish === 'cancel') return page.close()
          // One after the other, so that a quick second click shows its folder last.
          last = last.then(async () => {
            const reply = await answer(wish).catch(
              (error): FileReply => ({ reply: 'refused', reason: why(error) }),
            )
            if (reply) await page.call('hear', reply)
            else page.close()
          })
          // The dialog may be closed before its answer comes.
          last = last.catch(() => {})
        },
      )
      await page.closed
    } catch (error) {
      log('warn', 'platform.file_dialog_not_shown', { error })
    }
    return taken
  }

  return {
    chooseFolder: async ({ title, button }) =>
      (await choose({ task: 'folder', title, button, name: '' }))[0] ?? null,
    chooseFiles: ({ title, button }) => choose({ task: 'files', title, button, name: '' }),
    saveFile: async ({ title, button, name }) =>
      (await choose({ task: 'save', title, button, name: basename(name) }))[0] ?? null,
  }
}

async function listFolder(path: string): Promise<Listing> {
  const found = (await readdir(path, { withFileTypes: true })).filter(({ name }) => !name.startsWith('.'))
  const entries = await Promise.all(
    found.map(async entry => ({
      name: entry.name,
      folder: entry.isSymbolicLink() ? await isFolder(resolve(path, entry.name)) : entry.isDirectory(),
    })),
  )
  const { compare } = new Intl.Collator(undefined, { numeric: true })
  entries.sort((a, b) => Number(b.folder) - Number(a.folder) || compare(a.name, b.name))
  return { path, parent: dirname(path) === path ? null : dirname(path), entries }
}

/** Null when the task may have these paths; "enter" for a folder where a file was wished. */
async function check(
  task: FileWords['task'],
  paths: string[],
  replace: boolean,
): Promise<FileReply | 'enter' | null> {
  for (const path of paths) {
    const found = await stat(path).catch(() => null)
    if (task === 'folder') {
      if (!found?.isDirectory()) return { reply: 'refused', reason: 'There is no such folder.' }
    } else if (found?.isDirectory()) {
      return 'enter'
    } else if (task === 'files') {
      if (!found) return { reply: 'refused', reason: 'There is no such file.' }
    } else if (found) {
      if (!replace) return { reply: 'replace?', path }
    } else if (!(await isFolder(dirname(path)))) {
      return { reply: 'refused', reason: 'There is no such folder.' }
    }
  }
  return null
}

const isFolder = async (path: string) => (await stat(path).catch(() => null))?.isDirectory() ?? false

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
