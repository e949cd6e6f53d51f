import { join } from 'node:path'
import { contains } from '../../path-guard/path-guard.ts'
import {
  CREDENTIAL_FILE_REGEXES,
  dedupe,
  ENV_FILE_REGEX,
  ENV_TEMPLATE_REGEX,
} from '../../path-guard/protected-paths.ts'
import { deniedPaths, deniedPrograms, foldersToPin, type ProfileInput } from '../policy.ts'
import { PUBLIC_CERTIFICATES_OF_PACKAGES } from '../public-certificates.ts'
import { readableWith } from './developer-tools.ts'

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
  // uname fails when one of its values is refused. Node asks it at the start, so npm would end at once.
  'hw.machine',
  'kern.version',
  // Go asks for the page size by a number, which the kernel knows by this name. Without it no Go program starts, and so
  // neither esbuild nor Vite.
  'hw.pagesize_compat',
  'hw.cachelinesize_compat',
  // Uptime, load and processors, the system's version, and whether an Intel program runs on Apple silicon.
  'hw.model',
  'hw.cpufrequency',
  'hw.availcpu',
  'kern.boottime',
  'vm.loadavg',
  'kern.osproductversion',
  'kern.osvariant_status',
  'sysctl.proc_translated',
  // The program sysctl turns names into numbers first, as in "make -j$(sysctl -n hw.ncpu)".
  'sysctl.name2oid',
  'sysctl.oidfmt',
  // Python's process pools ask for it before they start anything.
  'kern.sysv.semmni',
  // Without an answer Qt takes the processor for one that it cannot run on.
  'hw.optional.neon',
]

const SYSTEM_SERVICES = [
  'com.apple.system.opendirectoryd.libinfo',
  'com.apple.system.notification_center',
  'com.apple.distributed_notifications@Uv3',
  'com.apple.CoreServices.coreservicesd',
  'com.apple.system.logger',
  'com.apple.diagnosticd',
  // Tells the system's proxies. Programs that ask for them crash without an answer, also when they need no network.
  'com.apple.SystemConfiguration.configd',
]

/** What an approved network needs besides: who checks certificates, and who resolves names. */
const NETWORK_SERVICES = [
  // Fetches addresses that a certificate names, which could carry data out: never without approval.
  'com.apple.trustd',
  'com.apple.trustd.agent',
  'com.apple.dnssd.service',
  'com.apple.SystemConfiguration.DNSConfiguration',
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
  // From macOS 13 on the shared libraries lie here, and are looked for at the start of every program.
  '/System/Volumes/Preboot/Cryptexes/OS',
  '/System/Cryptexes',
  // For Intel programs on Apple silicon.
  '/Library/Apple/usr',
  // /usr/bin/java is a launcher that looks here.
  '/Library/Java/JavaVirtualMachines',
]

const READABLE_SYSTEM_FILES = [
  '/private/etc/hosts',
  '/private/etc/services',
  '/private/etc/protocols',
  // Every Mac has it, and Python's "mimetypes" ends at one that it can see and not read; so do pip and openpyxl.
  '/private/etc/apache2/mime.types',
]

/**
 * The confinement of one command in the profile language of macOS, where the last rule that matches wins. But one that
 * names an operation holds against a later one that covers it by a wildcard: to take a rule back, use its own word.
 *
 * A profile with a single unknown word does not compile, and then no command runs. So all operations and filters are
 * such as profiles of Apple, Chromium or Nix use, and there is a test that keeps to them.
 */
