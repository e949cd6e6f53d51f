/*
 * Checks which processes outlive the application, and how a start that cannot go on ends. The
 * first two tests list the processes under a running application, end it by a quit or by SIGKILL,
 * then ask whether those same processes still run. The refused starts run the built main script
 * directly and are judged by stderr, exit code and disk.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { childEnvironment } from '../../src/node/child-environment.ts'
import { MAIN, REPOSITORY } from '../harness/built-files.ts'
import { startOrvo } from '../harness/orvo.ts'
import { untilReady } from '../harness/page/interface.ts'
import { daemonsOf, startedBy, stillRunning } from '../harness/processes.ts'
import { tempFolder } from '../harness/temp-folder.ts'

test('a killed daemon comes back, and a quit leaves nothing running', async () => {
  const orvo = await startOrvo()
  onTestFinished(orvo.end)
  await untilReady(orvo.page)

  const daemons = daemonsOf(orvo.pid)
  expect(daemons).toHaveLength(1)
  for (const { pid } of daemons) process.kill(pid, 'SIGKILL')
  // The poll asks for a pid other than the killed one, since a dead daemon may still be listed for
  // a moment.
  await expect.poll(() => daemonsOf(orvo.pid).some(({ pid }) => pid !== daemons[0]?.pid)).toBe(true)
  await untilReady(orvo.page)
  expect(daemonsOf(orvo.pid)).toHaveLength(1)

  const started = startedBy(orvo.pid)
  expect(await orvo.quit()).toBe(0)
  expect(stillRunning(started)).toEqual([])
})

test('nothing stays behind when the application is killed', async () => {
  const orvo = await startOrvo()
  onTestFinished(orvo.end)
  await untilReady(orvo.page)
  // Listed while the application still runs, as the check after its end goes by these entries.
  const started = startedBy(orvo.pid)
  expect(started.length).toBeGreaterThan(2)
  process.kill(orvo.pid, 'SIGKILL')
  await expect.poll(() => stillRunning(started)).toEqual([])
})

test.each([
  ['a data folder inside the application', { ORVO_USER_DATA: join(REPOSITORY, 'dist/data') }, 'not safe'],
  ['no web engine', { ORVO_BROWSER: '/nowhere/chromium' }, 'No Chromium or Chrome was found'],
])('with %s it says so and ends', (_case, env: Record<string, string>, sentence) => {
  const home = tempFolder()
  const { status, stderr } = spawnSync(process.execPath, [MAIN], {
    env: { ...childEnvironment(), HOME: home, ORVO_E2E_WINDOW_MODE: 'hidden', ...env },
    encoding: 'utf8',
    timeout: 60_000,
  })
  expect(stderr).toContain(sentence)
  expect(status).toBe(1)
  // The refused folder must not have been created by the attempt.
  if (env.ORVO_USER_DATA) expect(existsSync(env.ORVO_USER_DATA)).toBe(false)
})
