import { constants, type Stats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { isRecord } from '../../shared/is-record.ts'

/** For files that others can replace at any time: opening follows no link, and does not wait for a pipe's writer. */
export const READ_UNTRUSTED = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK

/** The code of a failure that has one, such as the system's "ENOENT". */
export const errorCode = (error: unknown): string | undefined =>
  isRecord(error) && typeof error.code === 'string' ? error.code : undefined

/** For callers to whom a folder that cannot be listed is as good as an empty one. */
export const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => [])

/** The same for every path that leads to one file: through a link, or in other case where the disk ignores case. */
export const fileIdentity = ({ dev, ino }: { dev: number; ino: number }): string => `${dev}:${ino}`

/**
 * What a path is, if it belongs to the person. In the system's temporary folder, any user of the machine can make
 * something that is named like ours, and change it while it is being deleted.
 */
export async function statOwn(path: string): Promise<Stats | null> {
  const stats = await lstat(path).catch(() => null)
  return stats?.uid === process.getuid?.() ? stats : null
}
