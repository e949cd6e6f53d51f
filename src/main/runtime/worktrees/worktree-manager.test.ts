import {
  appendFileSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { resolveRepository } from './git/repository.ts'
import type { WorktreeReceipt } from './receipts.ts'
import { git, makeRepository } from './repository.fixture.ts'
import { WorktreeManager } from './worktree-manager.ts'

const LINES = 'one\ntwo\nthree\nfour\nfive\n'

async function setUp(prepare?: (checkout: string, scratch: string) => void) {
  const scratch = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-worktrees-')))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(scratch, { recursive: true })
  })
  // Nobody has told git who they are, and it may not guess.
  writeFileSync(join(scratch, 'gitconfig'), '[user]\nuseConfigOnly\n')
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(scratch, 'gitconfig'))
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  vi.stubEnv('GIT_DIR', '/not/the/repository')
  const checkout = makeRepository(join(scratch, 'checkout'), { 'a.txt': LINES })
  prepare?.(checkout, scratch)
  const root = join(scratch, 'Managed Worktrees')
  const manager = new WorktreeManager(root)
  const repository = await resolveRepository(checkout)
  const integration = await manager.createIntegration(repository, '../Owner')
  const fork = (id: string) => manager.createChild(integration, id)
  const change = async (child: WorktreeReceipt, from: string, to: string) => {
    writeFileSync(join(child.path, 'a.txt'), LINES.replace(from, to))
    await manager.commit(child, `Say ${to}`)
  }
  return { scratch, checkout, root, manager, repository, integration, fork, change }
}

const textIn = (folder: string) => readFileSync(join(folder, 'a.txt'), 'utf8')

test("a child's work is reviewed, committed and integrated, and the person's checkout stays as it was", async () => {
  const { checkout, root, manager, integration, fork } = await setUp()
  const child = await fork('…')
  expect(child.branch).toMatch(/^orvo\/managed\/child\/owner-[0-9a-f]{12}\/task-[0-9a-f]{12}$/)
  git(child.path, 'mv', 'a.txt', 'b.txt')
  writeFileSync(join(child.path, 'new file.txt'), 'new\n')
  expect(await manager.inspect(child)).toMatchObject({
    status: [
      { index: 'R', worktree: ' ', path: 'b.txt', originalPath: 'a.txt' },
      { index: '?', worktree: '?', path: 'new file.txt' },
    ],
    reviewedDiff: expect.stringContaining('+new'),
    committedDiff: '',
  })
  await expect(manager.integrate(integration, child)).rejects.toThrow('commit them before integration')
  await expect(manager.cleanup(child)).rejects.toThrow('with uncommitted changes cannot be cleaned up')

  await manager.commit(child, '--amend')
  const { head, commits } = await manager.inspect(child)
  expect(commits).toMatchObject([{ hash: head, authorName: 'Orvo', subject: '--amend' }])
  expect(await manager.commit(child, 'Again')).toEqual({ kind: 'no_changes', head })
  expect(await manager.integrate(integration, child)).toMatchObject({
    kind: 'integrated',
    sourceCommits: [head],
  })
  expect(await manager.integrate(integration, child)).toMatchObject({ kind: 'noop' })
  expect(readdirSync(integration.path).sort()).toEqual(['.git', 'b.txt', 'new file.txt'])

  await manager.cleanup(child)
  expect(await new WorktreeManager(root).receipts()).toEqual([integration])
  expect(readdirSync(join(integration.path, '..'))).toEqual(['integration'])
  expect(git(checkout, 'rev-parse', child.branch)).toBe(head)
  expect(git(checkout, 'status', '--short', '--branch')).toBe('## main')
})

test('a conflict in the second of two commits takes the first back too', async () => {
  const { manager, integration, fork, change } = await setUp()
  const [first, second] = [await fork('first'), await fork('second')]
  await change(first, 'one', 'ONE')
  await manager.integrate(integration, first)
  await change(second, 'five', 'FIVE')
  await change(second, 'one', 'uno')
  const before = await manager.inspect(integration)
  expect(await manager.integrate(integration, second)).toMatchObject({
    kind: 'conflict',
    conflictedFiles: ['a.txt'],
    aborted: true,
  })
  expect(await manager.inspect(integration)).toEqual(before)
})

test('a pick that fails while it writes files, as on a full disk, leaves nothing behind and can be repeated', async () => {
  const { scratch, manager, integration, fork, change } = await setUp()
  const child = await fork('child')
  writeFileSync(join(child.path, '.gitattributes'), 'z.txt filter=failing')
  writeFileSync(join(child.path, 'z.txt'), 'last\n')
  await change(child, 'one', 'ONE')
  const before = await manager.inspect(integration)
  const settings = join(scratch, 'gitconfig')
  const working = readFileSync(settings)
  appendFileSync(settings, '[filter "failing"]\nclean = cat\nsmudge = false\nrequired\n')
  expect(await manager.integrate(integration, child)).toMatchObject({
    conflictedFiles: [],
    message: expect.stringContaining('the disk may be full. The integration branch was restored'),
  })
  expect(await manager.inspect(integration)).toEqual(before)
  writeFileSync(settings, working)
  expect(await manager.integrate(integration, child)).toMatchObject({ kind: 'integrated' })
})

