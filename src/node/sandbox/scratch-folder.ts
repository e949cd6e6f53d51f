import { mkdtemp, realpath } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeTree } from '../remove-tree.ts'

export const SCRATCH_PREFIX = 'orvo-sbx-'

/** Makes a folder for one sandboxed program, and has it removed when the work with it has ended, however it ended. */
export async function withScratchFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), SCRATCH_PREFIX)))
  try {
    return await work(folder)
  } finally {
    // Nobody needs to wait for that. What cannot be removed is for the system to clear away.
    void removeTree(folder)
  }
}
