/*
 * Lists a folder for the model as paths relative to it, with a slash after each folder. The guard
 * first settles whether the path may be read and which path is meant; then walk goes down depth
 * first and collects rows in one array that all levels share, so its length limits the whole
 * listing.
 */
import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { z } from 'zod'
import type { ToolResult } from '../contracts.ts'
import type { PathGuard } from '../safety/path-guard.ts'
import type { ToolContext } from '../safety/tool-context.ts'
import { denialText } from './read-refusals.ts'

/** Past this many rows no further folder is entered. */
const MAX_ROWS = 5000

/** Version control, packages and build output: large, and hardly ever what is looked for. */
export const SKIPPED_DIRECTORIES: ReadonlySet<string> = new Set([
  '.git',
  'node_modules',
  '.venv',
  'venv',
  '__pycache__',
  'dist',
  'build',
  'out',
  'target',
  '.next',
  '.turbo',
  '.cache',
  'Pods',
  'DerivedData',
])

export const ListDirArgs = z.strictObject({
  path: z.string().min(1),
  depth: z.int().min(1).max(4).optional(),
  include_hidden: z.boolean().optional(),
})
export type ListDirArgs = z.infer<typeof ListDirArgs>

export async function listDirTool(args: ListDirArgs, { cwd, guard }: ToolContext): Promise<ToolResult> {
  const verdict = await guard.validate(args.path, cwd, 'read')
  if (!verdict.ok)
    return { success: false, text: denialText(verdict.reason, verdict.path), paths: [args.path] }
  const { path } = verdict
  const rows: string[] = []
  await walk(path, path, args.depth ?? 1, args.include_hidden ?? false, guard, rows)
  const text = rows.length === 0 ? `${path} is empty.` : `${path}\n${rows.join('\n')}`
  return { success: true, text, paths: [path] }
}

async function walk(
  root: string,
  folder: string,
  depth: number,
  includeHidden: boolean,
  guard: PathGuard,
  rows: string[],
): Promise<void> {
  // The row count is checked only on entering a folder, so one already begun is listed to its end
  // and the result can exceed 5000. With depth 1 the subfolders get a row, and the call for their
  // content returns here at 0.
  if (depth === 0 || rows.length > MAX_ROWS) return
  for (const entry of await sortedEntries(folder)) {
    const path = join(folder, entry.name)
    if ((entry.name.startsWith('.') && !includeHidden) || !guard.check(path, 'read').ok) continue
    // A symbolic link is neither a directory nor a file to Dirent, so it gets no row and is not
    // followed.
    if (entry.isDirectory()) {
      rows.push(`${relative(root, path)}/`)
      // A skipped folder still has its row. The name of the starting folder is not tested, so
      // node_modules can be listed by asking for it.
      if (!SKIPPED_DIRECTORIES.has(entry.name)) await walk(root, path, depth - 1, includeHidden, guard, rows)
    } else if (entry.isFile()) {
      rows.push(relative(root, path))
    }
  }
}

/** A folder that cannot be read has none. */
export async function sortedEntries(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  // Compares by character code, so the order does not depend on the locale and capitals come
  // before small letters. Names within a folder are unique, so equality needs no case.
  return entries.sort((a, b) => (a.name < b.name ? -1 : 1))
}
