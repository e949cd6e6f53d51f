import { execFile } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { readdir, readlink } from 'node:fs/promises'
import { inFolder } from '../../path-guard/in-folder.ts'
import { contains } from '../../path-guard/path-guard.ts'
import { MORE_PHP_SETTINGS } from '../environment.ts'
import { type Confinement, deniedPaths, deniedPrograms, foldersToPin, type ProfileInput } from '../policy.ts'
import { TRIAL, whyBwrapFails } from './bwrap-trial.mjs'
import { fromBytePath, toBytePath } from './byte-paths.ts'
import { findCredentials, findCredentialsOfGit, type Hidden, locate } from './hidden-files.ts'
import { BWRAP, maskingOf, outermost } from './masks.ts'
import { RSYNC_WITHOUT_SOCKETS } from './stale-socket.ts'
import { canFilterSyscalls, syscallFilter } from './syscall-filter.ts'

/**
 * The profile's policy on Linux: the command gets a file system that holds nothing but what it may use, and what
 * is denied in there is masked.
 */
export const bubblewrap: Confinement = async (policy, program, signal) => {
  const [readableRoots, writableRoots] = [policy.readableRoots ?? [], workspaceFolders(policy)]
  const folders = [...readableRoots, ...writableRoots]
  const identities = folders.map(identityOf)
  const workspace = folders.map(toBytePath)
  const [credentials, denied, closed, system] = await Promise.all([
    policy.program === 'git' ? credentialsOfGit(policy, signal) : findCredentials(workspace, signal),
    hiddenTrees(policy, workspace),
    locateAll(policy.writeDenylist),
    systemFolders(),
  ])
  const masking = await maskingOf([...credentials, ...denied], policy.tmpDir)
  const roots = writableRoots.map(toBytePath)
  const writable = policy.readOnly
    ? []
    : roots.filter(root => !closed.some(({ path }) => contains(path, root)))
  const onlyToRead = [...readableRoots.map(toBytePath), ...roots.filter(root => !writable.includes(root))]
  const covered = [...credentials, ...denied, ...closed]
  // Not below what another mount covers, where the command could not tell whether it is the right folder.
  const pinned = foldersToPin(
    writable,
    [...denied, ...closed].map(({ path }) => path),
  ).filter(folder => !covered.some(({ path }) => contains(path, folder)))
  const options = [
    ...ISOLATION,
    ...['--seccomp', '4'],
    ...(policy.allowUnrestrictedNetwork ? ['--share-net', ...readable('/etc/resolv.conf')] : []),
    ...system,
    // Also where TMPDIR names another folder: the second bwrap that many masks need begins with a mount there.
    ...['--dir', '/tmp'],
    // Descriptors 3 and 4 bring these options and the filter of system calls.
    ...Object.keys(GENERATED_FILES).flatMap((path, index) => ['--file', `${5 + index}`, path]),
    ...onlyToRead.flatMap(path => ['--ro-bind', path, path]),
    ...writable.flatMap(path => ['--bind', path, path]),
    ...['--bind', toBytePath(policy.tmpDir), toBytePath(policy.tmpDir)],
    // A folder that something is mounted on cannot be renamed.
    ...pinned.flatMap(path => ['--bind', path, path]),
    // After those, which would cover it: a mount shows the folder as it is outside.
    ...closed
      .filter(({ path }) => writable.some(root => contains(root, path)))
      .flatMap(({ path }) => ['--ro-bind', path, path]),
    ...masking.options,
    // Without it a write outside the workspace would seem to succeed and be lost.
    ...['--remount-ro', '/'],
    ...['--chdir', toBytePath(policy.cwd)],
  ]
  // A zero byte separates the options, so one inside a path would let the agent inject an option.
  if (options.some(option => option.includes('\0'))) throw new Error('A path cannot hold a zero byte.')
  const command = masking.starting([
    ...onlyIn(folders, identities, pinned.map(fromBytePath)),
    ...[ENV, '--default-signal=TERM', ...program],
  ])
  return {
    // bwrap must ignore SIGTERM: its death would kill the command at once, without the grace period.
    file: ENV,
    args: ['--ignore-signal=TERM', BWRAP, '--args', '3', '--', ...command],
    inputs: [
      Buffer.from(options.map(option => `${option}\0`).join(''), 'latin1'),
      // A command may use sockets of its own: other programs' in the workspace are masked, since the search for
      // credentials finds them too. For our git not all is searched, so it goes without sockets.
      syscallFilter({ localSockets: !policy.allowUnrestrictedNetwork && policy.program === 'command' }),
      ...Object.values(GENERATED_FILES).map(text => Buffer.from(text)),
    ],
  }
}

