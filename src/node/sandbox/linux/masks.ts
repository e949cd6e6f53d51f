import { lstat, mkdir, open, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { contains } from '../../path-guard/path-guard.ts'
import { ENV_FILE_REGEX } from '../../path-guard/protected-paths.ts'
import { appArmorRestricts } from './bwrap-trial.mjs'
import { toBytePath } from './byte-paths.ts'
import { envFilesInGit } from './git-index.ts'
import type { Hidden } from './hidden-files.ts'
import { makeStaleSocket } from './stale-socket.ts'

export const BWRAP = '/usr/bin/bwrap'

/** How a bwrap hides what a command may not see. */
export interface Masking {
  options: string[]
  /** Wraps the command line that bwrap is to start. */
  starting(command: readonly string[]): readonly string[]
}

/** What is mounted over a hidden path: for a file another file, for a folder an empty one. */
interface Mask {
  path: string
  source?: string
}

export async function maskingOf(
  hidden: readonly Hidden[],
  scratch: string,
  isRestricted = appArmorRestricts(),
): Promise<Masking> {
  const covers = join(scratch, 'covers')
  await mkdir(covers)
  const files = new Map(hidden.filter(({ isFolder }) => !isFolder).map(file => [file.path, file]))
  const folders = hidden.filter(({ isFolder }) => isFolder).map(({ path }) => path)
  // Files first: a folder that holds some of them may be masked as well.
  const masks: Mask[] = [
    ...(await coverFiles([...files.values()], covers)),
    ...outermost(folders).map(path => ({ path })),
  ]
  // The cover files lie in the writable scratch folder. Mounted read-only, they cannot be given other permissions or
  // content, which would show under the names that they cover.
  const sealed = ['--ro-bind', toBytePath(covers), toBytePath(covers)]
  if (masks.length <= (isRestricted ? MAX_RESTRICTED_MASKS : MAX_BWRAP_MASKS)) {
    return {
      options: [...SEALED, ...sealed, ...masks.flatMap(asOptions)],
      starting: command => command,
    }
  }
  const table = join(scratch, 'masks')
  await writeFile(table, masks.map(asTableLine).join(''), 'latin1')
  const own = ['--uid', `${process.getuid?.()}`, '--gid', `${process.getgid?.()}`]
  return {
    options: [...sealed, ...AS_ROOT],
    starting: command => [
      ...['/bin/sh', '-c', '/bin/mount --all --no-canonicalize --fstab "$0" && exec "$@"', table],
      ...[BWRAP, '--unshare-user', ...own, '--die-with-parent', '--cap-drop', 'ALL'],
      // A plain bind has no devices, and without /dev/null git does not start.
      ...['--dev-bind', '/', '/'],
      ...[...SEALED, '--', ...command],
    ],
  }
}

/**
 * bwrap rereads all mounts for each one it adds: 60 masks take some 30 ms, 3000 take 20 s. Above this number `mount
 * --all` makes them instead (0.1 s for 3000). That needs root in the sandbox's user namespace, so a second bwrap
 * inside the first drops those rights again before the command starts.
 */
const MAX_BWRAP_MASKS = 60

/** Where AppArmor restricts user namespaces, only bwrap itself may mount. So many take 2 s. */
const MAX_RESTRICTED_MASKS = 1000

const AS_ROOT = ['--uid', '0', '--gid', '0', '--cap-add', 'CAP_SYS_ADMIN', '--cap-add', 'CAP_SETFCAP']

/** No nested user namespaces, and a read-only /proc: otherwise root could write the machine's settings in /proc/sys. */
const SEALED = ['--disable-userns', '--remount-ro', '/proc']

/**
 * Makes a file that nobody can open for each one that is to be covered. Size and time are the same, by which git sees
 * that a file has not changed: otherwise it would want to read it, and fail in every project that has such a file.
 *
 * A `.env` file that git does not keep is covered by a socket instead. Vite and its like pass over that, and end at a
 * file that they cannot read. And it gets into no backup.
 */
async function coverFiles(files: readonly Hidden[], folder: string): Promise<Mask[]> {
  const masks: Mask[] = []
  const isInGit = envFilesInGit()
  const socketModes = new Set<number>()
  for (let at = 0; at < files.length; at += FILES_AT_ONCE) {
    const made = files.slice(at, at + FILES_AT_ONCE).map(async ({ path, size, modifiedAt }, index) => {
      if (ENV_FILE.test(path) && !isInGit(path)) {
        const mode = await socketModeFor(path)
        socketModes.add(mode)
        return { path, source: toBytePath(join(folder, socketName(mode))) }
      }
      const source = join(folder, `${at + index}`)
      const file = await open(source, 'wx', 0)
      try {
        await file.truncate(size)
        await file.utimes(modifiedAt, modifiedAt)
      } catch {
        // The scratch folder's file system may not allow a file of that size. The cover hides it all the same.
      } finally {
        await file.close()
      }
      return { path, source: toBytePath(source) }
    })
    masks.push(...(await Promise.all(made)))
  }
  for (const mode of socketModes) makeStaleSocket(folder, socketName(mode), mode)
  return masks
}

const FILES_AT_ONCE = 64

const socketName = (mode: number) => `socket-${mode}`

/**
 * Bun and Expo, whose projects have a package.json, pass over a `.env` that they may not read, and end at one that they
 * may read and cannot open. Symfony and Python's servers do the opposite, and can have a package.json beside them.
 */
async function socketModeFor(path: string): Promise<number> {
  const isBeside = (name: string) =>
    lstat(Buffer.from(join(dirname(path), name), 'latin1')).then(
      () => true,
      () => false,
    )
  if (!(await isBeside('package.json'))) return 0o444
  const others = await Promise.all(['symfony.lock', 'pyproject.toml', 'requirements.txt'].map(isBeside))
  return others.includes(true) ? 0o444 : 0
}

const ENV_FILE = new RegExp(ENV_FILE_REGEX, 's')

const asOptions = ({ path, source }: Mask): string[] =>
  source ? ['--ro-bind', source, path] : ['--perms', '0000', '--tmpfs', path, '--remount-ro', path]

const asTableLine = ({ path, source }: Mask): string =>
  source ? `${escaped(source)} ${escaped(path)} none bind\n` : `none ${escaped(path)} tmpfs ro,mode=0\n`

const escaped = (path: string): string =>
  path.replaceAll(/[^\w./-]/g, byte => `\\${byte.charCodeAt(0).toString(8).padStart(3, '0')}`)

export const outermost = (paths: readonly string[]): string[] =>
  paths.filter((path, at) => !paths.some((other, i) => contains(other, path) && (other !== path || i < at)))
