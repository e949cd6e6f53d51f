/*
 * Compiles sandbox profiles from an invented policy and asks of the resulting text what it would
 * permit, without starting any confined program. The judge is a small model of the matching rules:
 * it reads the profile line by line, ranks how closely each rule names the operation, and keeps
 * the verdict of the best match. It understands just the forms of rule that the compiler writes,
 * so a new form there needs support here as well. What the model passes over, such as the rule for
 * remote addresses, is checked by searching the text.
 */
import { expect, test } from 'vitest'
import type { ProfileInput } from '../policy.ts'
import { developerEnvironment } from './developer-tools.ts'
import { compileSbpl } from './profile.ts'

/**
 * The folders lie inside each other on purpose: what is denied sits within the writable workspace,
 * so a later rule has to take back an earlier one. The root with quotes and a backslash shows that
 * paths are escaped. "app/state/closed" lies two folders deep, so both "app" and "app/state" must
 * be pinned against renaming.
 */
const input: ProfileInput = {
  program: 'command',
  cwd: '/Users/p/work',
  writableRoots: ['/Users/p/work', '/Users/p/say "hi"\\'],
  readOnly: false,
  readDenylist: ['/Users/p/work/app/state/closed'],
  writeDenylist: ['/Users/p/work/own/orvo'],
  execDenylist: ['/opt/homebrew/bin/escape'],
  userDataDir: '/Users/p/work/ud',
  homeDir: '/Users/p',
  tmpDir: '/private/var/folders/x/T/orvo-sbx-1',
  allowUnrestrictedNetwork: false,
}

const XCODE = '/Applications/Xcode.app/Contents/Developer'
const COMMAND_LINE_TOOLS = '/Library/Developer/CommandLineTools'

/**
 * The last of the three brackets closes "require-all". Cutting this off together with the opening
 * "(require-all " leaves a plain rule with one filter.
 */
const NO_FOLDER = ' (require-not (vnode-type DIRECTORY)))'
/**
 * Captures the pattern with its quotes, so that JSON.parse can undo the escapes.
 */
