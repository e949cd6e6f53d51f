import { mkdtemp, realpath } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeTree } from '../remove-tree.ts'

export const SCRATCH_PREFIX = 'orvo-sbx-'

/** Makes a folder for one sandboxed program, and removes it when the work with it has ended, however it ended. */
export async function withScratchFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), SCRATCH_PREFIX)))
  try {
    return await work(folder)
  } finally {
    // What even then stays is for the system to clear away.
    await removeTree(folder)
  }
}
