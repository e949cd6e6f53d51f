/*
 * Exercises ChangeJournal on real files in a temporary folder. A test usually snapshots a change,
 * commits it, then edits the files or the JSON record on disk to imitate other people's work or an
 * interrupted run, and finally checks what undo or recovery leaves behind. A file is put back only
 * while it still holds what the change set wrote; other content counts as newer work. The folders
 * and the journal are module variables made anew for each test, so these tests must not run
 * concurrently.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ChangeJournal, type CommitResult } from './change-journal.ts'
import type { ChangeSetRecord, MaterializedChange } from './change-set.ts'

let base: string
let workspace: string
let folder: string
let journal: ChangeJournal
// The real path is taken because the system's temporary folder may itself lie behind a link, and
// these tests compare full paths and provoke the checks for swapped folders. The journal lies
// beside the workspace, not in it.
beforeEach(() => {
  base = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-journal-')))
  workspace = join(base, 'workspace')
  folder = join(base, 'journal')
  mkdirSync(join(workspace, 'sub'), { recursive: true })
  journal = new ChangeJournal(folder)
})
afterEach(() => rmSync(base, { recursive: true, force: true }))

const at = (name: string) => join(workspace, name)
const write = (name: string, text: string) => writeFileSync(at(name), text)
const read = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), 'utf8') : null)

/** A change from what the file holds now. */
function change(name: string, after: string | null): MaterializedChange {
  // The content and mode are read now, not at commit. A test that touches the file between the two
  // calls thus imitates somebody else's edit. A null before means that the file is to be created,
  // a null after that it is to be deleted.
  const exists = existsSync(at(name))
  return {
    path: at(name),
    before: exists ? readFileSync(at(name)) : null,
    after: after === null ? null : Buffer.from(after),
    mode: exists ? statSync(at(name)).mode : 0o600,
  }
}
/**
 * Reads the journal variable at each call, so a test that assigns a new ChangeJournal commits
 * through that one from then on.
 */
const commit = (...changes: MaterializedChange[]) => journal.commit(workspace, 'turn', 'call', changes)

const recordFile = (id: string) => join(folder, `${id}.json`)
const record = (id: string): ChangeSetRecord => JSON.parse(readFileSync(recordFile(id), 'utf8'))
/**
 * Rewrites the record behind the journal's back. Setting the state to committing or undoing leaves
 * the disk as a process that died in the middle would have left it.
 */
const alter = (id: string, changes: Partial<ChangeSetRecord>) =>
  writeFileSync(recordFile(id), JSON.stringify({ ...record(id), ...changes }))
/**
 * A fresh instance has nothing in memory, as after a restart, so it must work from the records
 * alone.
 */
const recover = () => new ChangeJournal(folder).recoverIncomplete()

test('a patch is written with every permission kept, and taken back once', async () => {
  write('run.sh', 'old')
  chmodSync(at('run.sh'), 0o755)
  write('gone.txt', 'gone')
  const { changeSetId, paths } = await commit(
    change('run.sh', 'new'),
    change('gone.txt', null),
    change('sub/added.txt', 'added'),
  )
  expect([read('run.sh'), read('gone.txt'), read('sub/added.txt')]).toEqual(['new', null, 'added'])
  // The mask drops the file type bits that stat returns along with the permissions. The replaced
  // script keeps 0o755, while the new file and the record are private to the user.
  const modes = [at('run.sh'), at('sub/added.txt'), recordFile(changeSetId)].map(
    path => statSync(path).mode & 0o777,
  )
  expect(modes).toEqual([0o755, 0o600, 0o600])

  const undone = { ok: true, paths, message: 'Restored 3 files.' }
  expect(await journal.undo(changeSetId, workspace)).toEqual(undone)
  expect([read('run.sh'), read('gone.txt'), read('sub/added.txt')]).toEqual(['old', 'gone', null])
  expect(statSync(at('run.sh')).mode & 0o777).toBe(0o755)
  const again = { ...undone, message: 'Those files were already restored.' }
  expect(await journal.undo(changeSetId, workspace)).toEqual(again)
  // A workspace other than the one committed to, and an id that is shaped like a path, are both
  // answered with a refusal instead of an exception.
  expect(await journal.undo(changeSetId, base)).toMatchObject({ ok: false, paths: [] })
  expect(await journal.undo('../../workspace/run', workspace)).toMatchObject({ ok: false, paths: [] })
})

