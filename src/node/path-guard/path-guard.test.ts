/*
 * Checks the path rules against a real tree of folders and links, because a verdict depends on
 * what the file system finds there. Each test starts with a new tree and a guard for its root
 * `ws`, in which `data` is denied; `secret.txt` lies beside the root, where no verdict may allow a
 * read. Rules that look at the text of a path alone are tried on made-up paths through `check` or
 * `contains`, which need nothing on disk.
 */
import { execFileSync } from 'node:child_process'
import {
  closeSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { contains, PathGuard, resolveExistingAncestor } from './path-guard.ts'
import { lookUpDenylist, resolveReadDenylist } from './protected-paths.ts'

let folder: string
let root: string
let guard: PathGuard
beforeEach(() => {
  // The temporary folder can itself lie behind a link, as on a Mac. The guard resolves the
  // candidates but not its roots, so an unresolved root would contain none of them.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-guard-')))
  root = join(folder, 'ws')
  mkdirSync(join(root, 'notes'), { recursive: true })
  mkdirSync(join(root, 'data'))
  writeFileSync(join(root, 'notes/a.md'), 'inside')
  writeFileSync(join(folder, 'secret.txt'), 'outside')
  symlinkSync(join(folder, 'secret.txt'), join(root, 'out'))
  symlinkSync('notes', join(root, 'linked'))
  symlinkSync(join(folder, 'nowhere'), join(root, 'dangling'))
  // No readable roots are given, so the writable one counts for reading too.
  guard = new PathGuard({ writableRoots: [root], readDenylist: [join(root, 'data')] })
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/**
 * Gives `true` or the code of the refusal, then the path that was judged, which is the resolved
 * one.
 */
const verdict = async (candidate: string, access: 'read' | 'write' = 'read') => {
  const { path, ...rest } = await guard.validate(candidate, root, access)
  return [rest.ok || rest.code, path]
}

test('a path is judged by where the file system leads it', async () => {
  expect(await verdict('linked/a.md')).toEqual([true, join(root, 'notes/a.md')])
  // Neither the file nor its two folders exist, so the search climbs to the root and puts the rest
  // back behind it.
  expect(await verdict('new/deep/file.txt', 'write')).toEqual([true, join(root, 'new/deep/file.txt')])
  // The target is missing, so the link cannot be resolved and is judged by its own place.
  // Accepting it here is not the end: `openRead` refuses it below.
  expect(await verdict('dangling')).toEqual([true, join(root, 'dangling')])
  expect(await verdict('out')).toEqual(['outside_readable_roots', join(folder, 'secret.txt')])
  expect(await verdict('..')).toEqual(['outside_readable_roots', folder])
  expect(await verdict('/usr/a', 'write')).toEqual(['outside_writable_roots', '/usr/a'])
  // `data` lies inside the writable root, but the denied subtrees are asked before the roots are.
  expect(await verdict('data/x', 'write')).toEqual(['read_denied', join(root, 'data/x')])
  expect(await guard.validate('a', '', 'read')).toMatchObject({ code: 'relative_without_cwd', path: 'a' })
  expect(await resolveExistingAncestor('/no-such-folder/a')).toBe('/no-such-folder/a')
  // Parts longer than `LONGEST_PATH` are passed over without asking the file system, and the text
  // comes back whole: 1 + 200,000 + 1 characters.
  expect(await resolveExistingAncestor(`/${'a/'.repeat(100_000)}b`)).toHaveLength(200_002)
})

test.each([
  '.env',
  '.env.local',
  'server.pem',
  'id_ed25519',
  'sub/secrets.json',
  'my.keychain/db',
  'a\nb/.npmrc',
])('%j holds credentials wherever it lies', async name => {
  // None of these files exists: the name decides, before any root is looked at. The one with a
  // line feed matches only because the patterns are built with the `s` flag.
  expect(await verdict(name)).toEqual(['credential_shaped', join(root, name)])
})

test('names that only resemble credentials pass', async () => {
  // For example, `id_rsa.pub` passes since the pattern for keys allows no dot after `id_`.
  for (const name of ['id_rsa.pub', 'environment', 'pem', 'env']) expect(await verdict(name)).toContain(true)
})

test('only a regular file that was judged is opened', async () => {
  const { handle, path, size } = await guard.openRead('linked/a.md', root)
  expect([readFileSync(handle, 'utf8'), path, size]).toEqual(['inside', join(root, 'notes/a.md'), 6])
  closeSync(handle)

  // Turns a rejection into a value, so that its code, message and path can be compared.
  const refused = (candidate: string) =>
    guard.openRead(candidate, root).then(
      () => 'opened',
      error => error,
    )
  expect(await refused('dangling')).toMatchObject({ code: 'symlink', message: 'target is a symbolic link' })
  expect(await refused('notes')).toMatchObject({ message: 'descriptor is not a regular file' })
  // The file system's own error comes through as it is, not as a `PathGuardError`.
  expect(await refused('missing')).toMatchObject({ code: 'ENOENT' })
  expect(await refused('out')).toMatchObject({ name: 'PathGuardError', path: join(folder, 'secret.txt') })
})

test('a named pipe is refused, not waited for', async () => {
  // Nobody writes to this pipe, so an ordinary open for reading would wait for ever. The file's
  // kind is checked before the open.
  execFileSync('mkfifo', [join(root, 'pipe')])
  await expect(guard.openRead('pipe', root)).rejects.toThrow('descriptor is not a regular file')
})

test('a root holds itself and what lies below it', () => {
  expect(contains('/ws', '/ws') && contains('/ws/', '/ws/a') && contains('/', '/a')).toBe(true)
  // A common start is not enough: behind the three characters of `/ws` there must be a slash or
  // the end, and `/wsx/a` has an `x` there.
  expect(contains('/ws', '/wsx/a') || contains('', '/a')).toBe(false)
})

test('an empty root opens nothing, not the folder the daemon runs in', () => {
  // The empty text has to be dropped before `resolve`, which would turn it into the working
  // directory.
  const careless = new PathGuard({ writableRoots: [''], readDenylist: [] })
  expect(careless.check(join(process.cwd(), 'a'), 'write').ok).toBe(false)
})

test('what later runs as the person is told apart', () => {
  const runs = `.git/hooks/pre-commit .GIT/Hooks/x .git .git/config .git/config.worktree .git/modules/a/hooks/x
    .git/commondir .git/info/attributes .git/worktrees/b/config.worktree .husky/x .githooks/pre-commit .pre-commit-config.yaml Makefile makefile package.json
    .vscode/tasks.json .vscode/settings.json .envrc a/conftest.py node_modules/.bin/x node_modules/a/index.js .venv/bin/activate
    venv/lib/python3.13/site-packages/a.py .github/workflows/ci.yml
    .zshrc .bash_aliases .bash_login .zlogin .config/fish/config.fish .config/fish/conf.d/a.fish .local/bin/ls
    .config/environment.d/a.conf .local/share/systemd/user/a.service Desktop/a.desktop store/HEAD
    .node_modules/a.js .node_libraries/a.js .nvm/nvm.sh node-v22/etc/npmrc
    .xprofile .xsession .xsessionrc .config/fish/functions/fish_prompt.fish
    .bash_completion .bashrc.d/a .local/share/bash-completion/completions/git .config/chromium-flags.conf`
  // Near misses: `.gitignore` starts like `.git`, but the pattern wants a slash or the end after
  // it.
  const rests = '.gitignore a.git config hooks/x notes.md Makefile.md conf.d/a .local/share/a HEAD.md'
  const open = new PathGuard({ writableRoots: ['/ws'], readDenylist: [] })
  const told = (paths: string) =>
    paths.split(/\s+/).map(path => {
      const verdict = open.check(`/ws/${path}`, 'write')
      return [path, verdict.ok && verdict.deferredExecution]
    })
  // A refused path counts as not told, so every path in this list has to be accepted as well as
  // marked.
  expect(told(runs).filter(([, isTold]) => !isTold)).toEqual([])
  expect(told(rests).filter(([, isTold]) => isTold)).toEqual([])
})

test('a git folder under another name is one', async () => {
  // `notes` gets one of the three names that make a repository, `.bare` gets all of them once
  // `HEAD` is written.
  for (const name of ['.bare/objects', '.bare/refs', 'notes/objects']) {
    mkdirSync(join(root, name), { recursive: true })
  }
  for (const name of ['.bare/HEAD', '.bare/main/.git']) {
    mkdirSync(join(root, name, '..'), { recursive: true })
    writeFileSync(join(root, name), '')
  }
  // This goes through `validate`, as `check` knows only the patterns and never looks for a
  // repository on disk.
  const runsLater = async (path: string) => {
    const verdict = await guard.validate(path, root, 'write')
    return verdict.ok && verdict.deferredExecution
  }
  expect(await runsLater('.bare/config')).toBe(true)
  expect(await runsLater('.bare/hooks/new/pre-commit')).toBe(true)
  // The climb from this file meets the `.git` in `main` first and stops there, before it gets to
  // `.bare`.
  expect(await runsLater('.bare/main/config')).toBe(false)
  expect(await runsLater('notes/config')).toBe(false)
})

test('denied names of which only the start is known are looked up', async () => {
  const config = join(root, '.config')
  const denied = ['google-chrome-beta', 'opera', 'Orvo Dev Dev', 'Orvo.broken-1', 'data.broken-2']
  const open = ['Orvo Managed Worktrees', 'data.new']
  for (const name of [...denied, ...open]) mkdirSync(join(config, name), { recursive: true })
  // The extra folder `data` also denies what starts with `data.broken-`, so `data.broken-2` is
  // found while `data.new` stays open.
  const list = await lookUpDenylist(root, [join(config, 'data')])
  const named = [...denied, ...open].filter(name => list.includes(join(config, name)))
  expect(named).toEqual(denied)
})

test('the denied subtrees are those of the given home folder', () => {
  const list = resolveReadDenylist('/Users/p', ['/Users/p/.ssh', '', '/data'])
  expect(list).toContain('/Users/p/.ssh')
  expect(list).toContain('/Library/Keychains')
  expect(list).toContain('/Users/p/.local/share/keyrings')
  // Behind the defaults only `/data` is left: `.ssh` repeats one of them, and the empty text is
  // dropped.
  expect(list.slice(resolveReadDenylist('/Users/p').length)).toEqual(['/data'])
})
