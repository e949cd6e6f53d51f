import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { git, makeRepository } from '../repository.fixture.ts'
import { inRepository } from './git-reach.ts'
import { gitValue } from './run-git.ts'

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
      seen.add(await names.catch(error => error.message))
    }
    expect(seen).toContain('own')
    expect(seen).not.toContain('hidden')
  },
)

test('git fetches nothing, for which the settings of a worktree could name a program', async () => {
  const scratch = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-git-')))
  onTestFinished(() => rmSync(scratch, { recursive: true }))
  const checkout = makeRepository(join(scratch, 'checkout'), { a: '' })
  const worktrees = join(scratch, 'worktrees')
  git(checkout, 'config', 'extensions.worktreeConfig', 'true')
  git(checkout, 'worktree', 'add', join(worktrees, 'task'))
  const commonGitDir = join(checkout, '.git')
  const gitDir = join(commonGitDir, 'worktrees/task')
  const url = `ext::/usr/bin/touch ${commonGitDir}/hooks/pre-commit`
  const remote = `[protocol "ext"] allow = always\n[remote "o"] promisor = true\npartialCloneFilter = blob:none\nurl = ${url}`
  writeFileSync(join(gitDir, 'config.worktree'), remote)
  const looked = inRepository({ commonGitDir, gitDir, worktrees }, run =>
    run(['cat-file', '-t', '1'.repeat(40)]),
  )
  await expect(looked).rejects.toThrow()
  expect(existsSync(join(commonGitDir, 'hooks/pre-commit'))).toBe(false)
})
