import { mkdir, readdir, readFile, realpath, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { contains } from '../../node/path-guard/path-guard.ts'
import { replaceFile } from '../../node/replace-file.ts'
import { serialQueue } from '../../node/serial-queue.ts'
import { BRAND } from '../../shared/brand.ts'
import type { UndoResult } from '../../shared/daemon/threads.ts'
import { errMessage } from '../../shared/err-message.ts'
import { now, uuidv7 } from '../../shared/identifiers.ts'
import {
  type ChangeSetRecord,
  type ChangeSetState,
  decode,
  isUnfinished,
  type MaterializedChange,
  parseChangeSet,
  type StoredChange,
  sha256,
  storeChange,
  type Version,
} from './change-set.ts'
import { codeOf, DisplacedTargetError, readRegularFile, remakeFolder, writeVersion } from './target-files.ts'

const MAX_CHANGE_SETS_PER_WORKSPACE = 20
const MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000
const MAX_JOURNAL_BYTES_PER_WORKSPACE = 100 * 1024 * 1024

export interface CommitResult {
  changeSetId: string
  paths: string[]
}

/** What pruning and recovery need of a record. Only this is kept in memory, since a record holds whole files. */
type Summary = Pick<ChangeSetRecord, 'workspace' | 'createdAt' | 'state'> & { bytes: number }

/**
 * Makes every patch all or nothing, and undoable. Both versions of all its files are on the disk before the first
 * file is touched, so whatever interrupts a patch or an undo can be finished from here: at the next start, and
 * before the next patch or undo that could meet the same files.
 */
export class ChangeJournal {
  readonly #folder: string
  /** Patches and undos of all tasks take turns, since they may touch the same files. */
  readonly #inTurn = serialQueue()
  #summaries: Map<string, Summary> | undefined

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Writes all changes, or fails and leaves every file as it was. */
  commit(
    workspace: string,
    turnId: string,
    callId: string,
    changes: readonly MaterializedChange[],
  ): Promise<CommitResult> {
    return this.#inTurn(async () => {
      const root = await realpath(workspace)
      const paths = changes.map(({ path }) => path)
      assertInside(root, paths)
      await this.#finishEarlier(workspace, paths)
      const time = now()
      const record: ChangeSetRecord = {
        version: 1,
        id: uuidv7(time),
        workspace,
        turnId,
        callId,
        createdAt: time,
        updatedAt: time,
        state: 'prepared',
        changes: changes.map(storeChange),
      }
      await mkdir(this.#folder, { recursive: true, mode: 0o700 })
      await this.#write(record, 'prepared')
      await this.#apply(record, root)
      // What cannot be removed now is tried again after the next patch.
      await this.#prune().catch(() => {})
      return { changeSetId: record.id, paths }
    })
  }

  /** Takes a committed change set back, unless one of its files has changed since. */
  undo(changeSetId: string, workspace: string): Promise<UndoResult> {
    return this.#inTurn(async () => {
      const record = await this.#read(changeSetId)
      if (record?.workspace !== workspace) {
        return { ok: false, paths: [], message: 'That change set is no longer available.' }
      }
      const { state, changes } = record
      const paths = changes.map(({ path }) => path)
      if (state === 'undone') return { ok: true, paths, message: 'Those files were already restored.' }
      if (state !== 'committed' && state !== 'undoing') {
        return { ok: false, paths: [], message: `That change set cannot be undone from state ${state}.` }
      }
      const root = await realpath(workspace).catch(() => undefined)
      if (root === undefined) {
        const message = `The folder ${basename(workspace)} is not there, so nothing was undone.`
        return { ok: false, paths, message }
      }
      assertInside(root, paths)
      // An undo that failed half-way goes on where it stopped.
      if (state === 'undoing') return this.#takeBack(record, root)
      try {
        await this.#finishEarlier(workspace, paths)
      } catch (error) {
        return { ok: false, paths, message: errMessage(error) }
      }
      try {
        // A file that the person has put back by hand is no obstacle.
        await assertCurrentMatches(changes, ['after', 'before'], root)
      } catch {
        return { ok: false, paths, message: await this.#whyChanged(record, root) }
      }
      return this.#takeBack(record, root)
    })
  }

  /** Takes back what an earlier daemon left half-done, and returns how many change sets that were. */
  recoverIncomplete(): Promise<number> {
    return this.#inTurn(async () => {
      let finished = 0
      const failures: unknown[] = []
      for await (const record of this.#unfinished()) {
        try {
          if (await this.#finish(record)) finished++
        } catch (error) {
          failures.push(error)
        }
      }
      await this.#prune().catch(() => {})
      if (failures.length > 0) throw failures[0]
      return finished
    })
  }

  async #apply(record: ChangeSetRecord, root: string): Promise<void> {
    try {
      await this.#write(record, 'committing')
      await assertCurrentMatches(record.changes, ['before'], root)
    } catch (error) {
      await this.#close(record, 'rolled_back')
      throw error
    }
    try {
      await inParallel(record.changes, ({ path, after, mode }) =>
        writeVersion(path, decode(after), mode, root),
      )
      await this.#write(record, 'committed')
    } catch (failure) {
      try {
        await restore(record.changes, root)
        await this.#close(record, 'rolled_back')
      } catch (error) {
        const [first, second] = [errMessage(failure), errMessage(error)]
        throw new Error(`patch commit failed (${first}) and recovery remains pending: ${second}`)
      }
      throw failure
    }
  }

  async #takeBack(record: ChangeSetRecord, root: string): Promise<UndoResult> {
    const paths = record.changes.map(({ path }) => path)
    await this.#write(record, 'undoing')
    try {
      const spared = await restore(record.changes, root)
      await this.#closeUndo(record, spared)
      if (spared.length === 0) {
        const files = paths.length === 1 ? 'file' : 'files'
        return { ok: true, paths, message: `Restored ${paths.length} ${files}.` }
      }
      const names = spared.map(path => basename(path)).join(', ')
      const message = `Restored all but ${names}, which changed after ${BRAND.name} wrote them.`
      return { ok: false, paths: spared, message }
    } catch (error) {
      return { ok: false, paths, message: errMessage(error) }
    }
  }

  /** Tells what stands in the way of an undo: later edits of ours, or a change by somebody else. */
  async #whyChanged({ id, changes }: ChangeSetRecord, root: string): Promise<string> {
    const newest = new Map(changes.map(change => [change.path, change]))
    // The ids sort by time.
    for (const later of [...(await this.#known()).keys()].filter(other => other > id).sort()) {
      const record = await this.#read(later)
      for (const change of record?.state === 'committed' ? record.changes : [])
        if (newest.has(change.path)) newest.set(change.path, change)
    }
    try {
      await assertCurrentMatches([...newest.values()], ['after', 'before'], root)
      const edited = changes.filter(change => newest.get(change.path) !== change)
      return `Undo the later edit of ${edited.map(({ path }) => basename(path)).join(', ')} first. It may be in another task.`
    } catch {
      return `Undo was refused because one or more files changed after ${BRAND.name} wrote them.`
    }
  }

  async *#unfinished(): AsyncGenerator<ChangeSetRecord> {
    for (const [id, { state }] of await this.#known()) {
      const record = isUnfinished(state) && (await this.#read(id))
      if (record) yield record
    }
  }

  /**
   * An unfinished change set recognises its files by their content. Finished only later, it would take back a newer
   * edit that happens to end at the same content; so no edit begins while one is left in its way.
   */
  async #finishEarlier(workspace: string, paths: readonly string[]): Promise<void> {
    for await (const record of this.#unfinished()) {
      // One task's workspace may lie inside another's.
      const sharesFile = record.changes.some(({ path }) => paths.includes(path))
      if (record.workspace !== workspace && !sharesFile) continue
      await this.#finish(record).catch(cause => {
        throw new Error(`An earlier edit has to be taken back first. ${errMessage(cause)}`, { cause })
      })
    }
  }

  async #finish(record: ChangeSetRecord): Promise<boolean> {
    const root = await realpath(record.workspace).catch(() => undefined)
    // A workspace that is not there, as on a disk that is not plugged in, waits for a later start.
    if (root === undefined) return false
    const spared = await restore(record.changes, root)
    await (record.state === 'undoing' ? this.#closeUndo(record, spared) : this.#close(record, 'rolled_back'))
    return true
  }

  async #write(record: ChangeSetRecord, state: ChangeSetState): Promise<void> {
    const known = await this.#known()
    const text = JSON.stringify({ ...record, state, updatedAt: now() })
    await replaceFile(this.#file(record.id), text)
    known.set(record.id, { ...summaryOf(record, Buffer.byteLength(text)), state })
  }

  /**
   * Ends a change set whose files have their earlier version. Left unfinished, it would take back at the next start
   * what a later patch wrote; so where a full disk has no room to say that it ended, its record goes.
   */
  async #close(record: ChangeSetRecord, state: 'rolled_back' | 'undone' | 'committed'): Promise<void> {
    await this.#write(record, state).catch(() => this.#remove(record.id))
  }

  /** Of a file that newer work has kept from being restored, the change can still be undone later. */
  #closeUndo(record: ChangeSetRecord, spared: readonly string[]): Promise<void> {
    const changes = record.changes.filter(({ path }) => spared.includes(path))
    return changes.length > 0
      ? this.#close({ ...record, changes }, 'committed')
      : this.#close(record, 'undone')
  }

  async #remove(id: string): Promise<void> {
    const known = await this.#known()
    await rm(this.#file(id), { force: true })
    known.delete(id)
  }

  /** Whatever else lies in the folder is no record. */
  async #read(id: string): Promise<ChangeSetRecord | undefined> {
    if (!/^[0-9a-f-]{36}$/i.test(id)) return undefined
    const record = parseChangeSet(await readFile(this.#file(id), 'utf8').catch(() => ''))
    return record?.id === id ? record : undefined
  }

  #file(id: string): string {
    return join(this.#folder, `${id}.json`)
  }

  /** Nobody else writes here, so the folder is read only until that has worked once. */
  async #known(): Promise<Map<string, Summary>> {
    this.#summaries ??= await this.#scan()
    return this.#summaries
  }

  async #names(): Promise<string[]> {
    try {
      return await readdir(this.#folder)
    } catch (error) {
      // There is no folder before the first patch. One that cannot be read may hold unfinished edits.
      if (codeOf(error) === 'ENOENT') return []
      throw error
    }
  }

  async #scan(): Promise<Map<string, Summary>> {
    const summaries = new Map<string, Summary>()
    for (const name of await this.#names()) {
      const id = basename(name, '.json')
      const record = await this.#read(id)
      const file = record && (await stat(this.#file(id)).catch(() => undefined))
      if (file) summaries.set(id, summaryOf(record, file.size))
    }
    return summaries
  }

  /** In all workspaces, for in most of them no further patch will come. */
  async #prune(): Promise<void> {
    const newestFirst = [...(await this.#known())].sort(
      ([, one], [, other]) => other.createdAt - one.createdAt,
    )
    const oldest = now() - MAX_AGE_MS
    const kept = new Map<string, { count: number; bytes: number }>()
    for (const [id, { workspace, createdAt, state, bytes }] of newestFirst) {
      const newer = kept.get(workspace) ?? { count: 0, bytes: 0 }
      const fits =
        newer.count < MAX_CHANGE_SETS_PER_WORKSPACE &&
        createdAt >= oldest &&
        newer.bytes + bytes <= MAX_JOURNAL_BYTES_PER_WORKSPACE
      if (fits || isUnfinished(state)) {
        kept.set(workspace, { count: newer.count + 1, bytes: newer.bytes + bytes })
      } else {
        await this.#remove(id)
      }
    }
  }
}

