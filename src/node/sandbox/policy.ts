import { homeFolder } from '../home-folder.ts'
import { contains, resolveExistingAncestor, resolveExistingAncestors } from '../path-guard/path-guard.ts'
import { dedupe, lookUpDenylist, resolveReadDenylist } from '../path-guard/protected-paths.ts'
import { developerFolder } from './macos/developer-tools.ts'
import { DEFAULT_EXEC_DENY_PATHS } from './programs.ts'

/** What one program may reach. Every path has its links resolved. */
export interface Reach {
  /**
   * Our own git sees the files that are hidden from commands by their names: it must check out, compare and commit
   * whatever a repository tracks. It also has the person's filters.
   */
  program: 'command' | 'git'
  /**
   * The one in which our own git sees no such file either: it needs none there, while a command can have made a git folder
   * of any other, and a repository names programs that git runs.
   */
  gitFolder?: string
  cwd: string
  writableRoots: readonly string[]
  /** Folders that are only to be read. Writable ones may lie in them. */
  readableRoots?: readonly string[]
  readDenylist: readonly string[]
  /** What may be read and not written, wherever it lies. */
  writeDenylist: readonly string[]
  execDenylist: readonly string[]
  userDataDir: string
  /** Only for a command whose network request the person approved. */
  allowUnrestrictedNetwork: boolean
  /** Keeps the working folder and the writable roots from being written. */
  readOnly: boolean
}

export interface ProfileInput extends Reach {
  homeDir: string
  /** The program's scratch folder, which it may always write. */
  tmpDir: string
  /** Of a Mac that has the developer tools. */
  developerFolder?: string
}

/**
 * How a machine holds a program to its policy: gives the program to start in its place, and in `inputs` what that one
 * reads on its descriptors from 3 on.
 */
export type Confinement = (
  policy: ProfileInput,
  command: readonly string[],
  signal?: AbortSignal,
) => Promise<{ file: string; args: string[]; inputs?: Buffer[] }>

export async function policyOf(reach: Reach, scratch: string): Promise<ProfileInput> {
  const tooWide = [reach.cwd, ...reach.writableRoots].find(folder => contains(folder, scratch))
  if (tooWide !== undefined) {
    // With the scratch folders inside the workspace, a running command could rewrite the sandbox files of the next.
    throw new Error(`Commands cannot run in ${tooWide}: it holds the system's folder for temporary files.`)
  }
  const homeDir = homeFolder()
  const denied = await lookUpDenylist(homeDir, [...reach.readDenylist, reach.userDataDir])
  // Both as they are named and as they lead: a link is denied, and so is what is behind it.
  const real = await resolveExistingAncestors(denied)
  return {
    ...reach,
    readDenylist: [...denied, ...real],
    // Orvo starts itself with this program, which version managers keep in the home folder.
    writeDenylist: [...reach.writeDenylist, process.execPath],
    userDataDir: reach.userDataDir && (await resolveExistingAncestor(reach.userDataDir)),
    homeDir,
    tmpDir: scratch,
    developerFolder: await developerFolder(),
  }
}

/** The trees that stay closed even where they lie inside a folder the program may use. */
export const deniedPaths = (input: ProfileInput): string[] =>
  dedupe([...resolveReadDenylist(input.homeDir, input.readDenylist), input.userDataDir])

export const deniedPrograms = (input: ProfileInput): string[] =>
  dedupe([...DEFAULT_EXEC_DENY_PATHS, ...input.execDenylist])

/**
 * The folders between a writable root and what is denied in it. Were one of them renamed, the denied tree
 * would have a path that the next command is not denied.
 */
export function foldersToPin(roots: readonly string[], denied: readonly string[]): string[] {
  const pinned = denied.flatMap(path =>
    roots.filter(root => contains(root, path)).flatMap(root => foldersBetween(root, path)),
  )
  return dedupe(pinned).sort()
}

function foldersBetween(root: string, path: string): string[] {
  const names = path.slice(root.length).split('/').filter(Boolean).slice(0, -1)
  const top = root.replace(/\/$/, '')
  return names.map((_, index) => [top, ...names.slice(0, index + 1)].join('/'))
}
