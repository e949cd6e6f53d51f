/*
 * Compares making a child worktree through the manager with a bare git command, both on one
 * temporary clone of this repository. The integration is created once beforehand; each round then
 * resolves the repository, finds that integration and adds a child to it.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { resolveRepository } from '../../src/main/runtime/worktrees/git/repository.ts'
import { WorktreeManager } from '../../src/main/runtime/worktrees/worktree-manager.ts'
import { compare, timed } from '../runner.ts'

/**
 * Git reports paths with symbolic links resolved, and the temporary folder can lie behind one.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-bench-')))
const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, stdio: 'pipe' })

// This project itself is a repository of the usual size.
const checkout = join(folder, 'checkout')
git(folder, 'clone', '--quiet', process.cwd(), checkout)
const worktrees = new WorktreeManager(join(folder, 'Managed Worktrees'))
await worktrees.createIntegration(await resolveRepository(checkout), 'owner')

/**
 * Only our side raises this, and the baseline names its branch and folder after it. Two baselines
 * in a row would ask for the same branch, which git refuses.
 */
let count = 0
await compare({
  what: 'the worktree of an isolated task, against a bare `git worktree add`',
  async ours() {
    const childId = `${count++}`
    return timed(async () => {
      const { commonGitDir } = await resolveRepository(checkout)
      const integration = await worktrees.findIntegration('owner', commonGitDir)
      if (integration) await worktrees.createChild(integration, childId)
    })
  },
  baseline: () =>
    timed(() =>
      git(checkout, 'worktree', 'add', '--quiet', '-b', `b${count}`, join(folder, `bare-${count}`)),
    ),
  target: { times: 3 },
  rounds: 15,
})
rmSync(folder, { recursive: true, force: true })