export function compileSbpl(input: ProfileInput): string {
  const workspace = [input.cwd, ...input.writableRoots]
  const writable = input.readOnly ? [input.tmpDir] : [input.cwd, input.tmpDir, ...input.writableRoots]
  const denied = deniedPaths(input)
  const closed = [...denied, ...input.writeDenylist]
  const developer = input.developerFolder && readableWith(input.developerFolder)
  const readable = [
    ...(developer && !READABLE_SYSTEM_FOLDERS.some(folder => contains(folder, developer)) ? [developer] : []),
    ...workspace,
    ...(input.readableRoots ?? []),
    input.tmpDir,
  ]
  return [
    '(version 1)',
    '(deny default)',

    '(allow process-fork)',
    '(allow process-exec*)',
    '(allow signal (target same-sandbox))',
    '(allow process-info-pidinfo (target same-sandbox))',
    '(allow process-info-setcontrol (target self))',

    ...SYSTEM_VALUES.map(name => `(allow sysctl-read (sysctl-name ${lit(name)}))`),

    '(allow file-read* file-write* (literal "/dev/null"))',
    '(allow file-read* (literal "/dev/random"))',
    '(allow file-read* (literal "/dev/urandom"))',
    '(allow file-read* (literal "/dev/zero"))',
    '(allow file-read* file-write* (literal "/dev/dtracehelper"))',
    // Opening one of these only duplicates a descriptor that the program has, such as its /dev/stderr.
    '(allow file-write* (subpath "/dev/fd"))',

    '(allow ipc-posix-sem)',
    '(allow ipc-posix-shm)',
    // To make a socket; it reaches nothing as long as the network is denied.
    '(allow system-socket)',
    ...SYSTEM_SERVICES.map(lookUp),

    '(allow file-read-metadata)',
    '(allow file-read* (literal "/"))',
    ...READABLE_SYSTEM_FOLDERS.map(readFolder),
    ...READABLE_SYSTEM_FILES.map(readFile),
    ...readable.map(readFolder),
    ...dedupe(writable).map(path => `(allow file-write* (subpath ${lit(path)}))`),

    '(deny network*)',
    // Local sockets, which tsx serves in $TMPDIR at its start. Not "network-outbound": a command could move the socket of a
    // program that the person runs here out of the workspace, and through that get out of the sandbox.
    `(allow network-bind network-inbound (subpath ${lit(input.tmpDir)}))`,
    ...(input.allowUnrestrictedNetwork ? APPROVED_NETWORK : []),

    ...denied.map(path => `(deny file-read* file-read-metadata file-write* (subpath ${lit(path)}))`),
    // That they exist is no secret, and where it cannot be told "ls -la" of the folder around them fails.
    ...denied.map(path => `(allow file-read-metadata (literal ${lit(path)}))`),
    ...input.writeDenylist.map(path => `(deny file-write* (subpath ${lit(path)}))`),
    ...foldersToPin(workspace, closed).map(path => `(deny file-write-unlink (literal ${lit(path)}))`),
    ...(input.program === 'git' ? [] : CLOSED_FILES),
    ...deniedPrograms(input).map(path => `(deny process-exec* (literal ${lit(path)}))`),

    '(allow file-read-data (literal "/private/etc/ssl/cert.pem"))',
    ...[PUBLIC_CERTIFICATES_OF_PROGRAMS, PUBLIC_CERTIFICATES_OF_PACKAGES].map(
      source => `(allow file-read-data (regex #${lit(source)}))`,
    ),
    '',
  ].join('\n')
}

const PUBLIC_CERTIFICATES_OF_PROGRAMS =
  '^/(opt/homebrew|usr/local|Library/Frameworks)/.*/(cert|cacert)[.]pem$'

const lit = (text: string): string => `"${text.replaceAll(/["\\]/g, '\\$&')}"`
const readFile = (path: string): string => `(allow file-read* (literal ${lit(path)}))`
const readFolder = (path: string): string => `(allow file-read* (subpath ${lit(path)}))`

const NO_TEMPLATE = `(require-not (regex #${lit(ENV_TEMPLATE_REGEX)}))`
const filesNamed = (regex: string): string =>
  `(require-all (regex #${lit(regex)}) ${NO_TEMPLATE} (require-not (vnode-type DIRECTORY)))`

/**
 * Closes only what such files hold. Git would call one that it cannot find deleted, and Node.js, which looks at each
 * folder on its way to a module, would load none below a folder named "credentials".
 *
 * A `.env` file alone cannot even be seen: Vite and its like pass over one that they do not find, and end at one that
 * they cannot read.
 */
const CLOSED_FILES = [
  ...CREDENTIAL_FILE_REGEXES.map(regex => `(deny file-read-data file-write* ${filesNamed(regex)})`),
  `(deny file-read-metadata ${filesNamed(ENV_FILE_REGEX)})`,
]

const lookUp = (service: string): string => `(allow mach-lookup (global-name ${lit(service)}))`

/**
 * A plain "network-outbound" would also open every local socket, and through that of a running tmux or Docker a command
 * gets out of the sandbox. Only the one through which names are resolved is needed.
 */
const APPROVED_NETWORK = [
  '(allow network-outbound (remote ip))',
  '(allow network-outbound (literal "/private/var/run/mDNSResponder"))',
  ...NETWORK_SERVICES.map(lookUp),
  readFile('/private/var/run/resolv.conf'),
]