test('a file that somebody changed meanwhile is never overwritten', async () => {
  write('a.txt', 'old')
  write('b.txt', 'old')
  const changes = [change('a.txt', 'new'), change('b.txt', 'new')]
  // Both snapshots say "old", so the commit finds b.txt different from its snapshot. Although
  // a.txt comes first and is unchanged, it must not keep the new text either.
  write('b.txt', 'edited')
  await expect(commit(...changes)).rejects.toThrow('b.txt changed before the patch could commit')
  expect([read('a.txt'), read('b.txt')]).toEqual(['old', 'edited'])

  // These snapshots are taken anew, so b.txt is recorded as "edited" before the patch. That is why
  // the undo at the end of the test brings back "edited" and not "old".
  const { changeSetId } = await commit(change('a.txt', 'new'), change('b.txt', 'new'))
  write('a.txt', 'edited')
  expect(await journal.undo(changeSetId, workspace)).toMatchObject({
    ok: false,
    message: 'Undo was refused because one or more files changed after Orvo wrote them.',
  })
  expect([read('a.txt'), read('b.txt')]).toEqual(['edited', 'new'])

  // An undo that was cut short goes on with what it can, and leaves the rest for another.
  alter(changeSetId, { state: 'undoing' })
  // A fresh undo refuses as a whole, but one already in the undoing state restores file by file.
  // Here b.txt goes back while a.txt, which holds neither recorded version, is reported as left
  // over. Once it holds "new" again, the next call restores just that file.
  expect(await journal.undo(changeSetId, workspace)).toMatchObject({ ok: false, paths: [at('a.txt')] })
  write('a.txt', 'new')
  expect(await journal.undo(changeSetId, workspace)).toMatchObject({ ok: true, paths: [at('a.txt')] })
  expect([read('a.txt'), read('b.txt')]).toEqual(['old', 'edited'])
})

test('a refused undo names the later edit that is in its way, unless somebody else has changed a file', async () => {
  for (const name of ['a.txt', 'b.txt']) write(name, 'old')
  const first = await commit(change('a.txt', 'new'), change('b.txt', 'new'))
  const later = [await commit(change('a.txt', 'newer')), await commit(change('a.txt', 'newest'))]
  const undo = async ({ changeSetId }: CommitResult) => (await journal.undo(changeSetId, workspace)).message
  // With a new instance, the later edits can be known only from their records on disk.
  journal = new ChangeJournal(folder)
  expect(await undo(first)).toBe('Undo the later edit of a.txt first. It may be in another task.')
  write('b.txt', 'edited')
  expect(await undo(first)).toContain('changed after Orvo wrote them')
  write('b.txt', 'new')
  // The newest goes first: "newest" becomes "newer", then "new". That is what the first edit
  // wrote, so it can be undone in its turn.
  for (const edit of later.reverse()) expect(await undo(edit)).toBe('Restored 1 file.')
  expect(await undo(first)).toBe('Restored 2 files.')
})

test('an edit that was half put back by hand can still be undone', async () => {
  write('a.txt', 'old')
  const { changeSetId } = await commit(change('a.txt', 'new'), change('added.txt', 'added'))
  // The file now is as it was before the edit, namely absent. Undo must accept this as already
  // restored and not as a foreign change.
  rmSync(at('added.txt'))
  expect(await journal.undo(changeSetId, workspace)).toMatchObject({ ok: true })
  expect([read('a.txt'), read('added.txt')]).toEqual(['old', null])
})

test('a patch that fails half-way leaves every file as it was', async () => {
  write('a.txt', 'old')
  await expect(commit(change('a.txt', 'new'), change('missing/b.txt', 'new'))).rejects.toThrow('ENOENT')
  expect(read('a.txt')).toBe('old')
  // The failed commit returned no id, so it is taken from the name of the only record in the
  // folder. The record stays, marked as rolled back, and such a set has nothing to undo.
  const [id = ''] = readdirSync(folder).map(name => name.replace('.json', ''))
  expect(await journal.undo(id, workspace)).toMatchObject({
    message: 'That change set cannot be undone from state rolled_back.',
  })
})