const EXCEPTION = / \(require-not \(regex #(".*?")\)\)/

/**
 * Decides as macOS does. A rule that names the very operation holds against any that has a wildcard, and of rules that
 * name it alike the last one that matches wins. A folder's path ends with "/".
 */
function verdict(profile: string, operation: string, place = ''): string {
  const path = place.replace(/\/$/, '')
  // Stands for "(deny default)", whose word fits no operation in closenessOf. Starting at 0 also
  // keeps out rules that rank -1.
  let [last, closest] = ['deny', 0]
  for (const line of profile.split('\n')) {
    const [, verb, rest = ''] = /^\((allow|deny) (.*)\)$/.exec(line) ?? []
    if (verb === undefined) continue
    // A path without a final slash counts as a file, so rules that spare folders apply to it.
    // Rules for remote addresses are left out, since a place here is a path or nothing.
    if (rest.endsWith('(remote ip)') || (rest.endsWith(NO_FOLDER) && path !== place)) continue
    const [, exception] = EXCEPTION.exec(rest) ?? []
    if (exception && new RegExp(JSON.parse(exception), 's').test(path)) continue
    const rule = rest.replace('(require-all ', '').replace(NO_FOLDER, '').replace(EXCEPTION, '')
    // A rule without a quoted filter does not fit this pattern: it is then taken whole as
    // operations, and holds for every place.
    const [, operations = rule, kind, quoted = '""'] = /^(.*?) \((\w+) #?(".*")\)$/.exec(rule) ?? []
    const closeness = Math.max(...operations.split(' ').map(name => closenessOf(name, operation)))
    const target = JSON.parse(quoted) as string
    // The slash added to both sides lets a subpath cover the folder itself, but not a neighbour:
    // "/Users/p/work" does not cover "/Users/p/workshop".
    const matches =
      kind === undefined ||
      (kind === 'regex' && new RegExp(target, 's').test(path)) ||
      (kind === 'literal' && path === target) ||
      (kind === 'subpath' && `${path}/`.startsWith(`${target}/`))
    // With >= a later rule of equal rank replaces an earlier one; with > the first would stay.
    if (matches && closeness >= closest) [last, closest] = [verb, closeness]
  }
  return last
}

/**
 * For "file-write-unlink", the same word gives infinity, "file-write*" gives 11 and "file-read*"
 * gives -1. A longer wildcard thus outranks a shorter one.
 */
function closenessOf(name: string, operation: string): number {
  if (name === operation) return Number.POSITIVE_INFINITY
  return name.endsWith('*') && operation.startsWith(name.slice(0, -1)) ? name.length : -1
}

// Take reading ".env.local": the workspace's "file-read*" allows it with rank 10, then
// "file-read-data" denies it with rank infinity.
test.each([
  ['allow', 'file-read-data', '/Users/p/work/a.txt'],
  ['allow', 'file-write-data', '/Users/p/work/a.txt'],
  ['allow', 'file-write-data', '/Users/p/say "hi"\\/a.txt'],
  ['allow', 'file-write-data', '/private/var/folders/x/T/orvo-sbx-1/a'],
  ['allow', 'file-read-data', '/usr/bin/git'],
  ['allow', 'file-read-data', '/private/etc/ssl/cert.pem'],
  ['allow', 'file-read-data', '/Users/p/work/.venv/lib/python3.12/site-packages/certifi/cacert.pem'],
  ['deny', 'file-read-data', '/Users/p/work/cacert.pem'],
  ['deny', 'file-write-data', '/usr/local/bin/git'],
  ['deny', 'file-read-data', '/Users/p/elsewhere'],
  ['deny', 'file-read-data', '/Users/p/.ssh/config'],
  ['deny', 'file-read-data', '/Users/p/work/.env.local'],
  // Vite passes over what it cannot see, and ends at what it cannot read.
  ['deny', 'file-read-metadata', '/Users/p/work/.env.local'],
  ['allow', 'file-read-metadata', '/Users/p/work/server.pem'],
  ['allow', 'file-read-data', '/Users/p/work/.env.example'],
  ['allow', 'file-write-data', '/Users/p/work/.env.local.example'],
  ['deny', 'file-write-data', '/Users/p/elsewhere/.env.example'],
  ['allow', 'file-read-data', '/Users/p/work/src/credentials/'],
  ['deny', 'file-write-unlink', '/Users/p/work/src/credentials'],
  ['deny', 'file-read-data', '/Users/p/work/ud/app.sqlite'],
  ['deny', 'file-read-metadata', '/Users/p/work/ud/app.sqlite'],
  ['allow', 'file-read-metadata', '/Users/p/work/ud'],
  ['deny', 'file-write-data', '/Users/p/work/app/state/closed/log'],
  ['deny', 'file-write-unlink', '/Users/p/work/app/state'],
  ['deny', 'file-write-unlink', '/Users/p/work/app'],
  ['allow', 'file-write-unlink', '/Users/p/work/app/other'],
  ['allow', 'file-read-data', '/Users/p/work/own/orvo/dist/main/index.js'],
  ['deny', 'file-write-data', '/Users/p/work/own/orvo/dist/main/index.js'],
  ['deny', 'file-write-unlink', '/Users/p/work/own'],
  ['allow', 'process-exec', '/usr/bin/git'],
  ['deny', 'process-exec', '/usr/bin/osascript'],
  ['deny', 'process-exec', '/opt/homebrew/bin/escape'],
  ['deny', 'network-outbound', ''],
  ['allow', 'network-bind', '/private/var/folders/x/T/orvo-sbx-1/tsx-501/1.pipe'],
  ['deny', 'network-outbound', '/private/var/folders/x/T/orvo-sbx-1/tsx-501/1.pipe'],
  ['deny', 'network-bind', '/Users/p/work/1.pipe'],
])('the profile says %s to %s of %s', (expected, operation, path) => {
  expect(verdict(compileSbpl(input), operation, path)).toBe(expected)
})

test('an approved network leads to the internet, and to no program of this machine', () => {
  const profile = compileSbpl({ ...input, allowUnrestrictedNetwork: true })
  // The model skips this rule, so only the text can show that it is there.
  expect(profile).toContain('(allow network-outbound (remote ip))')
  const reach = (socket: string) => verdict(profile, 'network-outbound', socket)
  expect(reach('/private/var/run/mDNSResponder')).toBe('allow')
  expect(reach('/private/tmp/tmux-501/default')).toBe('deny')
  expect(verdict(profile, 'network-inbound')).toBe('deny')
  expect(compileSbpl(input)).not.toContain('trustd')
})

// For git the rules that go by file names are left out, while the denied trees stay closed.
test('our own git sees what a repository tracks, whatever its name', () => {
  const profile = compileSbpl({ ...input, program: 'git' })
  const read = (path: string) => verdict(profile, 'file-read-data', path)
  expect([read('/Users/p/work/.env.local'), read('/Users/p/work/ud/app.sqlite')]).toEqual(['allow', 'deny'])
})

test('the profile has only words that are known to compile', () => {
  // Approved network and the program "command" bring in the optional rules, and with them words
  // such as "remote" and "vnode-type".
  const profile = compileSbpl({ ...input, allowUnrestrictedNetwork: true, developerFolder: XCODE })
  // Quoted text goes first, escaped quotes included, or parts of paths and patterns would count as
  // words.
  const words = profile
    .replaceAll(/#?"(\\.|[^"])*"/g, '')
    .split(/[\s()]+/)
    .filter(Boolean)
  expect([...new Set(words)].sort().join(' ')).toBe(
    '1 DIRECTORY allow default deny file-read* file-read-data file-read-metadata file-write* file-write-unlink ' +
      'global-name ip ipc-posix-sem ipc-posix-shm literal mach-lookup network* ' +
      'network-bind network-inbound network-outbound ' +
      'process-exec* process-fork process-info-pidinfo process-info-setcontrol regex remote require-all require-not ' +
      'same-sandbox self signal subpath sysctl-name sysctl-read system-socket target version vnode-type',
  )
})

// Xcode needs the whole application readable, beyond its developer folder. The command line tools
// already lie in a readable system folder.
test.each([
  [XCODE, '/Applications/Xcode.app', `${XCODE}/Platforms/MacOSX.platform/Developer/SDKs/MacOSX.sdk`],
  [COMMAND_LINE_TOOLS, COMMAND_LINE_TOOLS, `${COMMAND_LINE_TOOLS}/SDKs/MacOSX.sdk`],
])('the tools of %s are found, and may read what they need', (developerFolder, readable, sdk) => {
  const { PATH = '', SDKROOT } = developerEnvironment(developerFolder, '/usr/bin')
  expect([PATH.split(':')[0], SDKROOT]).toEqual([`${developerFolder}/usr/bin`, sdk])
  const profile = compileSbpl({ ...input, developerFolder })
  expect(verdict(profile, 'file-read-data', `${readable}/Contents/SharedFrameworks/a`)).toBe('allow')
})

test('a read-only workspace leaves the scratch folder to write', () => {
  const profile = compileSbpl({ ...input, readOnly: true })
  const write = (path: string) => verdict(profile, 'file-write-data', path)
  // No rule allows the first write, so the default denies it.
  expect([write('/Users/p/work/a'), write(`${input.tmpDir}/a`)]).toEqual(['deny', 'allow'])
})
