/*
 * Checks how the supervisor starts a daemon, notices its end, waits, starts another and stops. The
 * processes are real, while setTimeout is fake, so a delay passes only when a test advances the
 * clock. Tests therefore mostly poll for a crash report first and advance second, because a
 * restart's timer must exist before it can run out. What the supervisor reports is gathered in
 * arrays, oldest first, and compared as a whole.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { AgentdClient } from '../../src/main/agent/agentd-client.ts'
import { buildAgentdEnv } from '../../src/main/agent/agentd-environment.ts'
import {
  type CrashReport,
  type ReadyReport,
  UtilityAgentdSupervisor,
} from '../../src/main/agent/agentd-supervisor.ts'
import { isRunning } from '../../src/node/process-groups.ts'
import { utilityHost } from '../../src/platform/node/utility.ts'
import { AGENTD } from '../harness/built-files.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-supervisor-'))
  // Only the supervisor's own waiting is skipped; the processes are real and take their time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true, force: true })
})

/** A supervisor over a daemon of the test's own making, or the built one, and all that it reports. */
function supervise(program: string = AGENTD) {
  // The built daemon runs from its own place. A test's program is written as .mjs, so that it can
  // use import statements.
  const modulePath = program === AGENTD ? AGENTD : join(folder, 'daemon.mjs')
  if (program !== AGENTD) writeFileSync(modulePath, program)
  const utility = utilityHost()
  // The spy still calls the real start, so it counts launches without preventing them.
  const launch = vi.spyOn(utility, 'start')
  const crashes: CrashReport[] = []
  const readies: ReadyReport[] = []
  const failures: string[] = []
  const pids: number[] = []
  const refuse = () => Promise.reject(new Error('not served'))
  const client = new AgentdClient({
    handlers: { 'audit/append': refuse, 'browser/requestTakeover': refuse },
    capabilities: {
      dynamicTools: false,
      approvals: 'none',
      fileWatch: false,
      modelProxy: false,
      guardian: false,
    },
  })
  const supervisor = new UtilityAgentdSupervisor({
    utility,
    modulePath,
    client,
    cwd: folder,
    env: buildAgentdEnv(process.env, { ORVO_ROLLOUTS_DIR: join(folder, 'rollouts') }),
    onStderr: () => {},
    // Each started process adds its pid, so the last entry is the latest daemon.
    log: ({ event, pid }) => event === 'agentd_started' && pids.push(pid as number),
    onCrash: report => void crashes.push(report),
    onRestartFailed: error => void failures.push((error as Error).message),
    onReady: async report => void readies.push(report),
  })
  // This also ends daemons that a failed test leaves behind.
  onTestFinished(() => utility.killAll())
  return { supervisor, client, launch, crashes, readies, failures, pids }
}

test('a killed daemon comes back, and the threads it was working on are named until they are resumed', async () => {
  const { supervisor, client, crashes, readies, pids } = supervise()
  await supervisor.start()
  expect(client.handshake).toMatchObject({ protocolVersion: '2.0' })
  // A start while the daemon runs launches nothing, so there is still one pid.
  await supervisor.start()
  expect(pids).toHaveLength(1)

  // Threads a and b are in the middle of a turn, while c has ended its own and must not be named
  // after the crash.
  supervisor.noteTurnStarted('a', 'turn-a')
  supervisor.noteTurnStarted('b', 'turn-b')
  supervisor.noteTurnStarted('c', 'turn-c')
  supervisor.noteTurnEnded('c')
  for (const resumed of ['a', 'b']) {
    // The first start has reported already, so this is 1 and then 2. Each round waits for that
    // many crashes and then for one more ready report.
    const started = readies.length
    // Stopped, so that it cannot answer before it is killed.
    process.kill(pids.at(-1) as number, 'SIGSTOP')
    // A request under way when the process dies has to be rejected, not left hanging.
    const waiting = client.request('policy/reload', {})
    supervisor.crash()
    await expect(waiting).rejects.toThrow('The agent runtime exited while work was in flight.')
    await expect.poll(() => crashes).toHaveLength(started)
    vi.advanceTimersByTime(250)
    await expect.poll(() => readies).toHaveLength(started + 1)
    supervisor.markResumed(resumed)
  }

  const interrupted = [
    { threadId: 'a', turnId: 'turn-a' },
    { threadId: 'b', turnId: 'turn-b' },
  ]
  // The second crash waits no longer than the first: the restart between them was good.
  expect(crashes).toEqual([
    { code: 137, interrupted, willRestart: true, restartInMs: 250 },
    { code: 137, interrupted: [], willRestart: true, restartInMs: 250 },
  ])
  // The interrupted turns belong to the life that just ended, so the second crash names none. The
  // threads to resume are kept across restarts until markResumed: a is marked after the first
  // restart, which leaves b for the second.
  expect(readies).toEqual([
    { restart: false, recoversStart: false, resumableThreadIds: [] },
    { restart: true, recoversStart: false, resumableThreadIds: ['a', 'b'] },
    { restart: true, recoversStart: false, resumableThreadIds: ['b'] },
  ])
  await supervisor.stop()
  expect(pids.filter(isRunning)).toEqual([])
  // A stop that was asked for does not count as a crash.
  expect(crashes).toHaveLength(2)
})

