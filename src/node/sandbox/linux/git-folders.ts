/**
 * Our own git sees the credentials in a checkout, since it may have to commit them, but none in a git folder: a command
 * can make one of any folder, and a repository names programs that git runs.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { isCredentialShaped } from '../../path-guard/path-guard.ts'
import { toBytePath } from './byte-paths.ts'
import { findCredentials, type Hidden } from './hidden-files.ts'

export const findCredentialsOfGit = (folders: readonly string[], signal?: AbortSignal): Promise<Hidden[]> =>
  findCredentials(folders.filter(isGitFolder).map(toBytePath).filter(needsSearch), signal, NO_REFERENCE)

/** The head can lie elsewhere, as that of a linked worktree does. */
const isGitFolder = (folder: string): boolean =>
  ['objects', 'refs'].every(name => existsSync(join(folder, name)))

/**
 * For `find`. A branch or tag can be named like a key. It is a file that holds a commit's hash and a line feed, and no
 * part of its name begins with a dot.
 */
const NO_REFERENCE = [
  ...['!', '(', '-regex', '.*/refs(/[^./][^/]*)+', '(', '-size', '41c', '-o', '-size', '65c', ')', ')'],
]

const MANY_FOLDERS = 1000

/** Hardly any git folder does. To look through one of the usual size takes less time than to start `find`. */
function needsSearch(gitFolder: string): boolean {
  const folders = [gitFolder]
  try {
    for (const folder of folders) {
      const options = { encoding: 'latin1', withFileTypes: true } as const
      for (const entry of readdirSync(Buffer.from(folder, 'latin1'), options)) {
        if (isCredentialShaped(`/${entry.name}`)) return true
        if (entry.isDirectory()) folders.push(`${folder}/${entry.name}`)
      }
      if (folders.length > MANY_FOLDERS) return true
    }
    return false
  } catch {
    return true // One of its folders cannot be looked into.
  }
}