const ENV = '/usr/bin/env'

const ISOLATION = [
  '--unshare-all',
  '--unshare-user',
  '--die-with-parent',
  // Run as root, the command would otherwise keep all capabilities.
  ...['--cap-drop', 'ALL'],
]

const GENERATED_FILES = {
  // A masked file has only the size and modification time of the real one, so git must compare nothing else.
  '/etc/gitconfig': '[core]\n\tcheckStat = minimal\n',
  '/etc/popt': RSYNC_WITHOUT_SOCKETS,
  // PHP does not heed TMPDIR by itself, and its server ends where it can make no lock.
  [`${MORE_PHP_SETTINGS}/scratch.ini`]: `opcache.lockfile_path=\${TMPDIR}\nsession.save_path=\${TMPDIR}\n`,
  // LibreOffice makes a socket in this folder. A file that a script moved there would seem saved, and be lost: so this one
  // takes all the room that there is.
  '/var/tmp/full': ' ',
}

/** The entries of /etc that programs need. The rest stays out, since /etc also holds keys and passwords. */
const SYSTEM_SETTINGS =
  /^(alternatives|fonts|group|hosts|ld\.so\.cache|localtime|nsswitch\.conf|passwd|services)$/

/** Those of ImageMagick stay out too: on many systems they forbid it to read PDFs. */
const PROGRAM_SETTINGS = /^(java.*|libreoffice|maven|papersize|php(8|\.d|\.ini)?|R|texmf)$/

const PROGRAM_DATA = ['gems', 'libreoffice', 'texmf']

/** Each family of systems keeps its public certificates elsewhere, and links to there from /etc/ssl/certs. */
const CERTIFICATES = [
  'ssl/certs',
  'ca-certificates/extracted',
  'pki/ca-trust/extracted',
  'pki/tls/cert.pem',
  'pki/tls/certs',
]

const readable = (path: string): string[] => ['--ro-bind-try', path, path]

async function systemFolders(): Promise<string[]> {
  const linked = ['/bin', '/sbin', '/lib', '/lib64'].map(async folder => {
    const target = await readlink(folder).catch(() => undefined)
    return target ? ['--symlink', target, folder] : readable(folder)
  })
  const settings = (await readdir('/etc')).filter(
    name => SYSTEM_SETTINGS.test(name) || PROGRAM_SETTINGS.test(name),
  )
  return [
    ...['--ro-bind', '/usr', '/usr'],
    ...(await Promise.all(linked)).flat(),
    ...[...settings, 'ssl/openssl.cnf', ...CERTIFICATES].flatMap(name => readable(`/etc/${name}`)),
    ...['ca-certificates', ...PROGRAM_DATA].flatMap(name => readable(`/var/lib/${name}`)),
    // Closed to a look inside: a compiler without TMPDIR would else choose it, and have no room.
    ...['--perms', '1333', '--size', '4096', '--tmpfs', '/var/tmp'],
    ...['--proc', '/proc'],
    ...['--dev', '/dev', '--tmpfs', '/dev/shm', '--remount-ro', '/dev'],
  ]
}

let hasStarted = false

/**
 * Some systems have no bwrap, an old one, or forbid it user namespaces. Only success is cached, since the person can
 * mend that while we run.
 */