test('neither a link nor a swapped folder leads a write elsewhere', async () => {
  writeFileSync(join(base, 'outside'), 'outside')
  mkdirSync(at('.hidden'))
  // The snapshot is taken before the link exists, so it expects no file there. The write must
  // neither follow the link nor replace it.
  const throughLink = change('link', 'new')
  symlinkSync(join(base, 'outside'), at('link'))
  await expect(commit(throughLink)).rejects.toThrow('is not a regular file')

  const throughFolder = change('sub/a.txt', 'new')
  renameSync(at('sub'), at('moved'))
  // The first link leads to another folder inside the same workspace, the second out of it.
  // Staying inside the workspace is therefore not enough: the parent must still be the folder that
  // it was.
  for (const target of ['.hidden', base]) {
    symlinkSync(target, at('sub'))
    await expect(commit(throughFolder)).rejects.toThrow(/parent (changed|escaped)/)
    rmSync(at('sub'))
  }
  await expect(commit({ ...throughFolder, path: join(base, 'x') })).rejects.toThrow('outside the selected')
  expect(readFileSync(join(base, 'outside'), 'utf8')).toBe('outside')
  expect([readdirSync(at('.hidden')), existsSync(join(base, 'a.txt'))]).toEqual([[], false])
})

test('a restart takes back what was interrupted, but no newer work', async () => {
  for (const name of ['a.txt', 'b.txt', 'c.txt']) write(name, 'old')
  const changes = ['a.txt', 'b.txt', 'c.txt'].map(name => change(name, 'new'))
  const { changeSetId } = await commit(...changes)
  // The three files now stand for the three cases of an interrupted commit: a.txt still holds the
  // new text and is taken back, b.txt is already old and needs nothing, and c.txt has newer work
  // and is left. The set still ends as rolled back, so the second recovery finds nothing to do.
  write('b.txt', 'old')
  write('c.txt', 'edited')
  alter(changeSetId, { state: 'committing' })
  expect(await recover()).toBe(1)
  expect([read('a.txt'), read('b.txt'), read('c.txt')]).toEqual(['old', 'old', 'edited'])
  expect(record(changeSetId).state).toBe('rolled_back')
  expect(await recover()).toBe(0)
})

test('an interrupted undo is finished even when its folder has gone', async () => {
  write('sub/a.txt', 'old')
  const { changeSetId } = await commit(change('sub/a.txt', null))
  // The file's folder is gone but the workspace is there, so the undo has to make the folder again
  // before it can restore the file.
  rmSync(at('sub'), { recursive: true })
  alter(changeSetId, { state: 'undoing' })
  expect(await recover()).toBe(1)
  expect([read('sub/a.txt'), record(changeSetId).state]).toEqual(['old', 'undone'])
})

test('a workspace that is not there waits, and what lies in the way is left alone', async () => {
  write('sub/a.txt', 'old')
  const waiting = await commit(change('sub/a.txt', 'new'))
  const blocked = await commit(change('sub/a.txt', null))
  // One set belongs to a workspace that does not exist at present, as on a drive that is not
  // connected. It must stay in committing, so that a later start can still recover it.
  alter(waiting.changeSetId, { state: 'committing', workspace: join(base, 'unplugged') })
  alter(blocked.changeSetId, { state: 'undoing' })
  rmSync(at('sub'), { recursive: true })
  // A file now stands where the folder of a.txt would have to be. Recovery must not remove it to
  // make room.
  write('sub', 'a file now')
  // A record with a state but none of the other fields must not make the whole recovery fail.
  writeFileSync(recordFile('not-a-record'), '{"state":"undoing"}')
  expect(await recover()).toBe(1)
  expect([record(waiting.changeSetId).state, read('sub')]).toEqual(['committing', 'a file now'])
})

/** Nobody can write there until the returned function is called; root ignores a folder's mode. */
function makeReadOnly(path: string): () => void {
  // For root the immutable flag is set instead, which needs chattr and a file system that supports
  // it. Platforms without getuid take the chmod way. Mode 0o500 still allows listing and entering
  // the folder, so that only writes fail.
  const isRoot = process.getuid?.() === 0
  const set = (readOnly: boolean) =>
    isRoot
      ? execFileSync('chattr', [readOnly ? '+i' : '-i', path])
      : chmodSync(path, readOnly ? 0o500 : 0o700)
  set(true)
  return () => void set(false)
}

test('a folder that is closed to writing is told by the file that was wanted there', async () => {
  write('sub/a.txt', 'old')
  const makeWritable = makeReadOnly(at('sub'))
  try {
    // Deleting a file also needs write permission on its folder, so new content and a deletion
    // must give the same message.
    for (const after of ['new', null]) {
      const refusal = `the system does not let Orvo write ${at('sub/a.txt')}`
      await expect(commit(change('sub/a.txt', after))).rejects.toThrow(refusal)
    }
  } finally {
    // Needed even when an expectation fails, since otherwise the cleanup after the test could not
    // delete the folder.
    makeWritable()
  }
})

