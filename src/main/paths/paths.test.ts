/*
 * Checks how the data folder is chosen, judged, prepared and recognised as foreign. Choosing and
 * judging work on path strings alone, while the other tests build real folders under the system's
 * temporary directory and remove them afterwards.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import {
  classifyUserDataLocation,
  isForeignFolder,
  PathResolver,
  prepareUserData,
  resolveChannel,
  resolveUserData,
} from './index.ts'

// The suffix is added even to a name that already ends in it, hence "Orvo Dev Dev". An unknown
// channel falls back to the packaged default, and a blank override counts as none.
test.each([
  [{}, true, 'Orvo', '/data/Orvo'],
  [{}, false, 'Orvo Dev', '/data/Orvo Dev Dev'],
  [{ ORVO_CHANNEL: ' Canary ' }, true, 'Orvo', '/data/Orvo Canary'],
  [{ ORVO_CHANNEL: 'nightly', ORVO_USER_DATA: '  ' }, true, 'Orvo', '/data/Orvo'],
  [{ ORVO_USER_DATA: 'here' }, true, 'Orvo', resolve('here')],
])('with %j, packaged %s, "%s" keeps its data in %s', (env, packaged, name, root) => {
  expect(resolveUserData(env, resolveChannel(env, packaged), name, '/data')).toBe(root)
})

// A separator is appended before comparing: "/code/orvo-data/" does not start with "/code/orvo/",
// while a path that ends in "Dropbox" still matches "/dropbox/".
test.each([
  ['/Users/a/Library/Application Support/Orvo', 'accepted'],
  ['/Users/a/apple/Orvo', 'accepted'],
  ['/code/orvo-data', 'accepted'],
  ['/code/orvo/data', 'inside-app-bundle'],
  ['/Applications/Other.APP/data', 'inside-app-bundle'],
  ['/Users/a/Library/Mobile Documents/x', 'file-sync-folder'],
  ['/Users/a/Dropbox', 'file-sync-folder'],
])('%s is %s', (dir, verdict) => {
  const found = classifyUserDataLocation(dir, '/code/orvo')
  expect(found.accepted ? 'accepted' : found.reason).toBe(verdict)
})

test('every start finds its folders, and nothing of the last launch', async () => {
  const parent = mkdtempSync(join(tmpdir(), 'orvo-paths-'))
  try {
    const paths = new PathResolver(join(parent, 'Orvo'), 'stable')
    await prepareUserData(paths, paths.root)
    const [stale, kept] = [join(paths.runtimeDir, 'socket'), join(paths.artifactReveals, 'edited.txt')]
    writeFileSync(stale, '')
    writeFileSync(kept, '')
    await prepareUserData(paths, paths.root)
    // The mask drops the file type bits and leaves the permissions.
    expect([existsSync(stale), existsSync(kept), statSync(paths.runtimeDir).mode & 0o777]).toEqual([
      false,
      true,
      0o700,
    ])
    expect(existsSync(join(parent, 'Orvo Managed Worktrees', 'stable'))).toBe(true)
    // The shell's root differs from the resolver's here, which is refused before any folder is
    // touched.
    await expect(prepareUserData(paths, parent)).rejects.toThrow('disagreement')
  } finally {
    rmSync(parent, { recursive: true, force: true })
  }
})

// "Partitions" is a sign of earlier use, so the unknown "thesis" beside it does not matter.
// Without such a sign, one unknown name is enough. Managed folders are compared by full path, so
// an equal last name does not count.
test.each([
  [['logs', 'runtime', '.DS_Store'], false],
  [['Partitions', 'thesis'], false],
  [['runtime', 'thesis'], true],
  // Named like the data folder itself, and like the channel's folder of worktrees beside it.
  [['code'], true],
  [['dev'], true],
])('a data folder that holds %j is foreign: %s', (entries, isForeign) => {
  const base = mkdtempSync(join(tmpdir(), 'orvo-paths-'))
  onTestFinished(() => rmSync(base, { recursive: true }))
  for (const name of entries) mkdirSync(join(base, 'code', name), { recursive: true })
  expect(isForeignFolder(new PathResolver(join(base, 'code'), 'dev'))).toBe(isForeign)
})
