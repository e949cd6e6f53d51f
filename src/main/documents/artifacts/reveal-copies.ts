/** Other programs need a file with the artifact's own name, which the store does not have: they get a copy. */

import { lstat, mkdir, readFile, rename, rm } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { replaceFile } from '../../../node/replace-file.ts'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { namesIn } from '../file-access.ts'
import { fitFileName, safeName, stemOf } from './file-names.ts'

const REVEAL_DIR = /^[0-9a-f]{16}$/
const revealFolderName = (sha256: string): string => sha256.slice(0, 16)

/** Returns the path of a copy that holds exactly `bytes`. A copy that the person has edited is kept beside it. */
export async function writeRevealCopy(root: string, ref: ArtifactRef, bytes: Buffer): Promise<string> {
  const folder = join(root, revealFolderName(ref.sha256))
  const name = safeName(ref.name)
  const path = join(folder, name)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const present = await lstat(path).catch(() => null)
  if (present?.isFile() && present.size === bytes.length && bytes.equals(await readFile(path))) return path
  if (present) await rename(path, await freeEditedPath(folder, name))
  await replaceFile(path, bytes)
  return path
}

async function freeEditedPath(folder: string, name: string): Promise<string> {
  // The Swedish locale writes the local time as "2026-12-21 18:33:59"; Finder shows a colon as a slash.
  const time = new Date().toLocaleString('sv').replaceAll(':', '.')
  for (let attempt = 1; ; attempt++) {
    const mark = ` (edited ${time}${attempt > 1 ? ` ${attempt}` : ''})`
    const path = join(folder, fitFileName(stemOf(name), mark + extname(name)))
    if (!(await lstat(path).catch(() => null))) return path
  }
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
