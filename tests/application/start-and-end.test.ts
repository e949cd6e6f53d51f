/*
 * Runs the application as a process of its own on a data folder and checks how it starts, how a
 * second start behaves beside it, and how it ends. startOrvo is awaited and gives a page to talk
 * to, while launchOrvo returns at once and leaves the waiting to the test. What happened is read
 * from the page, the files under the home folder, the log and the exit code. Log and settings are
 * written in the application's own time, so they are polled rather than read once.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { buildPackaged } from '../harness/built-files.ts'
import { launchOrvo, startOrvo, successorIn } from '../harness/orvo.ts'
import { untilReady } from '../harness/page/interface.ts'
import { childrenOf, daemonsOf } from '../harness/processes.ts'
import { tempFolder } from '../harness/temp-folder.ts'

test('it opens where the person left it and at the place that a link names', async () => {
  const home = tempFolder()
  const settings = join(home, 'data/settings.json')
  mkdirSync(join(home, 'data'))
  // Read afresh at each call, because the poll at the end waits for the application to rewrite the
  // file.
  const storedWindow = () => JSON.parse(readFileSync(settings, 'utf8')).window
  writeFileSync(settings, JSON.stringify({ window: { width: 1000, height: 700, x: 30, y: 20 } }))
  // Two links are given at once: the first must be followed, the second, with its query, must only
  // leave a rejection in the log.
  const orvo = await startOrvo({ home, args: ['orvo://settings/models', 'orvo://settings?then=https://x'] })
  onTestFinished(orvo.end)

  const led = await orvo.page.evaluate('new Promise(resolve => api.app.onNavigate(resolve))')
  expect(led).toEqual({ path: '/settings/models' })
  // Not printed when it came before the log was open.
  await expect
    .poll(() => readFileSync(join(home, 'data/logs/main.log'), 'utf8'))
    .toContain('deep_link.rejected')

  expect(await orvo.page.evaluate('[outerWidth, outerHeight, screenX, screenY]')).toEqual([1000, 700, 30, 20])
  const session = await orvo.page.context().newCDPSession(orvo.page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  // Only the size is changed. That x and y are still 30 and 20 afterwards shows that the stored
  // place is kept with the new size.
  await session.send('Browser.setWindowBounds', { windowId, bounds: { width: 1100, height: 750 } })
  await expect.poll(storedWindow).toMatchObject({ width: 1100, height: 750, x: 30, y: 20 })
})

test('a second start of an installed application hands its link to the first and ends', async () => {
  const home = tempFolder()
  const program = tempFolder()
  buildPackaged(program)
  // The flag "a+" creates a missing file, so a poll that comes before the first log line reads an
  // empty text instead of throwing. It does not create the folder, which is therefore made first.
  const log = () => readFileSync(join(home, 'data/logs/main.log'), { encoding: 'utf8', flag: 'a+' })
  mkdirSync(join(home, 'data/logs'), { recursive: true })
  const first = launchOrvo({ home, program })
  onTestFinished(first.end)
  // The second start must find a first one that is ready, or it would not be settled which of the
  // two takes the link.
  await expect.poll(log).toContain('"phase":"ready"')

  const second = launchOrvo({ home, program, args: ['orvo://conversation/1'] })
  onTestFinished(second.end)
  expect(await second.exited).toBe(0)
  await expect.poll(log).toMatch(/second_instance.*\n.*received.*\/conversation\/1/)

  // What is installed opens neither its files nor a debugger to other users.
  for (const { pid } of [first, ...daemonsOf(first.pid)]) process.kill(pid, 'SIGUSR1')
  // On SIGUSR1 Node by default opens its inspector and prints "Debugger listening on", which is
  // why both outputs are searched for that word below.
  expect(await first.quit()).toBe(0)
  const daemonLog = readFileSync(join(home, 'data/logs/agentd.log'), { encoding: 'utf8', flag: 'a+' })
  expect(first.printed() + daemonLog).not.toContain('Debugger')
  // The mask drops the bits for the file type: 0o40700 becomes 0o700, which is access for the
  // owner alone.
  expect(statSync(first.root).mode & 0o777).toBe(0o700)
  // The comparison includes the order: windows close first, and the logs last, so that the steps
  // before them can still be recorded.
  const steps = [...log().matchAll(/"step":"([\w-]+)"/g)].map(([, step]) => step)
  expect(steps).toEqual(['windows', 'agent-runtime', 'ipc', 'protocol', 'settings', 'database', 'logs'])
})

test('a second start from source, on this machine or another, says that it is one and touches nothing', async () => {
  const home = tempFolder()
  const first = await startOrvo({ home })
  onTestFinished(first.end)
  // A file that the first one might be working with. A second start that cleaned up the runtime
  // folder would delete it.
  const working = join(first.root, 'runtime/of-the-first')
  writeFileSync(working, '')
  // Chromium's lock is a symbolic link whose target names a host and a process. With "elsewhere-1"
  // the profile seems to be held by another machine. The old link has to go first, since
  // symlinkSync fails on a path that exists.
  const engineLock = join(first.root, 'Partitions/orvo-app/SingletonLock')
  rmSync(engineLock)
  symlinkSync('elsewhere-1', engineLock)

  const second = launchOrvo({ home })
  onTestFinished(second.end)
  const box = await second.pageAt('https://orvo/')
  await box.getByText('Another Orvo is running on this data folder.').waitFor()
  expect(existsSync(working)).toBe(true)
})

/** As the interface does it for a person who wants all their data gone. */
const purge = (page: Page) =>
  page.evaluate(
    "api.procedures.send({ kind: 'op', id: -1, type: 'mutation', path: 'data.purgeAll', input: null })",
  )

