import { realpath, stat } from 'node:fs/promises'

/** The real path of a folder that a task is to work in. The sandbox and the path guard compare real paths. */
export async function resolveWorkspace(folder: string): Promise<string> {
  const path = await realpath(folder)
  if (!(await stat(path)).isDirectory()) throw new Error('The selected workspace is not a folder.')
  return path
}
