import { realpath } from 'node:fs/promises'
import { resolve } from 'node:path'
import { type DbHandle, foldersChosenByPerson } from '../../db/index.ts'
import { isBelow } from '../worktrees/layout.ts'
import type { WorktreeManager } from '../worktrees/worktree-manager.ts'

export interface GrantedFoldersOptions {
  db: DbHandle
  worktrees: WorktreeManager
  /** Tasks without a folder are stored with this one, but get no access to it. */
  defaultWorkspace: string
  /** In fixture mode, the repository that scripted turns work in. */
  fixtureRepository?: string
}

/**
 * A child task is given its folder without anybody being asked. So a task may hand on only what the person has opened
 * to some task before, or its own integration worktree. Returns the folder's real path.
 */
export async function grantedFolder(
  { db, worktrees, defaultWorkspace, fixtureRepository }: GrantedFoldersOptions,
  callerThreadId: string,
  requested: string,
): Promise<string> {
  const granted = [
    ...foldersChosenByPerson(db).filter(folder => folder !== defaultWorkspace),
    ...(await worktrees.integrationsOf(callerThreadId)).map(({ path }) => path),
    ...(fixtureRepository ? [await realpath(fixtureRepository)] : []),
  ]
  const isGranted = (path: string) => granted.some(folder => folder === path || isBelow(folder, path))
  // Whether a folder exists is told only of those that the task may know about.
  const folder = await realpath(requested).catch(error => {
    if (isGranted(resolve(requested))) throw error
  })
  if (folder && isGranted(folder)) return folder
  throw new Error(
    `The person has not opened ${requested} to any task, so a new task cannot work there. Ask them to start a task in that folder.`,
  )
}
