/** Where managed worktrees lie under their root, and what their branches are called. Both follow from the ids alone. */

import { hash } from 'node:crypto'
import { rmdir } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'

export const MANAGED_BRANCH_PREFIX = 'orvo/managed/'

export interface Place {
  path: string
  branch: string
}

/** The folder of all worktrees that belong to one owner. */
export const ownerFolder = (root: string, taskId: string): string => join(root, `task-${ownerToken(taskId)}`)

/**
 * An owner has one integration worktree for each repository. The first takes the plain name; where that is taken, the
 * name also tells the repository.
 */
export function integrationPlaces(root: string, taskId: string, commonGitDir: string): [Place, Place] {
  const path = join(ownerFolder(root, taskId), 'integration')
  const branch = `${MANAGED_BRANCH_PREFIX}integration/${ownerToken(taskId)}`
  return [
    { path, branch },
    { path: `${path}-${shortDigest(commonGitDir)}`, branch },
  ]
}

export function childPlace(root: string, taskId: string, childId: string): Place {
  const [owner, child] = [ownerToken(taskId), ownerToken(childId)]
  return {
    path: join(ownerFolder(root, taskId), 'children', `child-${child}`),
    branch: `${MANAGED_BRANCH_PREFIX}child/${owner}/${child}`,
  }
}

/** Whether a path is that of a child's worktree. A task may also work in an integration worktree. */
export function isChildPlace(root: string, path: string): boolean {
  const [, kind, child, ...below] = relative(root, path).split(sep)
  return kind === 'children' && child !== undefined && below.length === 0
}

/** Safe in a path and in a branch's name, whatever the id holds; the digest keeps similar ids apart. */
function ownerToken(id: string): string {
  const readable = id
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replaceAll(/^-|-$/g, '')
    .slice(0, 24)
  return `${readable || 'task'}-${shortDigest(id)}`
}

const shortDigest = (text: string): string => hash('sha256', text).slice(0, 12)

/** Both paths must be normalized. The folder itself does not lie below it. */
export const isBelow = (folder: string, path: string): boolean => path.startsWith(join(folder, sep))

/** Removes the folders above a path as far as they are empty, up to the root and never the root itself. */
export async function removeEmptyParents(path: string, root: string): Promise<void> {
  for (let folder = dirname(path); isBelow(root, folder); folder = dirname(folder)) {
    try {
      await rmdir(folder)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (code === 'ENOTEMPTY' || code === 'EEXIST') return
      if (code !== 'ENOENT') throw error
    }
  }
}
