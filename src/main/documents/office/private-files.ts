/** What is made for a task is the person's alone, also while it lies in a temporary folder. */

import { chmod, mkdir, mkdtemp, realpath, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** A new folder with a name that nobody could foresee. Returns its canonical path. */
export async function createPrivateRoot(parent: string, prefix: string): Promise<string> {
  await mkdir(parent, { recursive: true })
  const root = await mkdtemp(join(parent, prefix))
  await chmod(root, 0o700)
  return realpath(root)
}

export async function createPrivateFolder(parent: string, name: string): Promise<string> {
  const folder = join(parent, name)
  await mkdir(folder, { mode: 0o700 })
  return folder
}

export async function writePrivateFile(path: string, content: string | Uint8Array): Promise<void> {
  await writeFile(path, content, { flag: 'wx', mode: 0o600 })
  await chmod(path, 0o600)
}

/** Takes over a file that another program wrote. */
export async function movePrivately(from: string, to: string): Promise<void> {
  await rename(from, to)
  await chmod(to, 0o600)
}

/** It tries again, for a program that was just killed may still be writing its last file. */
export const removeFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 3 })

/** Never fails, for callers with a result or an error of their own. The retention sweep takes what stays behind. */
export const discardFolder = (folder: string): Promise<void> => removeFolder(folder).catch(() => {})
