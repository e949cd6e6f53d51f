/** Other programs need a file with the artifact's own name, which the store does not have: they get a copy. */

import { lstat, mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../../../node/replace-file.ts'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { namesIn } from '../file-access.ts'
import { safeName } from './file-names.ts'

const REVEAL_DIR = /^[0-9a-f]{16}$/
const revealFolderName = (sha256: string): string => sha256.slice(0, 16)

/**
 * Returns the path of the copy. One that is there stays as it is, with what the person has changed in it. Each artifact
 * has its own: a form that the agent writes anew, byte for byte, is empty again.
 */
export async function writeRevealCopy(root: string, ref: ArtifactRef, bytes: Buffer): Promise<string> {
  const folder = join(root, revealFolderName(ref.sha256), ref.id)
  const path = join(folder, safeName(ref.name))
  await mkdir(folder, { recursive: true, mode: 0o700 })
  if (!(await lstat(path).catch(() => null))) await replaceFile(path, bytes)
  return path
}

/** Removes the copies of every content that is not among these hashes, and returns the number of folders. */
export async function collectStaleReveals(root: string, hashes: Iterable<string>): Promise<number> {
  const kept = new Set(Array.from(hashes, revealFolderName))
  const stale = (await namesIn(root)).filter(name => REVEAL_DIR.test(name) && !kept.has(name))
  await removeRevealCopies(root, stale)
  return stale.length
}

export async function removeRevealCopies(root: string, hashes: readonly string[]): Promise<void> {
  for (const sha256 of hashes) {
    // What stays is tried again by the next sweep.
    await rm(join(root, revealFolderName(sha256)), { recursive: true, force: true }).catch(() => {})
  }
}
