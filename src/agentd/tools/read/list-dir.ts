import { type Dirent, readdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import * as z from 'zod'
import { inFolder } from '../../../node/path-guard/in-folder.ts'
import type { ToolResult } from '../../contracts.ts'
import type { ToolContext } from '../../safety/tool-context.ts'
import { denialText } from './read-refusals.ts'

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

export async function listDirTool(args: ListDirArgs, { cwd, guard }: ToolContext): Promise<ToolResult> {
  const verdict = await guard.validate(args.path, cwd, 'read')
  if (!verdict.ok)
    return { success: false, text: denialText(verdict.reason, verdict.path), paths: [args.path] }
  const { path } = verdict
  const top = path.endsWith('/') ? path : `${path}/`
  const rows: string[] = []
  await walk(top, args.depth ?? 1)
  const text = rows.length === 0 ? `${path} is empty.` : `${path}\n${rows.join('\n')}`
  return { success: true, text, paths: [path] }

  async function walk(folder: string, depth: number): Promise<void> {
    if (depth === 0 || rows.length > MAX_ROWS) return
    for (const [at, entry] of sortedEntries(folder).entries()) {
      // Other tasks go on between two folders, and within a large one.
      if (at % ENTRIES_AT_ONCE === 0) await setImmediate()
      const entryPath = folder + entry.name
      const isShown = args.include_hidden || !entry.name.startsWith('.')
      if (!isShown || !guard.check(entryPath, 'read').ok) continue
      const row = entryPath.slice(top.length)
      if (entry.isFile()) rows.push(row)
      if (!entry.isDirectory()) continue
      rows.push(`${row}/`)
      if (!SKIPPED_DIRECTORIES.has(entry.name)) await walk(`${entryPath}/`, depth - 1)
    }
  }
}

/** A folder that cannot be read counts as empty, and so does one that was swapped for a link after it was checked. */
function sortedEntries(path: string): Dirent[] {
  try {
    const entries = inFolder(path, folder =>
      folder === resolve(path) ? readdirSync('.', { withFileTypes: true }) : [],
    )
    return entries.sort(byName)
  } catch {
    return []
  }
}

export const byName = (a: Dirent, b: Dirent): number => (a.name < b.name ? -1 : 1)
