import { realpath, stat } from 'node:fs/promises'
import { whyReplaced } from '../../../node/replaced-folder.ts'
import { conflict } from '../threads/refusals.ts'

/** The real path of a folder that a task is to work in. The sandbox and the path guard compare real paths. */
export async function resolveWorkspace(folder: string): Promise<string> {
  const path = await realpath(folder).catch(error => {
    throw error.code === 'ENOENT' || error.code === 'ENOTDIR'
      ? conflict(`The folder ${folder} does not exist.`)
      : error
  })
  if (!(await stat(path)).isDirectory()) throw conflict('The selected workspace is not a folder.')
  return path
}

/**
 * Fails unless a task can work in this folder, which is named by the real path that it had when it was chosen. Whoever
 * resolved that again would follow a link that a command has put in the folder's place.
 */
export async function assertUsable(folder: string): Promise<void> {
  await resolveWorkspace(folder)
  await assertNotReplaced(folder)
}

export async function assertNotReplaced(folder: string): Promise<void> {
  const why = await whyReplaced(folder)
  if (why !== undefined) throw conflict(why)
}
