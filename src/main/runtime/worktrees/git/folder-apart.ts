import { mkdir, readdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Worktree } from './git-reach.ts'
import { type GitSandbox, quoted, runSteps } from './run-git.ts'

/** What git keeps for one worktree besides its head and index: which files are checked out, and parts of the index. */
const SETTINGS = /^(config\.worktree|info|sharedindex\..*)$/

/** Makes a git folder in which git can work on a worktree's files and leave the worktree's own one as it is. */
export async function makeFolderApart(repository: GitSandbox, worktree: Worktree): Promise<string> {
  const apart = join(repository.scratch, 'worktree')
  await mkdir(join(apart, 'objects'), { recursive: true })
  await writeFile(join(apart, 'commondir'), worktree.commonGitDir)
  const settings = (await readdir(worktree.gitDir)).filter(name => SETTINGS.test(name))
  for (const name of settings) await symlink(join(worktree.gitDir, name), join(apart, name))
  return apart
}

export function takeOutHeadAndIndex(
  repository: GitSandbox,
  apart: string,
  { gitDir, commonGitDir, head }: Worktree & { head: string },
): Promise<void> {
  const index = join(gitDir, 'index')
  return runSteps(repository, [
    `cd ${quoted(apart)}`,
    `echo ${head} > HEAD`,
    // Some repositories keep all references in tables, the head too.
    `if [ -e ${quoted(commonGitDir)}/reftable ]; then mkdir reftable && GIT_DIR=. GIT_WORK_TREE=. git update-ref --no-deref HEAD ${head}; fi`,
    `if [ -e ${quoted(index)} ]; then ${copyIndex(index, 'index')}; fi`,
  ])
}

/** The index takes its place at once, whole. */
export function putIndexBack(repository: GitSandbox, apart: string, { gitDir }: Worktree): Promise<void> {
  const [index, next] = [join(gitDir, 'index'), join(gitDir, 'index.new')]
  return runSteps(repository, [
    copyIndex(join(apart, 'index'), next),
    `mv -f ${quoted(next)} ${quoted(index)}`,
  ])
}

/** With its time, by which git tells whether a file can have changed since. */
export const copyIndex = (from: string, to: string): string =>
  `cp ${quoted(from)} ${quoted(to)} && touch -r ${quoted(from)} ${quoted(to)}`
