import { join } from 'node:path'
import type { Worktree } from './repository.ts'
import { type GitSandbox, quoted, runSteps } from './run-git.ts'

/** What git keeps for one worktree besides its head and index: which files are checked out, and parts of the index. */
const SETTINGS = ['config.worktree', 'info', 'sharedindex.*']

/**
 * Fills a git folder in which git can work on a worktree's files while the worktree's own git folder stays as it is. A
 * program of the repository could have put links in there, so only the sandbox's shell writes to it.
 */
export function fillFolderApart(
  repository: GitSandbox,
  { gitDir, commonGitDir, head }: Worktree & { head: string },
): Promise<void> {
  const index = join(gitDir, 'index')
  const largeFiles = quoted(join(commonGitDir, 'lfs/objects'))
  const settings = SETTINGS.map(name => `${quoted(gitDir)}/${name}`).join(' ')
  return runSteps(repository, [
    `cd ${quoted(repository.apart)}`,
    `printf %s ${quoted(commonGitDir)} > commondir`,
    `for file in ${settings}; do if [ -e "$file" ]; then ln -s "$file" .; fi; done`,
    `echo ${head} > HEAD`,
    // Some repositories keep all references in tables, the head too.
    `if [ -e ${quoted(commonGitDir)}/reftable ]; then mkdir reftable && GIT_DIR=. GIT_WORK_TREE=. git update-ref --no-deref HEAD ${head}; fi`,
    // A new worktree has no index yet, and git-lfs only reads its files. Else it makes copies of those that it needs.
    `if [ -e ${quoted(index)} ]; then ${copyIndex(index, 'index')}; elif [ -e ${largeFiles} ]; then mkdir lfs && ln -s ${largeFiles} lfs; fi`,
  ])
}

/** The index takes its place at once, whole. */
export function putIndexBack(repository: GitSandbox, { gitDir }: Worktree): Promise<void> {
  const [index, next] = [join(gitDir, 'index'), join(gitDir, 'index.new')]
  return runSteps(repository, [
    copyIndex(join(repository.apart, 'index'), next),
    `mv -f ${quoted(next)} ${quoted(index)}`,
  ])
}

/** With its time, by which git tells whether a file can have changed since. */
export const copyIndex = (from: string, to: string): string =>
  `cp ${quoted(from)} ${quoted(to)} && touch -r ${quoted(from)} ${quoted(to)}`
