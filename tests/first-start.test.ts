/*
 * Starts the built application as real processes and checks what runs during its life and after
 * its end. The process table from `ps` is the only witness: `startedBy` walks it from the
 * application's pid downwards, and `stillRunning` later looks for the same pids again. The list
 * must be taken while the application lives, because orphans get another parent and can no longer
 * be found through it.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { childEnvironment } from '../src/node/child-environment.ts'
import { untilReady } from './harness/interface.ts'
import { startOrvo } from './harness/orvo.ts'

const REPOSITORY = join(import.meta.dirname, '..')

interface Process {
  pid: number
  parent: number
  command: string
}

function runningProcesses(): Process[] {
  const table = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,stat=,command='], { encoding: 'utf8' })
  return table.split('\n').flatMap((line): Process[] => {
    // A line that does not fit the pattern, such as the empty one at the end, gives no `command`
    // and is dropped.
    const [, pid, parent, state, command] = /^\s*(\d+)\s+(\d+)\s+(\S+)\s+(.*)$/.exec(line) ?? []
    // Some containers never clear away the dead.
    return !command || state?.startsWith('Z') ? [] : [{ pid: Number(pid), parent: Number(parent), command }]
  })
}

/** Everything that a process has started, and what that has started in turn. */
function startedBy(parent: number, running = runningProcesses()): Process[] {
  // The whole walk uses one snapshot of the table, so `ps` runs once and the levels agree with one
  // another.
  return running
    .filter(process => process.parent === parent)
    .flatMap(child => [child, ...startedBy(child.pid, running)])
}

const daemonsOf = (pid: number) =>
  startedBy(pid).filter(({ command }) => command.startsWith('Orvo Agent Runtime'))

const stillRunning = (processes: Process[]) => {
  const running = new Set(runningProcesses().map(({ pid }) => pid))
  return processes.filter(({ pid }) => running.has(pid))
}

test('a killed daemon comes back, and a quit leaves nothing running', async () => {
  const orvo = await startOrvo()
  onTestFinished(orvo.end)
  await untilReady(orvo.page)

  const daemons = daemonsOf(orvo.pid)
  expect(daemons).toHaveLength(1)
  for (const { pid } of daemons) process.kill(pid, 'SIGKILL')
  // Waits for a pid other than the killed one, since the old daemon may still be listed for a
  // moment.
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
  const started = startedBy(orvo.pid)
  // Without this check an empty list would let the last expectation pass with nothing tested.
  expect(started.length).toBeGreaterThan(2)
  process.kill(orvo.pid, 'SIGKILL')
  await expect.poll(() => stillRunning(started)).toEqual([])
})

test.each([
  ['a data folder inside the application', { ORVO_USER_DATA: join(REPOSITORY, 'dist/data') }, 'not safe'],
  ['no web engine', { ORVO_BROWSER: '/nowhere/chromium' }, 'No Chromium or Chrome was found.'],
])('with %s it says so and ends', (_case, env: Record<string, string>, sentence) => {
  const home = mkdtempSync(join(tmpdir(), 'orvo-home-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const { status, stderr } = spawnSync(process.execPath, [join(REPOSITORY, 'dist/main/index.js')], {
    env: { ...childEnvironment(), HOME: home, ORVO_E2E_WINDOW_MODE: 'hidden', ...env },
    encoding: 'utf8',
    timeout: 30_000,
  })
  expect(stderr).toContain(sentence)
  // If the time limit ends the process, the status is `null`, so a start that hangs fails here
  // too.
  expect(status).toBe(1)
  if (env.ORVO_USER_DATA) expect(existsSync(env.ORVO_USER_DATA)).toBe(false)
})