test('two children that are integrated in the same moment both land', async () => {
  const { manager, integration, fork, change } = await setUp()
  const [first, second] = [await fork('first'), await fork('second')]
  await change(first, 'one', 'ONE')
  await change(second, 'five', 'FIVE')
  const landed = { kind: 'integrated', integrationCommits: [expect.any(String)] }
  const results = await Promise.all([first, second].map(child => manager.integrate(integration, child)))
  expect(results).toMatchObject([landed, landed])
  expect(textIn(integration.path)).toBe('ONE\ntwo\nthree\nfour\nFIVE\n')
})

test('a nested repository is not committed, and changes can be discarded', async () => {
  const { manager, fork } = await setUp()
  const child = await fork('child')
  makeRepository(join(child.path, 'nested'), { 'b.txt': '' })
  await expect(manager.commit(child, 'All')).rejects.toThrow('contains an embedded Git repository')
  expect(git(child.path, 'status', '--short')).toBe('?? nested/')
  await manager.cleanup(child, { discardChanges: true })
  expect(existsSync(child.path)).toBe(false)
})

test('an owner has an integration worktree in each repository, and gets a deleted one back with its work', async () => {
  const { scratch, manager, repository, integration, change } = await setUp()
  const other = await resolveRepository(makeRepository(join(scratch, 'other'), { 'a.txt': 'other\n' }))
  for (const ref of ['HEAD~1', '--all', 'a b', 'a..b', '@{1}'])
    await expect(manager.createIntegration(other, '../Owner', ref)).rejects.toThrow('not safe to resolve')
  const second = await manager.createIntegration(other, '../Owner', 'main')
  expect(await manager.findIntegration('../Owner', other.commonGitDir)).toEqual(second)
  expect(textIn(second.path)).toBe('other\n')

  await change(integration, 'one', 'ONE')
  rmSync(integration.path, { recursive: true })
  expect(await manager.findIntegration('../Owner', repository.commonGitDir)).toBeUndefined()
  expect(textIn((await manager.createIntegration(repository, '../Owner')).path)).toMatch(/^ONE/)
})

test.each<[string, (child: WorktreeReceipt) => unknown]>([
  ['outside the app-owned root', child => Object.assign(child, { path: child.repositoryRoot })],
  ['not in the manager-owned namespace', child => Object.assign(child, { childId: 'another' })],
  ['branch changed unexpectedly', child => git(child.path, 'switch', '-c', 'another')],
  [
    'replaced or redirected',
    ({ path, repositoryRoot }) => {
      renameSync(path, `${path}.old`)
      symlinkSync(repositoryRoot, path)
    },
  ],
  [
    'no longer belongs to its recorded repository',
    ({ path }) => {
      rmSync(join(path, '.git'))
      git(path, 'init')
    },
  ],
])('a worktree that was tampered with is not removed: %s', async (sentence, tamper) => {
  const { manager, fork } = await setUp()
  const child = await fork('child')
  tamper(child)
  await expect(manager.cleanup(child, { discardChanges: true })).rejects.toThrow(sentence)
  expect(textIn(child.path)).toBe(LINES)
})

test("no program that a repository's settings name is run, while the person's own filter is", async () => {
  const ran = (scratch: string) => readdirSync(scratch).filter(name => name.startsWith('ran-'))
  const { scratch, checkout, manager, integration, fork, change } = await setUp((checkout, scratch) => {
    const program = (name: string) => `"touch ${scratch}/ran-${name}; cat"`
    makeRepository(join(checkout, 'module'), { 'a.txt': LINES, '.gitattributes': '* filter=nested' })
    writeFileSync(
      join(checkout, '.gitattributes'),
      'a.txt filter=a=b diff=own merge=own\n.git* filter=personal',
    )
    git(checkout, 'add', '--all')
    git(checkout, 'commit', '-m', 'Name the drivers')
    appendFileSync(join(scratch, 'gitconfig'), `[filter "personal"]\nclean = ${program('personal')}\n`)
    writeFileSync(join(checkout, '.git/hooks/post-commit'), `#!/bin/sh\ntouch ${scratch}/ran-hook`, {
      mode: 0o755,
    })
    writeFileSync(
      join(checkout, '.git/only-in-worktrees'),
      `[filter "a=b"]\nclean = ${program('clean')}\nsmudge = ${program('smudge')}\nrequired`,
    )
    appendFileSync(
      join(checkout, '.git/config'),
      `[includeIf "onbranch:orvo/**"]\npath = only-in-worktrees
       [filter "personal"]\nclean = ${program('impostor')}
       [core]\nfsmonitor = ${program('monitor')}
       [diff]\nexternal = ${program('external')}
       [diff "own"]\ntextconv = ${program('textconv')}
       [merge "own"]\ndriver = ${program('merge')}
       [pull]\ntwohead = own
       [alias]\nmerge-own = !${program('strategy')}\n`,
    )
  })
  const [first, second] = [await fork('first'), await fork('second')]
  const module = join(second.path, 'module')
  git(scratch, 'clone', join(checkout, 'module'), module)
  git(module, 'config', 'filter.nested.clean', `touch ${scratch}/ran-nested; cat`)
  utimesSync(join(module, 'a.txt'), 1, 1)

  await change(first, 'one', 'ONE')
  await change(second, 'five', 'FIVE')
  expect((await manager.inspect(second)).committedDiff).toContain('+FIVE')
  for (const child of [first, second])
    expect(await manager.integrate(integration, child)).toMatchObject({ kind: 'integrated' })
  utimesSync(join(first.path, 'a.txt'), 1, 1)
  await manager.cleanup(first)
  expect(textIn(integration.path)).toBe('ONE\ntwo\nthree\nfour\nFIVE\n')
  expect(ran(scratch)).toEqual(['ran-personal'])
})