test('an undo that failed holds up only the edits of its workspace, and can be asked for again', async () => {
  write('sub/a.txt', 'old')
  const { changeSetId } = await commit(change('sub/a.txt', 'new'))
  const makeWritable = makeReadOnly(at('sub'))
  try {
    const stuck = `${at('sub/a.txt')} could not be restored`
    expect((await journal.undo(changeSetId, workspace)).message).toContain(stuck)
    // The failed undo is still unfinished, so a new edit in the same workspace is refused even
    // though it concerns another file. The commit below goes through because it names a different
    // workspace, although that folder contains this one.
    await expect(commit(change('b.txt', 'new'))).rejects.toThrow(stuck)
    await journal.commit(base, 'turn', 'call', [change('../elsewhere.txt', 'new')])
  } finally {
    makeWritable()
  }
  expect(await journal.undo(changeSetId, workspace)).toMatchObject({ ok: true })
  expect([read('sub/a.txt'), read('b.txt')]).toEqual(['old', null])
})

test('an unfinished undo never takes back a later edit that ends at the same content', async () => {
  write('a.txt', 'old')
  const { changeSetId } = await commit(change('a.txt', 'new'))
  write('a.txt', 'edited')
  alter(changeSetId, { state: 'undoing' })
  journal = new ChangeJournal(folder)
  // The file again holds exactly what the first edit wrote, so comparing contents alone would let
  // the recovery put "old" back over this commit. The unfinished undo must be settled before the
  // new edit is written.
  await commit(change('a.txt', 'new'))
  await recover()
  expect(read('a.txt')).toBe('new')
})

test('a file that has grown too large to read is newer work', async () => {
  write('a.txt', 'old')
  const { changeSetId } = await commit(change('a.txt', 'new'))
  // Three GiB is more than Node reads into a buffer with one readFile call, which fails beyond 2
  // GiB. Growing the file by truncation usually takes up no real disk space. Recovery must finish
  // the set and leave the file at this size.
  truncateSync(at('a.txt'), 3 * 1024 ** 3)
  alter(changeSetId, { state: 'undoing' })
  expect([await recover(), statSync(at('a.txt')).size]).toEqual([1, 3 * 1024 ** 3])
})

test('an undo does not make a workspace that is gone', async () => {
  write('a.txt', 'old')
  const { changeSetId } = await commit(change('a.txt', null))
  // Unlike a missing subfolder, a missing workspace is not made again: restoring a.txt there would
  // leave a stray folder with a single file at the old place.
  renameSync(workspace, join(base, 'moved'))
  const message = 'The folder workspace is not there, so nothing was undone.'
  expect(await journal.undo(changeSetId, workspace)).toMatchObject({ ok: false, message })
  expect(existsSync(workspace)).toBe(false)
})

test('only the newest change sets are kept, also of a workspace that is not edited any more', async () => {
  write('a.txt', '0')
  const ids: string[] = []
  for (let round = 1; round <= 3; round++) {
    ids.push((await commit(change('a.txt', `${round}`))).changeSetId)
  }
  // A creation time of 1 makes the record very old. Recovery finds no unfinished set and returns
  // 0, yet it removes this record, although there are only three.
  alter(ids[0] ?? '', { createdAt: 1 })
  expect(await recover()).toBe(0)
  expect(ids.map(id => existsSync(recordFile(id)))).toEqual([false, true, true])
  alter(ids[1] ?? '', { createdAt: 1 })
  journal = new ChangeJournal(folder)
  // A commit to another workspace also clears away the aged record of this one.
  await journal.commit(base, 'turn', 'call', [change('../elsewhere.txt', 'new')])
  expect(ids.map(id => existsSync(recordFile(id)))).toEqual([false, false, true])
  // Before the loop two records are left, one for each workspace. Twenty more commits make 21 for
  // this workspace, of which 20 are kept; with the one of the other workspace that gives 21 files.
  for (let round = 4; round <= 23; round++) await commit(change('a.txt', `${round}`))
  expect(readdirSync(folder)).toHaveLength(21)
})

test('a journal that cannot be read is no empty one: it may hold unfinished edits', async () => {
  // A plain file stands where the journal's folder should be, so listing it fails with ENOTDIR,
  // and the error must reach the caller. A folder that does not exist yet is different: nothing
  // was ever recorded there, so the result is 0.
  const unreadable = join(workspace, 'no folder')
  writeFileSync(unreadable, '')
  await expect(new ChangeJournal(unreadable).recoverIncomplete()).rejects.toThrow('ENOTDIR')
  expect(await new ChangeJournal(join(workspace, 'none yet')).recoverIncomplete()).toBe(0)
})
