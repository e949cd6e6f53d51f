import { spawnSync } from 'node:child_process'
import { cpSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { REPOSITORY } from '../harness/built-files.ts'
import { tempFolder } from '../harness/temp-folder.ts'

/** A clone in which nothing was installed or built. */
function clone(): string {
  const folder = tempFolder()
  for (const name of ['package.json', 'package-lock.json', 'vite.config.ts', 'scripts', 'src']) {
    cpSync(join(REPOSITORY, name), join(folder, name), { recursive: true })
  }
  return folder
}

test('a build that a full disk cut short is made again', () => {
  const cwd = clone()
  symlinkSync(join(REPOSITORY, 'node_modules'), join(cwd, 'node_modules'))
  // A limit on the size of a file cuts off what is written, as a full disk does.
  const build = (limit: string) =>
    spawnSync('sh', ['-c', `ulimit -f ${limit} && exec "$0" scripts/build.mjs`, process.execPath], { cwd })
  const parses = () => spawnSync(process.execPath, ['--check', 'dist/main/index.js'], { cwd }).status === 0

  expect([build('100').status, parses()]).toEqual([1, false])
  expect([build('unlimited').status, parses()]).toEqual([0, true])
})
