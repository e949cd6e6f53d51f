import { execFile } from 'node:child_process'
import { readlink, realpath, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { contains } from '../safety/path-guard.ts'
import { CREDENTIAL_FILE_REGEXES, dedupe } from '../safety/protected-paths.ts'
import type { Confinement } from './confinement.ts'
import { deniedPaths, deniedPrograms, foldersToPin, type ProfileInput } from './profile.ts'

export const BWRAP = '/usr/bin/bwrap'

/**
 * The profile's policy on Linux: the command gets a file system that holds nothing but what it may use, and what
 * is denied in there is covered. File names need not be text, so all paths in this file are strings of bytes, one
 * character each.
 */
export const bubblewrap: Confinement = {
  async command(policy, shell, signal) {
    const workspace = await workspaceFolders(policy)
    const scratch = bytes(policy.tmpDir)
    const cover = join(scratch, 'cover')
    const [credentials, denied, system] = await Promise.all([
      findCredentials(workspace, signal),
      hiddenTrees(policy, workspace),
      systemFolders(),
      writeFile(cover, '', { mode: 0 }),
    ])
    const hidden = [...denied, ...credentials]
    const files = hidden.filter(({ isFolder }) => !isFolder).map(({ path }) => path)
    const folders = hidden.filter(({ isFolder }) => isFolder).map(({ path }) => path)
    const pinned = foldersToPin(
      workspace,
      denied.map(({ path }) => path),
    )
    const options = [
      ...ISOLATION,
      ...(policy.allowUnrestrictedNetwork ? ['--share-net'] : []),
      ...system,
      ...[...SYSTEM_FILES, ...(policy.allowUnrestrictedNetwork ? NETWORK_FILES : [])].flatMap(path => [
        '--ro-bind-try',
        path,
        path,
      ]),
      ...workspace.flatMap(path => [policy.readOnly ? '--ro-bind' : '--bind', path, path]),
      ...['--bind', scratch, scratch],
      // A folder that something is mounted on cannot be renamed.
      ...(policy.readOnly ? [] : pinned.flatMap(path => ['--bind', path, path])),
      ...dedupe([cover, ...files]).flatMap(path => ['--ro-bind', cover, path]),
      ...outermost(folders).flatMap(path => ['--perms', '0000', '--tmpfs', path, '--remount-ro', path]),
      // Without it a write outside the workspace would seem to succeed and be lost.
      ...['--remount-ro', '/'],
      ...['--chdir', bytes(policy.cwd)],
    ]
    // Options are told apart by it: within a path it would begin an option of the agent's making.
    if (options.some(option => option.includes('\0'))) throw new Error('A path cannot hold a zero byte.')
    return {
      // bwrap has to outlive SIGTERM, so that the command can use its grace.
      file: ENV,
      args: ['--ignore-signal=TERM', BWRAP, '--args', '3', '--', ENV, '--default-signal=TERM', ...shell],
      fd3: Buffer.from(options.map(option => `${option}\0`).join(''), 'latin1'),
    }
  },
}

const ENV = '/usr/bin/env'

const ISOLATION = [
  '--unshare-all',
  '--unshare-user',
  '--disable-userns',
  '--die-with-parent',
  // Root would keep all of them.
  ...['--cap-drop', 'ALL'],
]

// Of /etc/ssl only these: it holds private keys too.
const SYSTEM_FILES = [
  '/etc/alternatives',
  '/etc/ld.so.cache',
  '/etc/passwd',
  '/etc/group',
  '/etc/localtime',
  '/etc/ssl/certs',
  '/etc/ssl/openssl.cnf',
]
const NETWORK_FILES = ['/etc/resolv.conf', '/etc/hosts', '/etc/nsswitch.conf', '/etc/services']

async function systemFolders(): Promise<string[]> {
  const linked = ['/bin', '/sbin', '/lib', '/lib64'].map(async folder => {
    const target = await readlink(folder).catch(() => undefined)
    return target ? ['--symlink', target, folder] : ['--ro-bind-try', folder, folder]
  })
  return [
    ...['--ro-bind', '/usr', '/usr'],
    ...(await Promise.all(linked)).flat(),
    // Root could otherwise write the machine's own settings in /proc/sys.
    ...['--proc', '/proc', '--remount-ro', '/proc'],
    ...['--dev', '/dev', '--tmpfs', '/dev/shm', '--remount-ro', '/dev'],
  ]
}

let starts: Promise<boolean> | undefined

/** Tried once: some systems have the program and forbid what it needs. */
export function bubblewrapStarts(): Promise<boolean> {
  starts ??= systemFolders().then(
    folders =>
      new Promise(resolve => {
        const args = [...ISOLATION, ...folders, '--remount-ro', '/', '--', '/bin/true']
        execFile(BWRAP, args, { env: {}, timeout: 10_000 }, error => resolve(error === null))
      }),
  )
  return starts
}

const bytes = (path: string): string => Buffer.from(path).toString('latin1')

const text = (path: string): string => Buffer.from(path, 'latin1').toString()

const realPath = (path: string): Promise<string> => realpath(Buffer.from(path, 'latin1'), 'latin1')

const outermost = (paths: readonly string[]): string[] =>
  paths.filter((path, at) => !paths.some((other, i) => contains(other, path) && (other !== path || i < at)))

const KERNEL_FOLDERS = ['/proc', '/sys', '/dev']

async function workspaceFolders(policy: ProfileInput): Promise<string[]> {
  const folders = outermost([policy.cwd, ...policy.writableRoots].map(bytes))
  for (const folder of folders) {
    // A link in its place would have the command write wherever it leads.
    const isMoved = (await realPath(folder).catch(() => folder)) !== folder
    if (isMoved || KERNEL_FOLDERS.some(kernel => contains(kernel, folder))) {
      throw new Error(`Commands cannot run in ${text(folder)}.`)
    }
  }
  return folders
}

interface Hidden {
  path: string
  isFolder: boolean
}

/** The denied trees and programs that the command would see. */
async function hiddenTrees(policy: ProfileInput, workspace: readonly string[]): Promise<Hidden[]> {
  const named = [...deniedPaths(policy), ...deniedPrograms(policy)].map(bytes)
  const existing = (await Promise.all(named.map(located))).filter(found => found !== undefined)
  const closed = workspace.find(folder => existing.some(({ path }) => contains(path, folder)))
  if (closed !== undefined) {
    throw new Error(`Commands cannot run in ${text(closed)}: it is closed to them.`)
  }
  return existing.filter(({ path }) => ['/usr', ...workspace].some(folder => contains(folder, path)))
}

/** Where a path really leads; none when there is nothing, which must not be covered: that would create it. */
async function located(path: string): Promise<Hidden | undefined> {
  try {
    const real = await realPath(path)
    return { path: real, isFolder: (await stat(Buffer.from(real, 'latin1'))).isDirectory() }
  } catch {
    return undefined
  }
}

/**
 * Everything in the workspace that is named like a credential, the sockets, through which a command could have
 * other programs act for it, and the folders that cannot be looked into now but could be opened by the command.
 */
async function findCredentials(workspace: readonly string[], signal?: AbortSignal): Promise<Hidden[]> {
  const names = CREDENTIAL_FILE_REGEXES.map(source => `(${source})`).join('|')
  const tests = [
    ...['-type', 'd', '(', '!', '-readable', '-o', '!', '-executable', ')', '-printf', '%y%p\\0', '-prune'],
    ...['-o', '-type', 's', '-printf', '%y%p\\0'],
    ...['-o', '!', '-type', 'd', '-regex', names, '-printf', '%y%p\\0'],
  ]
  const found = await find([...workspace.map(text), '-regextype', 'posix-extended', ...tests], signal)
  const hidden = found.map(async entry => {
    const path = entry.slice(1)
    if (entry[0] !== 'l') return { path, isFolder: entry[0] === 'd' }
    const target = await located(path)
    const isVisible = target && !target.isFolder && workspace.some(folder => contains(folder, target.path))
    return isVisible ? target : undefined
  })
  return (await Promise.all(hidden)).filter(entry => entry !== undefined)
}

function find(args: string[], signal?: AbortSignal): Promise<string[]> {
  // The plain locale takes a quarter of the time and matches names that are no text.
  const options = { env: { LC_ALL: 'C' }, encoding: 'latin1', maxBuffer: 64 * 1024 * 1024, signal } as const
  return new Promise((resolve, reject) => {
    execFile('/usr/bin/find', args, options, (error, stdout) => {
      // 1 says that some entry could not be read, or went away meanwhile.
      if (error && error.code !== 1) reject(error)
      else resolve(stdout.split('\0').filter(Boolean))
    })
  })
}
