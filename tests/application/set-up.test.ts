import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { REPOSITORY } from '../harness/built-files.ts'
import { isRunning } from '../harness/processes.ts'
import { tempFolder } from '../harness/temp-folder.ts'

/** A clone in which nothing was installed or built. */
function clone(): string {
  const folder = tempFolder()
  const settings = [
    'package.json',
    'package-lock.json',
    'tsconfig.json',
    'tsconfig.page.json',
    'vite.config.ts',
  ]
  for (const name of [...settings, 'scripts', 'src']) {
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

/** The same with a stand-in for npm, and the environment in which it is found. */
function cloneWithNpm(script: string) {
  const cwd = clone()
  const bin = join(cwd, 'bin')
  mkdirSync(bin)
  for (const tool of ['make', 'g++', 'python3']) writeFileSync(join(bin, tool), '', { mode: 0o755 })
  writeFileSync(join(bin, 'npm'), `#!/bin/sh\n${script}`, { mode: 0o755 })
  return { cwd, env: { ...process.env, PATH: `${bin}:${process.env.PATH}` } }
}

test.runIf(process.platform === 'linux')('packages can be installed into a mounted volume', () => {
  const { cwd, env } = cloneWithNpm('echo "npm found: $(ls node_modules)"; exit 1')
  const volume = ['--dev-bind', '/', '/', '--tmpfs', join(cwd, 'node_modules')]
  const start = spawnSync('/usr/bin/bwrap', [...volume, process.execPath, 'scripts/start.mjs'], { cwd, env })
  expect(`${start.stdout}`).toMatch(/found: \n/)
})

test('an interrupted installation ends at once, and the next one begins anew', async () => {
  // The true one, too, first finishes its downloads, and is killed at any point: here as it writes its record.
  const { cwd, env } = cloneWithNpm(`
trap '' INT TERM HUP
echo "npm $$ found: $(ls node_modules)"
mkdir -p node_modules/half-unpacked
printf '{"packages":' > node_modules/.package-lock.json
while [ -d node_modules ]; do sleep 1; done`)

  for (const signal of ['SIGINT', 'SIGHUP'] as const) {
    const start = spawn(process.execPath, ['scripts/start.mjs'], {
      cwd,
      env,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    let printed = ''
    start.stdout.setEncoding('utf8').on('data', text => {
      printed += text
    })
    await expect.poll(() => printed).toMatch(/found: \n/)
    start.kill(signal)
    expect(await once(start, 'exit')).toEqual([null, signal])
    await expect.poll(() => isRunning(Number(/npm (\d+)/.exec(printed)?.[1]))).toBe(false)
  }
})
