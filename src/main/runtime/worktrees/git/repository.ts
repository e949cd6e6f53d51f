import { realpath, stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { type Git, gitIn, gitValue } from './run-git.ts'

/** Both are real paths. */
export interface Repository {
  repositoryRoot: string
  /** What a checkout shares with all of its worktrees. */
  commonGitDir: string
}

export const isObjectId = (text: string): boolean => /^[0-9a-f]{40}$/.test(text)

/** The working tree that a folder lies in. */
export async function resolveRepository(path: string): Promise<Repository> {
  if (!isAbsolute(path)) throw new Error('The repository path must be absolute.')
  const folder = await realpath(path)
  if (!(await stat(folder)).isDirectory()) throw new Error('The repository path must be a directory.')
  const repositoryRoot = await realpath(await gitValue(gitIn(folder), ['rev-parse', '--show-toplevel']))
  const questions = ['rev-parse', '--is-inside-work-tree', '--path-format=absolute', '--git-common-dir']
  const answers = await gitValue(gitIn(repositoryRoot), questions, { accept: [0, 128] })
  const commonGitDir = answers.match(/^true\n(.+)/s)?.[1]
  if (!commonGitDir) throw new Error('A real, non-bare Git working tree is required.')
  return { repositoryRoot, commonGitDir: await realpath(commonGitDir) }
}

/** The commit that a plain name stands for. Git's expressions, such as "HEAD~2", are refused. */
export async function resolveCommit(git: Git, ref: string): Promise<string> {
  const commit = await gitValue(git, [
    'rev-parse',
    '--verify',
    '--end-of-options',
    `${boundedRef(ref)}^{commit}`,
  ])
  if (!isObjectId(commit)) throw new Error('The requested base did not resolve to one commit.')
  return commit
}

function boundedRef(given: string): string {
  const ref = given.trim()
  if (ref === '' || ref.length > 512 || /^-|[\p{Cc} ~^:?*[\\]|\.\.|@\{/u.test(ref))
    throw new Error('The requested base ref is not safe to resolve.')
  return ref
}

export async function headOf(git: Git): Promise<string> {
  const head = await gitValue(git, ['rev-parse', '--verify', 'HEAD'])
  if (!isObjectId(head)) throw new Error('The worktree does not have a valid HEAD commit.')
  return head
}

/** The commit at a branch's tip; undefined when there is no such branch. */
export const branchTip = async (git: Git, branch: string): Promise<string | undefined> =>
  (await gitValue(git, ['rev-parse', '--verify', '--quiet', `refs/heads/${branch}`], { accept: [0, 1] })) ||
  undefined
