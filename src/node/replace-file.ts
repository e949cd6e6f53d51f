import { randomUUID } from 'node:crypto'
import { closeSync, fchmodSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { type FileHandle, open, rename, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'

export interface ReplaceOptions {
  /** The file's permission bits, exactly: the process's creation mask does not apply. Owner only by default. */
  mode?: number
  /** Runs just before the new content takes its place; when it throws, the old file stays. */
  beforeRename?: () => void
}

/**
 * Puts new content in a file's place, so that a crash leaves either the old file or the new one, whole.
 * The folder must exist. Two overlapping calls for one file both succeed and the later rename stays, so a
 * caller whose order matters queues them.
 */
export function replaceFile(
  path: string,
  content: string | Uint8Array,
  options: ReplaceOptions = {},
): Promise<void> {
  return writeReplacement(path, file => file.writeFile(content), options)
}

/** Read once, as the process starts: to read the mask, Node lifts it for a moment, also for files of other threads. */
const NEW_FILE_MODE = 0o666 & ~process.umask()

/** `replaceFile` for what others may read too: a file keeps its permissions, and a new one gets the usual ones. */
export async function replaceSharedFile(path: string, content: string | Uint8Array): Promise<void> {
  const replaced = await stat(path).catch(() => undefined)
  await replaceFile(path, content, { mode: replaced ? replaced.mode & 0o777 : NEW_FILE_MODE })
}

/** `replaceFile` for content that is too large to hold: `write` fills the new file, and its result is returned. */
export async function writeReplacement<T>(
  path: string,
  write: (file: FileHandle, temporaryPath: string) => Promise<T>,
  options: ReplaceOptions = {},
): Promise<T> {
  const { mode = 0o600, beforeRename } = options
  const temporary = temporaryBeside(path)
  const file = await open(temporary, 'wx', mode)
  let answer: T
  try {
    try {
      answer = await write(file, temporary)
      await file.chmod(mode)
      await file.sync()
    } finally {
      await file.close()
    }
    beforeRename?.()
    await rename(temporary, path)
  } catch (error) {
    // The first failure is the one to report, whether or not the leftover can be removed.
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  await syncDirectory(dirname(path))
  return answer
}

/** `replaceFile` for callers that must not give way to other work in between. */
export function replaceFileSync(
  path: string,
  content: string | Uint8Array,
  options: ReplaceOptions = {},
): void {
  const { mode = 0o600, beforeRename } = options
  const temporary = temporaryBeside(path)
  const file = openSync(temporary, 'wx', mode)
  try {
    try {
      writeFileSync(file, content)
      fchmodSync(file, mode)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    beforeRename?.()
    renameSync(temporary, path)
  } catch (error) {
    try {
      rmSync(temporary, { force: true })
    } catch {
      // The first failure is the one to report.
    }
    throw error
  }
  syncDirectorySync(dirname(path))
}

/** Makes renames and removals in a folder outlive a power cut. */
export async function syncDirectory(folder: string): Promise<void> {
  const handle = await open(folder, 'r')
  try {
    await handle.sync()
  } finally {
    await handle.close()
  }
}

export function syncDirectorySync(folder: string): void {
  const handle = openSync(folder, 'r')
  try {
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
}

/** Its name does not grow with the target's, which may be as long as the file system allows. */
function temporaryBeside(path: string): string {
  return join(dirname(path), `.orvo-${randomUUID()}.tmp`)
}
