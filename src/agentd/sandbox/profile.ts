import { join } from 'node:path'
import { contains } from '../safety/path-guard.ts'
import { DEFAULT_EXEC_DENY_PATHS } from '../safety/programs.ts'
import { CREDENTIAL_FILE_REGEXES, dedupe, resolveReadDenylist } from '../safety/protected-paths.ts'

/** What one command may reach. Every path has its links resolved. */
export interface ProfileInput {
  cwd: string
  writableRoots: readonly string[]
  readDenylist: readonly string[]
  execDenylist: readonly string[]
  userDataDir: string
  homeDir: string
  /** The command's scratch folder, which it may always write. */
  tmpDir: string
  allowUnrestrictedNetwork: boolean
  /** Keeps the working folder and the writable roots from being written. */
  readOnly: boolean
}

/**
 * How a machine holds a command to its policy: gives the program to start in place of the shell, and in `inputs`
 * what that program reads on its descriptors from 3 on.
 */
export type Confinement = (
  policy: ProfileInput,
  shell: readonly string[],
  signal?: AbortSignal,
) => Promise<{ file: string; args: string[]; inputs?: Buffer[] }>

export const profileFile = (scratch: string): string => join(scratch, 'profile.sb')

/** The trees that stay closed even where they lie inside a folder the command may use. */
export const deniedPaths = (input: ProfileInput): string[] =>
  dedupe([...resolveReadDenylist(input.homeDir, input.readDenylist), input.userDataDir])

export const deniedPrograms = (input: ProfileInput): string[] =>
  dedupe([...DEFAULT_EXEC_DENY_PATHS, ...input.execDenylist])

/**
 * The folders between a writable root and what is denied in it. Were one of them renamed, the denied tree
 * would have a path that the next command is not denied.
 */
export function foldersToPin(roots: readonly string[], denied: readonly string[]): string[] {
  const pinned = denied.flatMap(path =>
    roots.filter(root => contains(root, path)).flatMap(root => foldersBetween(root, path)),
  )
  return dedupe(pinned).sort()
}

function foldersBetween(root: string, path: string): string[] {
  const names = path.slice(root.length).split('/').filter(Boolean).slice(0, -1)
  const top = root.replace(/\/$/, '')
  return names.map((_, index) => [top, ...names.slice(0, index + 1)].join('/'))
}

const SYSTEM_VALUES = [
  'hw.ncpu',
  'hw.activecpu',
  'hw.logicalcpu',
  'hw.logicalcpu_max',
  'hw.physicalcpu',
  'hw.physicalcpu_max',
  'hw.memsize',
  'hw.pagesize',
  'hw.cachelinesize',
  'hw.cpufamily',
  'hw.cputype',
  'hw.cpusubtype',
  'hw.optional.arm64',
  'kern.hostname',
  'kern.osrelease',
  'kern.osversion',
  'kern.ostype',
  'kern.maxfilesperproc',
  'kern.argmax',
  'kern.usrstack64',
  'machdep.cpu.brand_string',
]

const SYSTEM_SERVICES = [
  'com.apple.system.opendirectoryd.libinfo',
  'com.apple.system.notification_center',
  'com.apple.distributed_notifications@Uv3',
  'com.apple.CoreServices.coreservicesd',
  'com.apple.system.logger',
  'com.apple.diagnosticd',
]

const READABLE_SYSTEM_FOLDERS = [
  '/usr/lib',
  '/usr/share',
  '/usr/bin',
  '/usr/libexec',
  '/bin',
  '/sbin',
  '/usr/sbin',
  '/System/Library',
  '/Library/Developer/CommandLineTools',
  '/Library/Frameworks',
  '/opt/homebrew',
  '/usr/local',
  '/private/etc/ssl',
  '/private/var/db/timezone',
  '/private/var/select',
  '/dev/fd',
]

/** The confinement of one command in the profile language of macOS, where the last rule that matches wins. */
export function compileSbpl(input: ProfileInput): string {
  const workspace = [input.cwd, ...input.writableRoots]
  const writable = input.readOnly ? [input.tmpDir] : [input.cwd, input.tmpDir, ...input.writableRoots]
  const denied = deniedPaths(input)
  return [
    '(version 1)',
    '(deny default)',

    '(allow process-fork)',
    '(allow process-exec)',
    '(allow signal (target same-sandbox))',
    '(allow process-info-pidinfo (target same-sandbox))',
    '(allow process-info-setcontrol (target self))',

    ...SYSTEM_VALUES.map(name => `(allow sysctl-read (sysctl-name ${lit(name)}))`),

    '(allow file-read* file-write* (literal "/dev/null"))',
    '(allow file-read* (literal "/dev/random"))',
    '(allow file-read* (literal "/dev/urandom"))',
    '(allow file-read* file-write* (literal "/dev/dtracehelper"))',

    '(allow ipc-posix-sem)',
    '(allow ipc-posix-shm)',
    ...SYSTEM_SERVICES.map(name => `(allow mach-lookup (global-name ${lit(name)}))`),

    '(allow file-read-metadata)',
    '(allow file-read* (literal "/"))',
    ...[...READABLE_SYSTEM_FOLDERS, ...workspace, input.tmpDir].map(
      path => `(allow file-read* (subpath ${lit(path)}))`,
    ),
    ...dedupe(writable).map(path => `(allow file-write* (subpath ${lit(path)}))`),

    '(deny network*)',
    ...(input.allowUnrestrictedNetwork ? ['(allow network-outbound)'] : []),

    ...denied.map(path => `(deny file-read* file-write* (subpath ${lit(path)}))`),
    ...foldersToPin(workspace, denied).map(path => `(deny file-write-unlink (literal ${lit(path)}))`),
    ...CREDENTIAL_FILE_REGEXES.map(source => `(deny file-read* file-write* (regex #${lit(source)}))`),
    ...deniedPrograms(input).map(path => `(deny process-exec* (literal ${lit(path)}))`),

    // Named like a key, yet it holds the public certificates without which no HTTPS connection stands.
    '(allow file-read* (literal "/private/etc/ssl/cert.pem"))',
    '',
  ].join('\n')
}

const lit = (text: string): string => `"${text.replaceAll(/["\\]/g, '\\$&')}"`