test('a purge leaves nothing of before, and starts anew', async () => {
  const home = tempFolder()
  const orvo = await startOrvo({ home })
  onTestFinished(orvo.end)
  await untilReady(orvo.page)
  // One trace in the web engine's storage and one in the data folder, as a purge has to reach
  // both.
  await orvo.page.evaluate("localStorage.mine = 'x'")
  writeFileSync(join(orvo.root, 'mine'), 'x')
  await purge(orvo.page)
  expect(await orvo.exited).toBe(0)

  // The purged process has ended by now, so this is another one, started on the same home without
  // the test launching it.
  const { page, end } = await successorIn(home)
  onTestFinished(end)
  await untilReady(page)
  expect(await page.evaluate('localStorage.mine')).toBeUndefined()
  expect(readdirSync(orvo.root)).not.toContain('mine')
})

test('a quit during a purge waits until all is deleted, and is then obeyed', async () => {
  const home = tempFolder()
  // The home folder is passed as an argument so that it stands in the command line, where the
  // search through the processes at the end can find it.
  const orvo = await startOrvo({ home, args: [home] })
  await untilReady(orvo.page)
  await purge(orvo.page)
  // Without this wait the quit could come before the purge, and the test would show an ordinary
  // end.
  await expect.poll(orvo.printed).toContain('purge.began')
  expect(await orvo.quit()).toBe(0)
  expect(readdirSync(orvo.root)).toEqual([])
  // "ww" keeps ps from cutting long command lines, which could hide the path. A successor started
  // after the purge would show up here.
  expect(execFileSync('ps', ['-Aww', '-o', 'command='], { encoding: 'utf8' })).not.toContain(home)
})

test('a daemon and a web engine that hang cannot keep the application from ending', async () => {
  const orvo = await startOrvo()
  onTestFinished(orvo.end)
  await untilReady(orvo.page)
  // Not every child: the check for LibreOffice may be running, and frozen with its orphan guard it would stay for ever.
  const engines = childrenOf(orvo.pid).filter(({ command }) => command.includes('--remote-debugging-pipe'))
  const hanging = [...daemonsOf(orvo.pid), ...engines]
  // Makes sure that something is really frozen: with a filter that matches nothing, the quit below
  // would succeed and prove nothing.
  expect(hanging).toHaveLength(2)
  // SIGSTOP can be neither caught nor ignored, so these processes cannot answer a request to end.
  for (const { pid } of hanging) process.kill(pid, 'SIGSTOP')
  expect(await orvo.quit()).toBe(0)
})
