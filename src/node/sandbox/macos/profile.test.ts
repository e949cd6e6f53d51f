import { expect, test } from 'vitest'
import type { ProfileInput } from '../policy.ts'
import { compileSbpl } from './profile.ts'

const input: ProfileInput = {
  program: 'command',
  cwd: '/Users/p/work',
  writableRoots: ['/Users/p/work', '/Users/p/say "hi"\\'],
  readOnly: false,
  readDenylist: ['/Users/p/work/app/state/closed'],
  execDenylist: ['/opt/homebrew/bin/escape'],
  userDataDir: '/Users/p/work/ud',
  homeDir: '/Users/p',
  tmpDir: '/private/var/folders/x/T/orvo-sbx-1',
  allowUnrestrictedNetwork: false,
}

/** Decides as macOS does: the last rule that names the operation and matches the path. */
function verdict(profile: string, operation: string, path = ''): string {
  let last = 'deny'
  for (const line of profile.split('\n')) {
    const [, verb, rest = ''] = /^\((allow|deny) (.*)\)$/.exec(line) ?? []
    if (verb === undefined) continue
    const [, operations = rest, kind, quoted = '""'] = /^(.*?) \((\w+) #?(".*")\)$/.exec(rest) ?? []
    const names = operations.split(' ').map(name => name.replace('*', ''))
    if (!names.some(name => name === 'default' || operation.startsWith(name))) continue
    const target = JSON.parse(quoted) as string
    const matches =
      kind === undefined ||
      (kind === 'regex' && new RegExp(target, 's').test(path)) ||
      (kind === 'literal' && path === target) ||
      (kind === 'subpath' && `${path}/`.startsWith(`${target}/`))
    if (matches) last = verb
  }
  return last
}

test.each([
  ['allow', 'file-read-data', '/Users/p/work/a.txt'],
  ['allow', 'file-write-data', '/Users/p/work/a.txt'],
  ['allow', 'file-write-data', '/Users/p/say "hi"\\/a.txt'],
  ['allow', 'file-write-data', '/private/var/folders/x/T/orvo-sbx-1/a'],
  ['allow', 'file-read-data', '/usr/bin/git'],
  ['allow', 'file-read-data', '/private/etc/ssl/cert.pem'],
  ['deny', 'file-write-data', '/usr/local/bin/git'],
  ['deny', 'file-read-data', '/Users/p/elsewhere'],
  ['deny', 'file-read-data', '/Users/p/.ssh/config'],
  ['deny', 'file-read-data', '/Users/p/work/.env.local'],
  ['deny', 'file-read-data', '/Users/p/work/ud/app.sqlite'],
  ['deny', 'file-write-data', '/Users/p/work/app/state/closed/log'],
  ['deny', 'file-write-unlink', '/Users/p/work/app/state'],
  ['deny', 'file-write-unlink', '/Users/p/work/app'],
  ['allow', 'file-write-unlink', '/Users/p/work/app/other'],
  ['allow', 'process-exec', '/usr/bin/git'],
  ['deny', 'process-exec', '/usr/bin/osascript'],
  ['deny', 'process-exec', '/opt/homebrew/bin/escape'],
  ['deny', 'network-outbound', ''],
])('the profile says %s to %s of %s', (expected, operation, path) => {
  expect(verdict(compileSbpl(input), operation, path)).toBe(expected)
})

test('an approved network is outbound only', () => {
  const profile = compileSbpl({ ...input, allowUnrestrictedNetwork: true })
  expect(['network-outbound', 'network-inbound'].map(name => verdict(profile, name))).toEqual([
    'allow',
    'deny',
  ])
})

test('a read-only workspace leaves the scratch folder to write', () => {
  const profile = compileSbpl({ ...input, readOnly: true })
  const write = (path: string) => verdict(profile, 'file-write-data', path)
  expect([write('/Users/p/work/a'), write(`${input.tmpDir}/a`)]).toEqual(['deny', 'allow'])
})
