import { closeSync, fstatSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { accepted, readOpened } from '../../node/path-guard/path-guard.ts'
import type { MaterializedChange } from './change-set.ts'
import { type PatchHunk, type PatchOperation, PatchParseError } from './patch-grammar.ts'
import { applyHunks } from './patch-hunks.ts'
import type { PatchContext } from './patch-plan.ts'

const NEW_FILE_MODE = 0o600

/** The journal keeps both versions of all files in one record, as base64, and drops a record of more than 100 MB. */
const MAX_PATCH_BYTES = 74 * 1024 * 1024
const TOO_LARGE = 'the files of one patch are too large to be changed together'

const BYTE_ORDER_MARK = '\ufeff'

/** Both versions of every file that the operations touch, in their order. Reads files and writes none. */
export async function materializeChanges(
  operations: readonly PatchOperation[],
  context: PatchContext,
): Promise<MaterializedChange[]> {
  const changes: MaterializedChange[] = []
  let bytes = 0
  for (const operation of operations) {
    for (const change of await changesOf(operation, context)) {
      changes.push(change)
      bytes += (change.before?.length ?? 0) + (change.after?.length ?? 0)
      if (bytes > MAX_PATCH_BYTES) throw new PatchParseError(TOO_LARGE)
    }
  }
  return changes
}

async function changesOf(operation: PatchOperation, context: PatchContext): Promise<MaterializedChange[]> {
  if (operation.kind === 'add') {
    const path = await vacantPath(operation.path, context)
    return [{ path, before: null, after: Buffer.from(operation.content), mode: NEW_FILE_MODE }]
  }
  const { path, bytes: before, mode } = await readTarget(operation.path, context)
  if (operation.kind === 'delete') return [{ path, before, after: null, mode }]
  const after = updated(path, before, operation.hunks)
  if (operation.moveTo === undefined) return [{ path, before, after, mode }]
  const destination = await vacantPath(operation.moveTo, context)
  return [
    { path, before, after: null, mode },
    { path: destination, before: null, after, mode },
  ]
}

/** Where a new file may come to lie: nothing is there, not even a link that leads nowhere. */
async function vacantPath(candidate: string, { guard, cwd }: PatchContext): Promise<string> {
  const { path } = accepted(await guard.validate(candidate, cwd, 'write'))
  if (await exists(path)) throw new PatchParseError(`${path} already exists`)
  const folder = dirname(path)
  if (!(await exists(folder))) throw new PatchParseError(`the folder ${folder} does not exist`)
  return path
}

const exists = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  )

async function readTarget(candidate: string, context: PatchContext) {
  const { handle, path, size } = await context.guard.openRead(candidate, context.cwd)
  try {
    if (size > MAX_PATCH_BYTES) throw new PatchParseError(TOO_LARGE)
    const bytes = await readOpened(handle)
    if (bytes.includes(0)) throw new PatchParseError(`${path} is binary and cannot be patched`)
    return { path, bytes, mode: fstatSync(handle).mode }
  } finally {
    closeSync(handle)
  }
}

function updated(path: string, bytes: Buffer, hunks: readonly PatchHunk[]): Buffer {
  const text = bytes.toString('utf8')
  // Text in another encoding would be damaged outside the hunks, too.
  if (!Buffer.from(text).equals(bytes)) throw new PatchParseError(`${path} is binary and cannot be patched`)
  // Patches mostly leave the mark out, and without it spreadsheet programs garble the umlauts of a CSV file.
  const mark = text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ''
  const endsWithLineFeed = text.endsWith('\n')
  const lines = applyHunks(text.slice(mark.length, endsWithLineFeed ? -1 : undefined).split('\n'), hunks)
  // A file that has become empty gets no final line feed.
  const end = endsWithLineFeed && lines.length > 0 ? '\n' : ''
  const after = lines.join('\n') + end
  return Buffer.from(after.startsWith(mark) ? after : mark + after)
}