const summaryOf = ({ workspace, createdAt, state }: ChangeSetRecord, bytes: number): Summary => ({
  workspace,
  createdAt,
  state,
  bytes,
})

function assertInside(workspace: string, paths: readonly string[]): void {
  const outside = paths.find(path => !contains(workspace, path))
  if (outside !== undefined) {
    throw new Error(`journal target is outside the selected workspace: ${outside}`)
  }
}

/** A file larger than both of its versions is neither, and may be too large to read. */
async function currentSha256({ path, before, after }: StoredChange, root: string): Promise<string | null> {
  const sizes = [before, after].map(version => Buffer.byteLength(version ?? '', 'base64'))
  return sha256(await readRegularFile(path, root, Math.max(...sizes)))
}

/** Fails when a file is in no version that a patch or an undo may start from. */
async function assertCurrentMatches(
  changes: readonly StoredChange[],
  versions: readonly Version[],
  root: string,
): Promise<void> {
  await inParallel(changes, async change => {
    const current = await currentSha256(change, root)
    if (versions.every(version => current !== change[`${version}Sha256`])) {
      throw new Error(`${basename(change.path)} changed before the patch could commit`)
    }
  })
}

/** Brings the earlier version back wherever a change still stands. Newer work is spared, and its paths returned. */
async function restore(changes: readonly StoredChange[], root: string): Promise<string[]> {
  const spared: string[] = []
  await inParallel(changes, async change => {
    const { path, before, beforeSha256, afterSha256, mode } = change
    try {
      const current = await currentSha256(change, root)
      if (current === beforeSha256) return
      if (current !== afterSha256) throw new DisplacedTargetError(`${path} holds newer work`)
      if (before !== null) remakeFolder(dirname(path), root)
      await writeVersion(path, decode(before), mode, root)
    } catch (error) {
      if (error instanceof DisplacedTargetError) spared.push(path)
      // The system's own message names only the temporary file.
      else throw new Error(`${path} could not be restored: ${errMessage(error)}`, { cause: error })
    }
  })
  return spared
}

/** Enough for the disk to flush several files at once, few enough to hold open. */
const FILES_AT_ONCE = 16

/** Fails only after all work has settled, so that no write is still running when the caller puts the files back. */
async function inParallel<T>(items: readonly T[], work: (item: T) => Promise<void>): Promise<void> {
  const failures: unknown[] = []
  for (let at = 0; at < items.length; at += FILES_AT_ONCE) {
    const results = await Promise.allSettled(items.slice(at, at + FILES_AT_ONCE).map(work))
    failures.push(...results.flatMap(result => (result.status === 'rejected' ? [result.reason] : [])))
  }
  if (failures.length > 0) throw failures[0]
}
