/*
 * Lists a folder for the model, down to four levels, as rows relative to that folder.
 * `listDirTool` has the path checked, then `walk` fills the shared `rows` depth first, so a
 * folder's content follows its own row. What is left out for a reason is counted or marked, and
 * ends up in the text.
 */
import { type Dirent, readdirSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import * as z from 'zod'
import { inFolder } from '../../../node/path-guard/in-folder.ts'
import type { ToolResult } from '../../contracts.ts'
import type { ToolContext } from '../../safety/tool-context.ts'
import { CLOSED } from './passed-over.ts'
import { denialText, failure } from './read-refusals.ts'

/** Past this many rows no further folder is entered. */
const MAX_ROWS = 5000

/** Some 50 ms of work. */
const ENTRIES_AT_ONCE = 10_000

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

export async function listDirTool(
  args: ListDirArgs,
  { cwd, guard, policy }: ToolContext,
): Promise<ToolResult> {
  const verdict = await guard.validate(args.path, cwd, 'read')
  if (!verdict.ok)
    return { success: false, text: denialText(verdict.reason, verdict.path), paths: [args.path] }
  const { path } = verdict
  // Every folder handed to `walk` ends in a slash, so names can simply be appended. With `/a/` as
  // the top, `/a/b/c.ts` becomes the row `b/c.ts`.
  const top = path.endsWith('/') ? path : `${path}/`
  const rows: string[] = []
  let isCut = false
  let closed = 0
  const answer = (success: boolean, text: string): ToolResult => ({ success, text, paths: [path] })
  try {
    if (!(await stat(path)).isDirectory()) return answer(false, `${path} is not a folder.`)
    // An error in the top folder itself reaches the `catch` below and fails the call; one further
    // down only marks its row.
    await walk(top, args.depth ?? 1)
    // No rows can also mean that everything was passed over, so the folder is read again to tell
    // the two apart.
    if (rows.length === 0) {
      const isEmpty = sortedEntries(top).length === 0
      return answer(
        true,
        isEmpty ? `${path} is empty.` : `${path} holds only links, and hidden or closed files.`,
      )
    }
  } catch (error) {
    return failure(error, args.path)
  }
  // The count is taken before this note is added, so it covers only the listed entries.
  if (isCut) rows.push(`… stopped at ${rows.length} rows; some folders were not entered`)
  if (closed > 0) rows.push(`Not shown: ${CLOSED} (${closed}).`)
  return answer(true, `${path}\n${rows.join('\n')}`)

  async function walk(folder: string, depth: number): Promise<void> {
    for (const [at, entry] of sortedEntries(folder).entries()) {
      // Other tasks go on between two folders, and within a large one.
      if (at % ENTRIES_AT_ONCE === 0) await setImmediate()
      const entryPath = folder + entry.name
      const isShown = args.include_hidden || !entry.name.startsWith('.')
      // Links are neither shown nor followed, even with `include_hidden`.
      if (!isShown || entry.isSymbolicLink()) continue
      if (!guard.check(entryPath, 'read').ok) {
        closed++
        continue
      }
      const row = entryPath.slice(top.length)
      if (entry.isFile()) rows.push(row)
      if (!entry.isDirectory()) continue
      // The position is kept because the row may be rewritten after the inner walk has added more.
      const index = rows.push(`${row}/`) - 1
      if (depth === 1) continue
      // The limit is soft: the folder on row 5,000 is still entered and the one on row 5,001 is
      // not, but a folder once entered is listed to its end.
      if (SKIPPED_DIRECTORIES.has(entry.name) || policy.systemFolders.includes(entryPath))
        rows[index] = `${row}/ (not entered)`
      else if (rows.length > MAX_ROWS) isCut = true
      else {
        await walk(`${entryPath}/`, depth - 1).catch(() => {
          rows[index] = `${row}/ (cannot be read)`
        })
      }
    }
  }
}

/** Throws for a folder that cannot be read, and for one that was swapped for a link after it was checked. */
function sortedEntries(path: string): Dirent[] {
  const entries = inFolder(path, folder => {
    // `resolve` drops the trailing slash, so that `/a/b/` compares equal to `/a/b`.
    if (folder !== resolve(path)) throw new Error('it was exchanged for a link')
    return readdirSync('.', { withFileTypes: true })
  })
  return entries.sort(byName)
}

/**
 * Compares code units, so "B" comes before "a". It never returns 0, which is fine for names within
 * one folder, as they are unique.
 */
export const byName = (a: Dirent, b: Dirent): number => (a.name < b.name ? -1 : 1)
