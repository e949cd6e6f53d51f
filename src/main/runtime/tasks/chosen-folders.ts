import { type DbHandle, foldersChosenByPerson } from '../../db/index.ts'
import type { SettingsStore } from '../../settings/index.ts'
import { conflict } from '../threads/refusals.ts'
import { isBelow } from '../worktrees/layout.ts'
import { resolveWorkspace } from './workspace-folder.ts'

const MAX_REMEMBERED = 50

/** Across launches, since the interface offers the last folder again. */
export function rememberChosenFolder(settings: SettingsStore, path: string): void {
  const others = settings.current.folders.filter(folder => folder !== path)
  settings.update({ folders: [path, ...others].slice(0, MAX_REMEMBERED) })
}

/**
 * The interface names the folder of a new task, and it shows what others wrote. A script that got into it must not open
 * a folder that the person never chose, such as all of their home folder.
 */
export async function chosenFolder(
  { db, settings }: { db: DbHandle; settings: SettingsStore },
  requested: string,
): Promise<string> {
  const path = await resolveWorkspace(requested)
  const chosen = [...settings.current.folders, ...foldersChosenByPerson(db)]
  if (!chosen.some(folder => folder === path || isBelow(folder, path)))
    throw conflict(`Choose the folder ${requested} again before a task works in it.`)
  return path
}
