/*
 * Starts real shell commands through runProcess and checks how a run ends: by exit, by abort, or
 * by a callback that throws. The runs share one temporary folder, which holds both the pipes and
 * the journal of process groups. The last test checks instead which descriptors a started program
 * inherits.
 */
import { execFileSync } from 'node:child_process'
import { closeSync, mkdtempSync, openSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { ProcessGroupRegistry } from '../../../node/process-groups.ts'
import { makeOutputPipes } from './output-pipes.ts'
import { type RunOptions, runProcess } from './run-process.ts'

let folder: string
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-run-'))
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/**
 * The pipes are made anew for each run, because opening them removes their names from the folder.
 */
async function run(command: string, options: Partial<RunOptions>) {
  await makeOutputPipes(folder)
  return runProcess(
    { file: '/bin/sh', args: ['-c', command], cwd: folder, env: { PATH: '/usr/bin:/bin' }, scratch: folder },
    { threadId: 'thread', timeoutMs: 10_000, ...options },
    new ProcessGroupRegistry(folder),
  )
}

test('on a Mac, output comes through pipes of Node itself', async () => {
  // Making and opening the pipes both ask for the platform, so the mock must stand before the run;
  // no named pipe is made then and spawn gets 'pipe'.
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  onTestFinished(() => platform.mockRestore())
  const result = await run('echo out; echo err >&2; exit 3', {})
  expect(result).toMatchObject({ exitCode: 3, stdoutTail: 'out\n', stderrTail: 'err\n' })
})

test('a process that left the group and holds the output does not hold up the end', async () => {
  const controller = new AbortController()
  // A Mac has no `setsid`.
  const leaving = `perl -e 'setpgrp; exec @ARGV' sh -c 'echo $$; exec sleep 600'`
  // The first output is the number of the process that left, and it triggers the abort. SIGTERM
  // ends the shell, but the output closes only when runProcess lets go of it, 1250 ms later.
  const result = await run(`${leaving} & sleep 600`, {
    timeoutMs: 600_000,
    signal: controller.signal,
    onStdout: () => controller.abort(),
  })
  expect(result).toMatchObject({ interrupted: true, exitCode: null, signal: 'SIGTERM' })
  // Nothing confines this one. Without a number, 0 would stand for the tests themselves.
  expect(result.stdoutTail).toMatch(/^\d+\n$/)
  process.kill(Number(result.stdoutTail))
})

test('a command whose output cannot be passed on is stopped, and says why', async () => {
  const onStdout = () => {
    throw new Error('The disk is full.')
  }
  await expect(run('echo first; sleep 60', { onStdout })).rejects.toThrow('The disk is full.')
})

test.runIf(process.platform === 'linux')('what the daemon was started with is not handed on', () => {
  const program = join(folder, 'lists.mjs')
  buildSync({
    stdin: {
      contents: `
        import { spawn } from 'node:child_process'
        import { startWithOnly } from '../../../node/sandbox/inherited-descriptors.ts'
        startWithOnly(['ignore', 'inherit'], stdio => spawn('readlink', ['/proc/self/fd/30'], { stdio }))`,
      resolveDir: import.meta.dirname,
      loader: 'ts',
    },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: program,
  })
  const home = openSync('/', 'r')
  // Three entries and 27 ignored ones put the open folder at descriptor 30, the one that readlink
  // asks for. Handed on, it would read as / there.
  const stdio = ['ignore', 'pipe', 'inherit', ...Array(27).fill('ignore'), home]
  const listed = execFileSync(process.execPath, [program], { stdio })
  closeSync(home)
  expect(listed.toString().trim()).toBe('/dev/null')
})
