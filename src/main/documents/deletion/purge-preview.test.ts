/*
 * Measures a small data folder whose file sizes are the lengths of the strings written, so each
 * expected number can be counted by hand.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { PathResolver } from '../../paths/index.ts'
import { scratchFolder } from '../scratch-folder.fixture.ts'
import { purgePreview } from './purge-preview.ts'

test('measures each class, a folder with two names once, and nothing behind a link inside', async () => {
  const { root, write } = scratchFolder()
  write('data/app.sqlite-wal', '1')
  write('data/rollouts/a.jsonl', '12')
  write('data/workspace/deep/er/a', '1234')
  // Following this link would add nine bytes and turn the workspace's 4 into 13.
  symlinkSync(write('outside', '123456789'), join(root, 'data/workspace/link'))
  write('data/Partitions/a/Cookies', '12345')
  // A second name for the same folder: its five bytes must count once under "browser".
  symlinkSync('Partitions', join(root, 'data/Cache'))

  const { classes, totalBytes } = await purgePreview(new PathResolver(join(root, 'data'), 'dev'))
  expect(classes.map(({ id, bytes }) => `${id} ${bytes}`).join(', ')).toBe(
    'tasks 3, files 0, workspace 4, worktrees 0, browser 5, backups 0, logs 0, credentials 0',
  )
  expect(totalBytes).toBe(12)
})
