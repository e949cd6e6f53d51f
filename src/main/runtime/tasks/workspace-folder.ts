import { realpath, stat } from 'node:fs/promises'
import { conflict } from '../threads/refusals.ts'

/** The real path of a folder that a task is to work in. The sandbox and the path guard compare real paths. */
export async function resolveWorkspace(folder: string): Promise<string> {
  const path = await realpath(folder).catch(error => {
    throw error.code === 'ENOENT' ? conflict(`The folder ${folder} does not exist.`) : error
  })
  if (!(await stat(path)).isDirectory()) throw new Error('The selected workspace is not a folder.')
  return path
}
