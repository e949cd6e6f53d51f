import { contains } from '../path-guard/path-guard.ts'
import { dedupe, resolveReadDenylist } from '../path-guard/protected-paths.ts'
import { DEFAULT_EXEC_DENY_PATHS } from './programs.ts'

/** What one command may reach. Every path has its links resolved. */
export interface ProfileInput {
  cwd: string
  writableRoots: readonly string[]
  readDenylist: readonly string[]
  execDenylist: readonly string[]
  userDataDir: string
  homeDir: string
  /** The command's scratch folder, which it may always write. */
  tmpDir: string
  allowUnrestrictedNetwork: boolean
  /** Keeps the working folder and the writable roots from being written. */
  readOnly: boolean
}

/**
 * How a machine holds a command to its policy: gives the program to start in place of the shell, and in `inputs`
 * what that program reads on its descriptors from 3 on.
 */
export type Confinement = (
  policy: ProfileInput,
  shell: readonly string[],
  signal?: AbortSignal,
) => Promise<{ file: string; args: string[]; inputs?: Buffer[] }>

/** The trees that stay closed even where they lie inside a folder the command may use. */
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
