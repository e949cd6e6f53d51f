import { constants, realpathSync } from 'node:fs'
import { lstat, mkdir, open, realpath, unlink } from 'node:fs/promises'
import { dirname } from 'node:path'
import { flushFolder, replaceFile } from '../../node/replace-file.ts'
import { contains, oNoFollow, resolveExistingAncestor } from '../safety/path-guard.ts'

/** Something else has taken the place of the file a change was made for. A disk that fails is no such thing. */
export class DisplacedTargetError extends Error {
  override readonly name = 'DisplacedTargetError'
}

/** The bytes of a patch's target, or null when there is none. */
export async function readRegularFile(path: string, workspace: string): Promise<Buffer | null> {
  try {
    refuseMoved('file', path, await realpath(dirname(path)), workspace)
    if (!(await lstat(path)).isFile()) throw new DisplacedTargetError(`${path} is not a regular file`)
    // Neither a link nor a pipe that took the file's place since can lead away or hold us up.
    const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK | oNoFollow())
    try {
      return await file.readFile()
    } finally {
      await file.close()
    }
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null
    if (codeOf(error) === 'ENOTDIR') throw new DisplacedTargetError(`${path} is not a regular file`)
    throw error
  }
}

/** Puts one version in the target's place; null removes the target. */
export async function writeVersion(
  path: string,
  bytes: Buffer | null,
  mode: number,
  workspace: string,
): Promise<void> {
  const folder = dirname(path)
  const status = await lstat(path).catch(unlessMissing)
  if (bytes === null && status === null) return
  refuseMoved('write', path, await realpath(folder), workspace)
  if (status?.isSymbolicLink()) {
    throw new DisplacedTargetError(`refusing to replace symbolic link ${path}`)
  }
  if (bytes === null) {
    await unlink(path).catch(unlessMissing)
    await flushFolder(folder)
  } else {
    const beforeRename = () => refuseMoved('write', path, realpathSync(folder), workspace)
    await replaceFile(path, bytes, { mode: mode & 0o777, beforeRename })
  }
}

/** A target's path was approved with its links resolved, so a folder that leads on has been swapped since. */
function refuseMoved(use: 'file' | 'write', path: string, realFolder: string, workspace: string): void {
  if (!contains(workspace, realFolder)) {
    throw new DisplacedTargetError(`${use} parent escaped the workspace: ${path}`)
  }
  if (realFolder !== dirname(path)) {
    throw new DisplacedTargetError(`${use} parent changed during commit: ${path}`)
  }
}

/** Makes the folder of a file that is to come back. */
export async function remakeFolder(path: string, workspace: string): Promise<void> {
  const folder = dirname(path)
  if (!contains(workspace, await resolveExistingAncestor(folder))) {
    throw new DisplacedTargetError(`write parent escaped the workspace: ${path}`)
  }
  try {
    await mkdir(folder, { recursive: true })
  } catch (error) {
    // A file, or a link that leads nowhere, lies where one of the folders was.
    if (!['EEXIST', 'ENOTDIR', 'ENOENT'].includes(codeOf(error) ?? '')) throw error
    throw new DisplacedTargetError(`write parent changed during commit: ${path}`)
  }
}

function unlessMissing(error: unknown): null {
  if (codeOf(error) !== 'ENOENT') throw error
  return null
}

const codeOf = (error: unknown): string | undefined => (error as NodeJS.ErrnoException).code
