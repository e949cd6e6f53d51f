import { constants, existsSync } from 'node:fs'
import { open, readdir, realpath, stat } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { contains } from '../../../../node/path-guard/path-guard.ts'
import { type Git, gitLines, gitValue } from './run-git.ts'

/** Longer than any path can be. */
const MAX_POINTER_BYTES = 8192

/** Both are real paths. */
export interface Repository {
  repositoryRoot: string
  /** What a checkout shares with all of its worktrees. */
  commonGitDir: string
}

export interface Worktree {
  path: string
  branch: string
  /** Where git keeps its head and index. */
  gitDir: string
  commonGitDir: string
}

export const isObjectId = (text: string): boolean => /^[0-9a-f]{40}$/.test(text)

/**
 * The working tree that a folder lies in. Git is not asked: it could only answer if it reached all folders above, and
 * which ones it may reach depends on the answer.
 */
export async function resolveRepository(path: string): Promise<Repository> {
  if (!isAbsolute(path)) throw new Error('The repository path must be absolute.')
  const folder = await realpath(path)
  if (!(await stat(folder)).isDirectory()) throw new Error('The repository path must be a directory.')
  for (let root = folder; ; root = dirname(root)) {
    const gitDir = await gitDirOf(root)
    if (gitDir) return { repositoryRoot: root, commonGitDir: await commonDirOf(gitDir) }
    if (root === dirname(root)) throw new Error('A real, non-bare Git working tree is required.')
  }
}

/**
 * Refuses a repository that has a checkout inside its git folder. Git reads that folder as a whole, and with it the
 * programs that the repository's settings name: they would see the person's files, credentials included.
 */
export async function assertNoCheckoutInside({ repositoryRoot, commonGitDir }: Repository): Promise<void> {
  const registered = join(commonGitDir, 'worktrees')
  const pointers = (await readdir(registered).catch(() => [])).map(name => join(registered, name, 'gitdir'))
  const linked = await Promise.all(pointers.map(file => followPointer(file).catch(() => undefined)))
  const own = (await gitDirOf(commonGitDir)) && commonGitDir
  if ([repositoryRoot, own, ...linked].some(path => path !== undefined && contains(commonGitDir, path)))
    throw new Error(
      `${commonGitDir} is a git folder and holds a checkout too. Orvo's git would open those files, credentials included, to programs that the repository names, so no isolated task can work on it. Clone the repository to a folder of its own, or start a task that is not isolated.`,
    )
}

/** Where git keeps the head and the index of a checkout; undefined when the folder is not the top of one. */
export async function gitDirOf(checkout: string): Promise<string | undefined> {
  const entry = join(checkout, '.git')
  const status = await stat(entry).catch(() => undefined)
  if (!status) return undefined
  return status.isDirectory() ? realpath(entry) : followPointer(entry, 'gitdir: ')
}

/** A worktree's own folder names the one that it shares with the others. */
const commonDirOf = async (gitDir: string): Promise<string> =>
  (await followPointer(join(gitDir, 'commondir'))) ?? gitDir

/** Git leads from one folder to another by files that hold a path. */
export async function followPointer(file: string, prefix = ''): Promise<string | undefined> {
  const text = await readSmallFile(file)
  if (!text?.startsWith(prefix)) return undefined
  return realpath(resolve(dirname(file), text.slice(prefix.length).trimEnd()))
}

/** No link is followed, as the text can end up in an error message, and no pipe's writer is waited for. */
export async function readSmallFile(path: string): Promise<string | undefined> {
  const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK
  const file = await open(path, flags).catch(() => undefined)
  if (!file) return undefined
  try {
    const { bytesRead, buffer } = await file.read(Buffer.alloc(MAX_POINTER_BYTES))
    return buffer.toString('utf8', 0, bytesRead)
  } catch {
    return undefined // Not a file that can be read, so not one of git's.
  } finally {
    await file.close()
  }
}

/**
 * Refuses a clone that lacks a part of its own history, and borrows it from a repository next door. Git gets no sight of
 * that one: its place is named by a file, which can have come with a download and name any folder.
 */
export async function assertNothingBorrowed(git: Git, commonGitDir: string): Promise<void> {
  if (!existsSync(join(commonGitDir, 'objects/info/alternates'))) return
  try {
    await git(['rev-list', '--quiet', 'HEAD'])
    await git(['rev-list', '--quiet', '--objects', '--no-walk', 'HEAD'])
  } catch {
    throw new Error(
      'This clone was made with "git clone --shared" or "--reference": a part of its history lies in another repository, which isolated tasks cannot read. Run "git repack -a -d" in the clone to copy that part, then try again.',
    )
  }
}

/** The commit that a plain name stands for. Git's expressions, such as "HEAD~2", are refused. */
export async function resolveCommit(git: Git, ref: string): Promise<string> {
  const name = `${boundedRef(ref)}^{commit}`
  // Git says of an unknown name, and of a repository without commits, only that it "needed a single revision".
  const commit = await gitValue(git, ['rev-parse', '--verify', '--quiet', '--end-of-options', name], {
    accept: [0, 1],
  })
  if (!isObjectId(commit)) throw new Error('The requested base did not resolve to one commit.')
  return commit
}

function boundedRef(given: string): string {
  const ref = given.trim()
  if (ref === '' || ref.length > 512 || /^-|[\p{Cc} ~^:?*[\\]|\.\.|@\{/u.test(ref))
    throw new Error('The requested base ref is not safe to resolve.')
  return ref
}

/** Fails unless a branch is the one that is checked out. */
export async function verifyBranch(git: Git, branch: string): Promise<void> {
  assertHead(await gitValue(git, ['symbolic-ref', '--quiet', 'HEAD']), branch)
}

export function assertHead(head: string | undefined, branch: string): void {
  if (head !== `refs/heads/${branch}`) throw new Error('The managed worktree branch changed unexpectedly.')
}

/** The commit at the head, which must be that of a branch. */
export async function headOn(git: Git, branch: string): Promise<string> {
  const [head = '', checkedOut] = await gitLines(git, ['rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD'])
  assertHead(checkedOut, branch)
  return head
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

/**
 * Fails where the person has a branch checked out: a commit of ours would change it under their hands, and their next one
 * would take ours back. Git also names folders that were deleted or moved since, which keep nobody from the branch.
 */
export async function assertNotCheckedOut(
  git: Git,
  branch: string,
  isOurs: (folder: string) => boolean,
): Promise<void> {
  const { stdout } = await git(['worktree', 'list', '--porcelain'])
  for (const [, folder = '', name] of stdout.matchAll(/^worktree (.*)\nHEAD .*\nbranch refs\/heads\/(.*)$/gm))
    if (name === branch && !isOurs(folder) && ['.git', 'HEAD'].some(file => existsSync(join(folder, file))))
      throw new Error(
        `${branch} is checked out in ${folder}. Switch to another branch there, then try again.`,
      )
}
