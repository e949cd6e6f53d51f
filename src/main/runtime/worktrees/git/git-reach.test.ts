import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeRepository } from '../repository.fixture.ts'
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
    for (let look = 0; look < 60; look++) {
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
