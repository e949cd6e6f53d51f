/*
 * Races reads and writes through a folder against a child process that keeps renaming that folder,
 * a link and a pipe into each other's place. Everything happens on real files in a temporary
 * folder, as only the system's own timing can show the gap between check and use.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  closeSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { writeVersion } from '../../agentd/editing/target-files.ts'
import { PathGuard } from './path-guard.ts'

/** Puts a link or a pipe in the folder's place and the folder back, as often as it can. */
const EXCHANGE = `
  const { renameSync } = require('node:fs')
  const turn = ['link', 'pipe'].flatMap(other =>
    [['sub', 'away'], [other, 'sub'], ['sub', other], ['away', 'sub']])
  process.stdout.write('begun')
  for (;;) for (const [from, to] of turn) renameSync(from, to)`

test('a folder that keeps turning into a link or a pipe leads no read or write outside and holds none up', async () => {
  const base = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-exchange-')))
  const [workspace, outside] = [join(base, 'workspace'), join(base, 'outside')]
  for (const folder of [join(workspace, 'sub'), outside]) {
    mkdirSync(folder, { recursive: true })
    // Each file holds the path of its own folder, so the text that a read returns tells which of
    // the two it reached.
    writeFileSync(join(folder, 'a'), folder)
  }
  symlinkSync(outside, join(workspace, 'link'))
  execFileSync('mkfifo', [join(workspace, 'pipe')])
  const command = spawn(process.execPath, ['-e', EXCHANGE], { cwd: workspace })
  // The child loops until it is killed, and its exit is awaited so that no rename comes in the way
  // of the removal.
  onTestFinished(async () => {
    command.kill()
    await once(command, 'exit')
    rmSync(base, { recursive: true, force: true })
  })
  // Without this wait, the first rounds could run before anything is being exchanged.
  await once(command.stdout, 'data')

  const guard = new PathGuard({ writableRoots: [workspace], readDenylist: [] })
  const read = async () => {
    const { handle } = await guard.openRead('sub/a', workspace)
    const text = readFileSync(handle, 'utf8')
    closeSync(handle)
    return text
  }
  // A read that followed the link would add the path of `outside` as a third entry.
  const seen = new Set<string>()
  // On a busy machine it takes some rounds more until both have been seen.
  for (let round = 0; round < 3000 || seen.size < 2; round++) seen.add(await read().catch(() => 'refused'))
  expect(seen).toEqual(new Set(['refused', join(workspace, 'sub')]))

  const path = join(workspace, 'sub/new')
  // Counts the writes that succeed: if all failed, the last check would prove nothing.
  let written = 0
  // Nor does the folder always stay for a whole write.
  for (let round = 0; round < 500 || written < 20; round++) {
    const write = writeVersion(path, Buffer.from('new'), 0o600, workspace)
    written += await write.then(
      () => 1,
      () => 0,
    )
  }
  expect(readdirSync(outside)).toEqual(['a'])
})
