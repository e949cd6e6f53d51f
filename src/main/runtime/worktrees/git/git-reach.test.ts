/*
 * Runs real git on throwaway repositories and checks where `inRepository` and `changeWorktree`
 * keep it from going. The first test has another process swap the git folder with a link while git
 * looks at it repeatedly. The others take a repository with one worktree from `setUp`, change it
 * to lead git astray, expect a rejection, then look on the disk for what must not be there.
 */
import { spawn } from 'node:child_process'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { git, makeRepository } from '../repository.fixture.ts'
import { changeWorktree, inRepository } from './git-reach.ts'
import { gitValue, runSteps } from './run-git.ts'

/**
 * Both names change places in one step, so `.git` is there throughout, as the folder or as the
 * link.
 */
const EXCHANGE = `
import ctypes
exchange = lambda: ctypes.CDLL(None).renameat2(-100, b'.git', -100, b'other', 2)
while exchange() == 0: pass`

test.runIf(process.platform === 'linux')(
  'a repository that keeps changing places with a link does not lead git to another',
  async () => {
    const scratch = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-git-')))
    const checkout = makeRepository(join(scratch, 'checkout'), { own: '' })
    makeRepository(join(scratch, 'private'), { hidden: '' })
    const worktrees = join(scratch, 'worktrees')
    mkdirSync(worktrees)
    symlinkSync('../private/.git', join(checkout, 'other'))
    const exchanging = spawn('/usr/bin/python3', ['-c', EXCHANGE], { cwd: checkout })
    onTestFinished(() => {
      exchanging.kill()
      rmSync(scratch, { recursive: true })
    })
    const seen = new Set<string>()
    // Git needs several moments at which the repository is in its place: on some machines that takes more looks.
    for (let look = 0; look < 60 || !seen.has('own'); look++) {
      const gitDir = join(checkout, '.git')
      const names = inRepository({ commonGitDir: gitDir, worktrees }, git =>
        gitValue(git, ['ls-tree', '--name-only', 'HEAD']),
      )
      // A look that fails adds its message instead, and the loop goes on. Without one `own`, the
      // test could pass with git failing each time.
      seen.add(await names.catch(error => error.message))
    }
    expect(seen).toContain('own')
    expect(seen).not.toContain('hidden')
  },
)

function setUp() {
  const scratch = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-git-')))
  onTestFinished(() => rmSync(scratch, { recursive: true }))
  const checkout = makeRepository(join(scratch, 'checkout'), { a: '' })
  const worktrees = join(scratch, 'worktrees')
  const path = join(worktrees, 'task')
  git(checkout, 'worktree', 'add', path)
  const commonGitDir = join(checkout, '.git')
  // Git names this folder, and the new branch, after the last part of the worktree's path.
  const gitDir = join(commonGitDir, 'worktrees/task')
  return { scratch, worktrees, worktree: { path, branch: 'task', gitDir, commonGitDir } }
}

// For `ext::` git runs `git remote-ext`. In `::x` the name is empty, which leaves `git remote-`,
// and that is the alias.
test.each([
  ['protocol', 'url = ext::/usr/bin/touch RAN'],
  ['alias in place of a protocol', 'url = ::x\n[alias] remote- = !touch RAN'],
])('git fetches nothing, for which a repository could name a program: %s', async (_kind, naming) => {
  const { worktrees, worktree } = setUp()
  const { commonGitDir, gitDir } = worktree
  // Lies below `commonGitDir`, which `inRepository` passes as writable, so that a program which
  // did run could leave its mark.
  const ran = join(commonGitDir, 'hooks/pre-commit')
  const remote = `[protocol "ext"] allow = always\n[remote "o"] promisor = true\npartialCloneFilter = blob:none\n`
  appendFileSync(join(commonGitDir, 'config'), remote + naming.replace('RAN', ran))
  // The repository has no such object, so git would turn to the promisor remote for it.
  const looked = inRepository({ commonGitDir, gitDir, worktrees }, run =>
    run(['cat-file', '-t', '1'.repeat(40)]),
  )
  await expect(looked).rejects.toThrow()
  expect(existsSync(ran)).toBe(false)
})

test('nothing is written through a link that a program of the repository put into our scratch folder', async () => {
  const { scratch, worktrees, worktree } = setUp()
  const other = join(scratch, 'other')
  mkdirSync(other)
  const changed = inRepository({ ...worktree, worktrees }, async (_git, sandbox) => {
    // `fillFolderApart` begins with a `cd` to this path, which now leads to `other`: `commondir`
    // would be the first file written there.
    await runSteps(sandbox, [`rm -r ${sandbox.apart}`, `ln -s ${other} ${sandbox.apart}`])
    await changeWorktree(sandbox, { worktree }, run => run(['status']))
  })
  await expect(changed).rejects.toThrow()
  expect(readdirSync(other)).toEqual([])
})
