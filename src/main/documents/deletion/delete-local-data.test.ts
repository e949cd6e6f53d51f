/*
 * Runs the deletion on real folders under a temporary root, with the system's temporary folder
 * replaced by one of the test's own. The first test fills two release channels and puts foreign
 * files beside them, then purges one channel after the other. The second checks who owns a scratch
 * folder.
 */
import {
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { PathResolver, prepareUserData } from '../../paths/index.ts'
import { deleteLocalData } from './delete-local-data.ts'

test('deletes what is ours, wherever it lies, and nothing else', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-purge-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const temporaryFolder = join(folder, 'tmp')
  // The first two carry a scratch prefix and must go. "orvo-other" shares no more than its
  // beginning with them and must stay.
  for (const name of ['orvo-sbx-1/deep', 'orvo-office-2', 'orvo-other', 'theirs']) {
    mkdirSync(join(temporaryFolder, name), { recursive: true })
  }
  const theirs = join(folder, 'theirs.txt')
  writeFileSync(theirs, 'x')

  const paths = new PathResolver(join(folder, 'Orvo'), 'stable')
  const beta = new PathResolver(join(folder, 'Orvo Beta'), 'beta')
  for (const made of [paths, beta]) await prepareUserData(made, made.root)
  for (const name of [
    'app.sqlite',
    'app.sqlite-wal',
    'secrets.json',
    'unheard-of',
    'pending-remote-deletion.json',
  ]) {
    // "unheard-of" belongs to no purge class, so it is the final sweep over the data folder that
    // has to find it.
    writeFileSync(join(paths.root, name), name)
  }
  // A link goes, what it leads to stays.
  symlinkSync(theirs, join(paths.workspace, 'link'))
  symlinkSync(join(temporaryFolder, 'theirs'), join(paths.root, 'link'))

  // The link inside the workspace is not counted, because it goes with its folder, and of the five
  // files written the pending marker stays.
  const outcome = await deleteLocalData(paths, { temporaryFolder })
  // Eight folders, four files, a link, the trees and two scratch folders.
  expect(outcome).toEqual({ removed: 16, failed: [], keptPendingMarker: true })
  expect(readdirSync(paths.root)).toEqual(['pending-remote-deletion.json'])
  expect(readdirSync(temporaryFolder)).toEqual(['orvo-other', 'theirs'])
  expect(existsSync(theirs)).toBe(true)
  expect(existsSync(paths.managedWorktrees)).toBe(false)
  expect(existsSync(beta.managedWorktrees)).toBe(true)

  expect(await deleteLocalData(beta, { temporaryFolder })).toMatchObject({ keptPendingMarker: false })
  // Both data folders are still there: a purge empties them but does not remove them.
  expect(readdirSync(folder).sort()).toEqual(['Orvo', 'Orvo Beta', 'theirs.txt', 'tmp'])
})

// Giving a folder to another user takes root. Where the platform has no getuid, the test is
// skipped as well.
test.runIf(process.getuid?.() === 0)('leaves what another user of the machine named like ours', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-purge-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const temporaryFolder = join(folder, 'tmp')
  for (const name of ['orvo-sbx-ours', 'orvo-sbx-theirs']) {
    mkdirSync(join(temporaryFolder, name), { recursive: true })
  }
  chownSync(join(temporaryFolder, 'orvo-sbx-theirs'), 1, 1)
  await deleteLocalData(new PathResolver(join(folder, 'Orvo'), 'stable'), { temporaryFolder })
  expect(readdirSync(temporaryFolder)).toEqual(['orvo-sbx-theirs'])
})