test('a daemon that never gets ready is given up after growing delays', async () => {
  const { supervisor, crashes, failures } = supervise('process.exit(3)')
  await expect(supervisor.start()).rejects.toThrow('The agent runtime exited while work was in flight.')
  for (let exits = 1; exits <= 8; exits++) {
    await expect.poll(() => crashes).toHaveLength(exits)
    // No delay is longer than 5000 ms, so this step ends any of them.
    vi.advanceTimersByTime(5000)
  }
  // The first start fails through its own promise, so just the eight restarts are reported here,
  // although there are nine exits.
  await expect.poll(() => failures).toHaveLength(8)
  // The delay doubles from 250 and is held at 5000, where 8000 would be next. The ninth exit has
  // no delay, as no restart follows it.
  expect(crashes.map(crash => crash.restartInMs)).toEqual([
    250,
    500,
    1000,
    2000,
    4000,
    5000,
    5000,
    5000,
    undefined,
  ])
  expect(crashes.at(-1)?.willRestart).toBe(false)
})

/** Answers the handshake only from its second life on. */
const SECOND_TRY = `
import { existsSync, writeFileSync } from 'node:fs'
if (!existsSync('tried')) {
  writeFileSync('tried', '')
  process.exit(1)
}
process.on('message', text => {
  for (const { id } of text.split('\\n').map(line => JSON.parse(line)))
    if (id) process.send(JSON.stringify({ jsonrpc: '2.0', id, result: { protocolVersion: '2.0' } }) + '\\n')
})
`

test('a restart that makes up for a failed start says so, once', async () => {
  // The first life leaves the file "tried" in the working folder and exits, and the next one finds
  // it and answers.
  const { supervisor, crashes, readies } = supervise(SECOND_TRY)
  await expect(supervisor.start()).rejects.toThrow()
  vi.advanceTimersByTime(250)
  await expect.poll(() => readies).toHaveLength(1)
  supervisor.crash()
  await expect.poll(() => crashes).toHaveLength(2)
  vi.advanceTimersByTime(250)
  await expect.poll(() => readies).toHaveLength(2)
  // The first restart follows a start that failed. The second follows a daemon that had been
  // ready, so it has nothing to recover.
  expect(readies).toEqual([
    { restart: true, recoversStart: true, resumableThreadIds: [] },
    { restart: true, recoversStart: false, resumableThreadIds: [] },
  ])
})

test('a daemon that does not answer is killed, and followed by another', async () => {
  const { supervisor, client, crashes } = supervise("process.on('message', () => {})")
  // The expectation is attached before the clock moves, so the rejection finds a handler waiting
  // and is not reported as unhandled.
  const failed = expect(supervisor.start()).rejects.toThrow('agentd did not answer initialize in time')
  // The wait for an answer has to be running before time is advanced, or the 30 seconds would pass
  // without effect.
  await expect.poll(() => client.connected).toBe(true)
  vi.advanceTimersByTime(30_000)
  await failed
  await expect.poll(() => crashes).toMatchObject([{ willRestart: true }])
})

test('a start takes the place of a restart that still waits', async () => {
  const { supervisor, launch, crashes, readies } = supervise()
  await supervisor.start()
  supervisor.crash()
  await expect.poll(() => crashes).toHaveLength(1)
  // Both calls share one launch, the second in all. The 5000 ms after it would let a leftover
  // restart timer fire and show up as a third.
  await Promise.all([supervisor.start(), supervisor.start()])
  await vi.advanceTimersByTimeAsync(5000)
  expect(readies.map(ready => ready.restart)).toEqual([false, false])
  expect(launch).toHaveBeenCalledTimes(2)

  supervisor.crash()
  await expect.poll(() => crashes).toHaveLength(2)
  // A stop likewise cancels the waiting restart, so the count stays at two.
  await supervisor.stop()
  await vi.advanceTimersByTimeAsync(5000)
  expect(launch).toHaveBeenCalledTimes(2)
})

test('a daemon that ignores its end is killed', async () => {
  // With the condition turned to false the program never exits by itself. It answers every request
  // that has an id, a shutdown too, but does nothing about it.
  const deaf = SECOND_TRY.replace("!existsSync('tried')", 'false')
  const { supervisor, pids } = supervise(deaf)
  await supervisor.start()
  const stopped = supervisor.stop()
  // The supervisor's patience runs on the fake clock, so time is moved on until the process is
  // really gone. The async form lets promises go on between the steps.
  while (pids.some(isRunning)) await vi.advanceTimersByTimeAsync(100)
  await stopped
})
