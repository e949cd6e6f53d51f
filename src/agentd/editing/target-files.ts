import {
  closeSync,
  fchmodSync,
  fsync,
  lstatSync,
  mkdirSync,
  openSync,
  renameSync,
  statSync,
  unlinkSync,
  writeFile,
} from 'node:fs'
import { basename, dirname } from 'node:path'
import { promisify } from 'node:util'
import { inFolder } from '../../node/path-guard/in-folder.ts'
import { contains, readOpened, SAFE_READ_FLAGS } from '../../node/path-guard/path-guard.ts'
import { BRAND } from '../../shared/brand.ts'
import { uuidv7 } from '../../shared/identifiers.ts'

/** The target, or its folder, was replaced by something else since the change was made. Never used for I/O errors. */
export class DisplacedTargetError extends Error {
  override readonly name = 'DisplacedTargetError'
}

/** The bytes of a patch's target, or null when there is none. A file above `maxBytes` is not read. */
export async function readRegularFile(
  path: string,
  workspace: string,
  maxBytes: number,
): Promise<Buffer | null> {
  try {
    const handle = inFolder(dirname(path), folder => {
      refuseMoved('file', path, folder, workspace)
      const name = basename(path)
      const status = lstatSync(name)
      if (!status.isFile()) throw new DisplacedTargetError(`${path} is not a regular file`)
      if (status.size > maxBytes)
        throw new DisplacedTargetError(`${name} changed before the patch could commit`)
      return openSync(name, SAFE_READ_FLAGS)
    })
    try {
      return await readOpened(handle)
    } finally {
      closeSync(handle)
    }
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null
    if (codeOf(error) === 'ENOTDIR') throw new DisplacedTargetError(`${path} is not a regular file`)
    throw error
  }
}

/** What a folder without permission, a locked file and a read-only disk answer to a write. */
const FORBIDDEN = new Set<string | undefined>(['EACCES', 'EPERM', 'EROFS'])

/** Puts one version in the target's place; null removes the target. */
export async function writeVersion(
  path: string,
  bytes: Buffer | null,
  mode: number,
  workspace: string,
): Promise<void> {
  const name = basename(path)
  const inTargetFolder: InTargetFolder = step =>
    inFolder(dirname(path), folder => {
      refuseMoved('write', path, folder, workspace)
      if (lstatSync(name, { throwIfNoEntry: false })?.isSymbolicLink()) {
        throw new DisplacedTargetError(`refusing to replace symbolic link ${path}`)
      }
      try {
        return step()
      } catch (error) {
        if (!FORBIDDEN.has(codeOf(error))) throw error
        // The system's own message names only the temporary file.
        throw new Error(`the system does not let ${BRAND.name} write ${path}`, { cause: error })
      }
    })
  if (bytes !== null) return replaceInFolder(name, bytes, mode & 0o777, inTargetFolder)
  try {
    await changeEntry(inTargetFolder, () => unlinkSync(name))
  } catch (error) {
    // Gone already, perhaps with its folder.
    if (codeOf(error) !== 'ENOENT') throw error
  }
}

/** Runs one file operation inside the target's folder, after checking again that the folder has not been swapped. */
type InTargetFolder = <T>(step: () => T) => T

/**
 * Changes a folder's entries and syncs the folder, so that the change survives a power cut. The folder is opened as
 * ".": its path could name a pipe by now, and opening that would block for ever.
 */
async function changeEntry(inTargetFolder: InTargetFolder, change: () => void): Promise<void> {
  const folder = inTargetFolder(() => {
    change()
    return openSync('.', 'r')
  })
  try {
    await promisify(fsync)(folder)
  } finally {
    closeSync(folder)
  }
}

/**
 * Replaces a file atomically, by its bare name inside its folder: a command that still runs could redirect a full
 * path with a link.
 */
async function replaceInFolder(
  name: string,
  bytes: Buffer,
  mode: number,
  inTargetFolder: InTargetFolder,
): Promise<void> {
  const temporary = `.orvo-${process.pid}-${uuidv7()}.tmp`
  const handle = inTargetFolder(() => openSync(temporary, 'wx', mode))
  try {
    try {
      await promisify(writeFile)(handle, bytes)
      fchmodSync(handle, mode)
      await promisify(fsync)(handle)
    } finally {
      closeSync(handle)
    }
    await changeEntry(inTargetFolder, () => renameSync(temporary, name))
  } catch (error) {
    try {
      inTargetFolder(() => unlinkSync(temporary))
    } catch {
      // The first failure is the one to report.
    }
    throw error
  }
}

/**
 * The target's path was approved with its links resolved, so a folder that resolves elsewhere has been swapped since.
 */
function refuseMoved(use: 'file' | 'write', path: string, realFolder: string, workspace: string): void {
  if (!contains(workspace, realFolder)) {
    throw new DisplacedTargetError(`${use} parent escaped the workspace: ${path}`)
  }
  if (realFolder !== dirname(path)) {
    throw new DisplacedTargetError(`${use} parent changed during commit: ${path}`)
  }
}

/** Recreates the folder of a file that is being restored, with any missing parents. */
export function remakeFolder(path: string, workspace: string): void {
  if (statSync(path, { throwIfNoEntry: false })) return
  remakeFolder(dirname(path), workspace)
  inFolder(dirname(path), folder => {
    refuseMoved('write', path, folder, workspace)
    const name = basename(path)
    if (lstatSync(name, { throwIfNoEntry: false })) {
      throw new DisplacedTargetError(`a link that leads nowhere is in the way: ${path}`)
    }
    mkdirSync(name)
  })
}

export const codeOf = (error: unknown): string | undefined => (error as NodeJS.ErrnoException).code
