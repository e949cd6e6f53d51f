/*
 * Runs real shell scripts through `runOfficeProcess` and looks at how the run fails. The tests on
 * cancelling share a helper that waits for the file "ready" before it aborts, so the signal cannot
 * come before the script has set its trap or noted its process id. The last test needs no
 * cancelling: it checks the message of a program that ends badly and of one that cannot start.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { isRunning } from '../../../../../tests/harness/processes.ts'
import { scratchFolder } from '../../scratch-folder.fixture.ts'
import { runOfficeProcess } from './office-process.ts'

/** Runs a script, and cancels it once it has written the file "ready". Returns its folder and the failure. */
async function cancelled(script: string) {
  const cwd = scratchFolder().root
  const stop = new AbortController()
  const run = runOfficeProcess('/bin/sh', ['-c', script], { cwd, timeoutMs: 60_000, signal: stop.signal })
  await expect.poll(() => existsSync(join(cwd, 'ready'))).toBe(true)
  stop.abort()
  return { cwd, failure: await run.catch(error => error.code) }
}

// An ignored signal stays ignored across `exec`, so the `sleep` outlives SIGTERM and only the
// later SIGKILL to the group ends it. `exec` also keeps the process id, so the one in "pid" is
// that of the `sleep`.
test('a program that ignores the request to end is killed, although its launcher has gone', async () => {
  const { cwd, failure } = await cancelled(
    `sh -c 'trap "" TERM; echo $$ > pid; touch ready; exec sleep 600' & wait`,
  )
  expect(failure).toBe('aborted')
  const pid = Number(readFileSync(join(cwd, 'pid'), 'utf8'))
  await expect.poll(() => isRunning(pid)).toBe(false)
})

// The trap makes the shell end with status 0, which would pass for success if the signal were not
// looked at before the status.
test('a program that ends well after the cancellation still counts as cancelled', async () => {
  expect((await cancelled(`trap 'exit 0' TERM; touch ready; sleep 600 & wait`)).failure).toBe('aborted')
})

// After `setpgrp` no signal to the group reaches the `sleep`, yet it still holds the inherited
// pipes. The run can end only because our own ends of them are destroyed.
test('a process that left the group cannot keep the run open', async () => {
  const { cwd, failure } = await cancelled(
    `perl -e 'setpgrp; exec @ARGV' sh -c 'echo $$ > pid; touch ready; exec sleep 600' & wait`,
  )
  const pid = Number(readFileSync(join(cwd, 'pid'), 'utf8'))
  // Nothing else ends this process, which would sleep on for ten minutes.
  onTestFinished(() => void process.kill(pid))
  expect(failure).toBe('aborted')
})

// The detail is cut at 500 characters: 166 times "no " makes 498, and one more "no" fills it up.
test.each([
  ['/bin/sh', /^Office rendering failed: (no ){166}no$/],
  ['/not/there', /^Could not start the Office renderer: .*ENOENT/],
])('the failure of %s is one short line', async (program, message) => {
  const options = { cwd: '/', timeoutMs: 60_000, failureCode: 'conversion_failed' as const }
  const run = runOfficeProcess(program, ['-c', 'yes no | head -c 1000000 >&2; exit 2'], options)
  await expect(run).rejects.toMatchObject({
    code: 'conversion_failed',
    message: expect.stringMatching(message),
  })
})
