import { execFile } from 'node:child_process'
import { stat } from 'node:fs/promises'
import { contains } from '../../path-guard/path-guard.ts'
import { CREDENTIAL_FILE_REGEXES, ENV_TEMPLATE_REGEX } from '../../path-guard/protected-paths.ts'
import { PUBLIC_CERTIFICATES_OF_PACKAGES } from '../public-certificates.ts'
import { fromBytePath, realPath } from './byte-paths.ts'

/** Something that a command may not see into. */
export interface Hidden {
  path: string
  isFolder: boolean
  size: number
  /** In seconds. */
  modifiedAt: number
}

/** Where a path really leads; none when there is nothing, which must not be masked: that would create it. */
export async function locate(path: string): Promise<Hidden | undefined> {
  try {
    const real = await realPath(path)
    const status = await stat(Buffer.from(real, 'latin1'))
    return {
      path: real,
      isFolder: status.isDirectory(),
      size: status.size,
      modifiedAt: status.mtimeMs / 1000,
    }
  } catch {
    return undefined
  }
}

/**
 * Everything in the workspace that is named like a credential, the sockets, through which a command could have
 * other programs act for it, and the folders that cannot be looked into now but could be opened by the command. `more`
 * are tests of `find` that a file has to pass besides.
 */
export async function findCredentials(
  workspace: readonly string[],
  signal?: AbortSignal,
  more: readonly string[] = [],
): Promise<Hidden[]> {
  const names = CREDENTIAL_FILE_REGEXES.map(source => `(${source})`).join('|')
  const print = ['-printf', '%y %s %T@ %p\\0']
  const tests = [
    ...['-type', 'd', '(', '!', '-readable', '-o', '!', '-executable', ')', ...print, '-prune'],
    ...['-o', '-type', 's', ...print],
    ...['-o', '!', '-type', 'd', '-regex', names],
    ...['!', '-regex', PUBLIC_CERTIFICATES_OF_PACKAGES, '!', '-regex', ENV_TEMPLATE_REGEX],
    ...more,
    ...print,
  ]
  const found = await find([...workspace.map(fromBytePath), '-regextype', 'posix-extended', ...tests], signal)
  const hidden = found.map(async line => {
    const [, type, size, seconds, path = ''] = /^(.) (\d+) (\S+) (.*)$/s.exec(line) ?? []
    const isFolder = type === 'd'
    if (type !== 'l') return { path, isFolder, size: Number(size), modifiedAt: Number(seconds) }
    const target = await locate(path)
    const isVisible = target && !target.isFolder && workspace.some(folder => contains(folder, target.path))
    return isVisible ? target : undefined
  })
  return (await Promise.all(hidden)).filter(entry => entry !== undefined)
}

/**
 * A branch or tag can be named like a key. It is a file that holds a commit's hash and a line feed, and no part of its name
 * begins with a dot.
 */
const NO_REFERENCE = ['!', '(', '-regex', '.*/refs(/[^./][^/]*)+', '-size', '41c', ')']

export const findCredentialsOfGit = (gitFolder: string, signal?: AbortSignal): Promise<Hidden[]> =>
  findCredentials([gitFolder], signal, NO_REFERENCE)

function find(args: string[], signal?: AbortSignal): Promise<string[]> {
  // In the C locale `find` takes a quarter of the time, and also matches names that are not valid UTF-8.
  const options = { env: { LC_ALL: 'C' }, encoding: 'latin1', maxBuffer: 64 * 1024 * 1024, signal } as const
  return new Promise((resolve, reject) => {
    execFile('/usr/bin/find', args, options, (error, stdout) => {
      // Exit code 1 only means that some entry could not be read, or went away meanwhile.
      if (error && error.code !== 1) reject(error)
      else resolve(stdout.split('\0').filter(Boolean))
    })
  })
}