export async function whyNoBubblewrap(): Promise<string | undefined> {
  if (hasStarted) return undefined
  if (!canFilterSyscalls) return `commands cannot be confined on ${process.arch}`
  const complaint = await new Promise<string | undefined>(resolve => {
    execFile(BWRAP, TRIAL, { env: {}, timeout: 10_000 }, (error, _stdout, stderr) => {
      if (error === null) resolve(undefined)
      else resolve(error.code === 'ENOENT' ? '' : stderr || error.message)
    })
  })
  hasStarted = complaint === undefined
  return complaint === undefined ? undefined : whyBwrapFails(complaint)
}

const KERNEL_FOLDERS = ['/proc', '/sys', '/dev']

function workspaceFolders(policy: ProfileInput): string[] {
  const folders = outermost([policy.cwd, ...policy.writableRoots])
  const system = folders.find(folder => KERNEL_FOLDERS.some(kernel => contains(kernel, folder)))
  if (system !== undefined) throw new Error(`Commands cannot run in ${system}.`)
  return folders
}

/** Tells a folder from any other that takes its place. Fails for a link, which would lead the command elsewhere. */
function identityOf(folder: string): string {
  if (!existsSync(folder)) return ''
  return inFolder(folder, realPath => {
    if (realPath !== folder) throw new Error(`Commands cannot run in ${folder}.`)
    const { dev, ino } = statSync('.')
    return `${dev}:${ino}`
  })
}

/**
 * Starts a command only if these folders are what was mounted. Where one of them lies in the folder of another task, a
 * command of that task can swap it for a link in the moment before bwrap mounts it. With a pinned one, which lies in a
 * folder that is mounted already, it could also lead the mount to another place.
 */
function onlyIn(
  folders: readonly string[],
  identities: readonly string[],
  pinned: readonly string[],
): string[] {
  const names = [...folders, ...pinned].map((_, index) => `"\${${index + 1}}"`)
  const pins = names.splice(folders.length)
  const checks = [
    `[ "$(${IDENTITY} -- ${names.join(' ')})" = "$0" ]`,
    ...pinned.map(
      (folder, index) =>
        `(cd ${pins[index]} && [ "$(${IDENTITY} .)" = "${identityOf(folder)}" ] && /bin/mountpoint -q .)`,
    ),
  ]
  const refusal = 'echo "A folder was replaced in the same moment." >&2; exit 1'
  const script = `${checks.join(' && ')} || { ${refusal}; }; shift ${folders.length + pinned.length}; exec "$@"`
  return ['/bin/sh', '-c', script, identities.join('\n'), ...folders, ...pinned]
}

const IDENTITY = '/usr/bin/stat -c %d:%i'

const locateAll = async (paths: readonly string[]): Promise<Hidden[]> =>
  (await Promise.all(paths.map(path => locate(toBytePath(path))))).filter(found => found !== undefined)

const credentialsOfGit = ({ gitFolder }: ProfileInput, signal?: AbortSignal) =>
  gitFolder === undefined ? [] : findCredentialsOfGit(toBytePath(gitFolder), signal)

/** The settings of PHP's server, which lie among the others of PHP and can hold passwords. */
async function phpServers(): Promise<string[]> {
  const names = await readdir('/etc/php').catch(() => [])
  return ['/etc/php8/fpm', ...names.map(name => `/etc/php/${name}${name.includes('fpm') ? '' : '/fpm'}`)]
}

/** The denied trees and programs that the command would see. */
async function hiddenTrees(policy: ProfileInput, workspace: readonly string[]): Promise<Hidden[]> {
  const hidden = await locateAll([...deniedPaths(policy), ...deniedPrograms(policy), ...(await phpServers())])
  const closed = workspace.find(folder => hidden.some(({ path }) => contains(path, folder)))
  if (closed !== undefined) {
    throw new Error(`Commands cannot run in ${fromBytePath(closed)}: it is closed to them.`)
  }
  return hidden.filter(({ path }) =>
    ['/usr', '/etc/php', '/etc/php8', ...workspace].some(folder => contains(folder, path)),
  )
}
