/*
 * Runs an editor script as a process of its own in a sandbox, where a small tmpfs holds the
 * journal while the workspace stays on the ordinary disk. The first patch runs out of room, the
 * repeated one has enough, and then a second journal on the same folder does its recovery. The
 * printed line tells how the first patch failed and whether the repeated one still stands.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { expect, test } from 'vitest'
import { BWRAP } from '../../node/sandbox/linux/masks.ts'

/** The disk has room for the record of a patch, but not for the second copy that replaces it. */
const EDITOR = `
  import { readFileSync, rmSync, writeFileSync } from 'node:fs'
  import { ChangeJournal } from './change-journal.ts'
  const [workspace, disk] = process.argv.slice(2)
  const path = workspace + '/a.txt'
  const after = Buffer.alloc(300_000, 'n')
  const journal = new ChangeJournal(disk + '/journal')
  const patch = () =>
    journal.commit(workspace, 'turn', 'call', [{ path, before: readFileSync(path), after, mode: 0o600 }])
  writeFileSync(path, 'old')
  writeFileSync(disk + '/ballast', Buffer.alloc(1_700_000))
  const failure = await patch().catch(error => error.code)
  rmSync(disk + '/ballast')
  await patch()
  await new ChangeJournal(disk + '/journal').recoverIncomplete()
  console.log(failure, readFileSync(path).equals(after))`

test.runIf(process.platform === 'linux')(
  'a patch that failed on a full disk does not take back its repetition at the next start',
  () => {
    const base = mkdtempSync(join(tmpdir(), 'orvo-full-'))
    try {
      const editor = join(base, 'editor.mjs')
      const workspace = join(base, 'workspace')
      const disk = join(base, 'disk')
      for (const folder of [workspace, disk]) mkdirSync(folder)
      buildSync({
        stdin: { contents: EDITOR, resolveDir: import.meta.dirname },
        outfile: editor,
        bundle: true,
        platform: 'node',
        format: 'esm',
      })
      // The 300,000 new bytes take 400,000 characters of base64 in the record. Beside the ballast
      // of 1,700,000 bytes at most 700,000 are left, so one record fits but not two.
      const smallDisk = ['--dev-bind', '/', '/', '--size', '2400000', '--tmpfs', disk]
      const output = execFileSync(BWRAP, [...smallDisk, process.execPath, editor, workspace, disk])
      expect(output.toString()).toBe('ENOSPC true\n')
    } finally {
      rmSync(base, { recursive: true, force: true })
    }
  },
)
