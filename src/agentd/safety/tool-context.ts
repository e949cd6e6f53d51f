import { resolve } from 'node:path'
import { homeFolder } from '../../node/home-folder.ts'
import { OWN_PROGRAM } from '../../node/own-program.ts'
import { contains, PathGuard, resolveExistingAncestor } from '../../node/path-guard/path-guard.ts'
import { lookUpDenylist } from '../../node/path-guard/protected-paths.ts'
import { whyReplaced } from '../../node/replaced-folder.ts'
import type { ThreadState } from '../contracts.ts'
import type { ActionPolicy } from './classifier.ts'

/** What every workspace tool needs to judge its paths; built afresh for each call. */
export interface ToolContext {
  /** The workspace root. */
  cwd: string
  guard: PathGuard
  policy: ActionPolicy
}

export async function toolContext({ config }: Pick<ThreadState, 'config'>): Promise<ToolContext> {
  const { workspaceRoot, sandbox } = config
  if (!workspaceRoot) throw new Error('No workspace is attached.')
  const replaced = await whyReplaced(workspaceRoot)
  if (replaced !== undefined) throw new Error(replaced)
  const home = homeFolder()
  // With the home folder as workspace, the tools would otherwise reach the keys that commands are denied.
  const denied = await lookUpDenylist(home, sandbox.readDenylist)
  // As they were when the task was created. Resolved anew, they would follow a link that has taken a folder's place.
  const { readableRoots, writableRoots } = sandbox
  const systemFolders = await realPaths([...SYSTEM_FOLDERS, `${home}/Library`])
  const policy = {
    readableRoots,
    writableRoots,
    readDenylist: await realPaths(denied),
    writeDenylist: OWN_PROGRAM,
    // A workspace that itself lies in one, on an external disk or in a synchronised folder, holds the person's files.
    systemFolders: systemFolders.filter(folder =>
      readableRoots.some(root => root !== folder && contains(root, folder)),
    ),
  }
  return { cwd: workspaceRoot, guard: new PathGuard(policy), policy }
}

const SYSTEM_FOLDERS = ['/System', '/Library', '/Volumes']

/** Paths are judged with their links resolved, so the folders they are compared with need the same. */
const realPaths = (paths: readonly string[]): Promise<string[]> =>
  Promise.all(paths.filter(path => path !== '').map(path => resolveExistingAncestor(resolve(path))))
