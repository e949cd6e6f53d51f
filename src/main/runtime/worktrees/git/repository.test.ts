/*
 * Builds three layouts in which a git folder holds a checkout, and expects
 * `assertNoCheckoutInside` to refuse each one. The ordinary repository that they are cloned from
 * has to pass first, so a check that refuses everything fails here too.
 */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { git, makeRepository } from '../repository.fixture.ts'
import { assertNoCheckoutInside, resolveRepository } from './repository.ts'

/** Each makes a repository in a folder, and returns the checkout that a task would start from. */
const INSIDE: [string, (folder: string) => string][] = [
  [
    'the working folder itself',
    folder => {
      git(folder, 'clone', '--bare', 'source', 'own')
      const own = join(folder, 'own')
      // The path is resolved from the folder of this file, so the checkout and its git folder are
      // both `own`.
      writeFileSync(join(own, '.git'), 'gitdir: .')
      return own
    },
  ],
  [
    'a folder around the checkout',
    folder => {
      git(folder, 'clone', '--bare', 'source', 'bare')
      git(join(folder, 'bare'), 'worktree', 'add', 'checkout')
      return join(folder, 'bare/checkout')
    },
  ],
  [
    'a folder around another checkout',
    folder => {
      git(folder, 'clone', '--bare', 'source', 'bare')
      for (const place of ['checkout', '../outside']) git(join(folder, 'bare'), 'worktree', 'add', place)
      // This checkout lies beside `bare`, not in it. Only the entries in `bare/worktrees` lead to
      // the other one, `bare/checkout`.
      return join(folder, 'outside')
    },
  ],
]

test.each(INSIDE)('a repository is refused whose git folder is %s', async (_kind, make) => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-git-')))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const source = makeRepository(join(folder, 'source'), { 'a.txt': '' })
  await assertNoCheckoutInside(await resolveRepository(source))
  // Resolved outside the `expect`, so that a failure here does not count as the refusal.
  const repository = await resolveRepository(make(folder))
  await expect(assertNoCheckoutInside(repository)).rejects.toThrow('is a git folder and holds a checkout too')
})
