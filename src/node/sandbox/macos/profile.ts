import { join } from 'node:path'
import { CREDENTIAL_FILE_REGEXES, dedupe } from '../../path-guard/protected-paths.ts'
import { deniedPaths, deniedPrograms, foldersToPin, type ProfileInput } from '../policy.ts'

export const profileFile = (scratch: string): string => join(scratch, 'profile.sb')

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
