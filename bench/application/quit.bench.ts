/*
 * Measures how long a program takes from the signal to end until its exit, for the idle
 * application and for a bare Chromium. Both go through endOf, which differs only in the program,
 * its arguments and the text that tells when it is up. The application is run from its built
 * files, so a build must exist in the working directory.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { childEnvironment } from '../../src/node/child-environment.ts'
import { compare } from '../runner.ts'

await compare({
  what: 'quitting an idle application, against ending bare Chromium',
  ours: () => endOf(process.execPath, () => [resolve('dist/main/index.js')], '"phase":"ready","ms"'),
  baseline: () =>
    endOf(
      process.env.ORVO_BROWSER ?? 'chromium',
      home => ['--headless=new', '--no-sandbox', '--remote-debugging-port=0', `--user-data-dir=${home}`],
      'DevTools listening',
    ),
  target: { ms: 1000 },
})

/** Starts a program, waits for what it prints when it is up and half a second more, and asks it to end. */
async function endOf(program: string, args: (home: string) => string[], sign: string): Promise<number> {
  const home = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const env = {
    ...childEnvironment(),
    HOME: home,
    TMPDIR: home,
    ORVO_USER_DATA: join(home, 'data'),
    ORVO_E2E_WINDOW_MODE: 'hidden',
  }
  const child = spawn(program, args(home), { env, stdio: ['ignore', 'pipe', 'pipe'] })
  // Both streams are gathered in one string, so the sign is found on either and also when it
  // arrives in two pieces. Reading them also keeps a full pipe from blocking the program.
  let printed = ''
  for (const stream of [child.stdout, child.stderr])
    stream.on('data', text => {
      printed += text
    })
  while (!printed.includes(sign)) await sleep(10)
  await sleep(500)
  const asked = performance.now()
  // Listening starts before the signal, so even an immediate exit is noticed. The signal is
  // SIGTERM, which a program may handle to end in order.
  const exited = once(child, 'exit')
  child.kill()
  await exited
  const ms = performance.now() - asked
  // Bare Chromium's helpers write a little longer than it lives.
  await rm(home, { recursive: true, force: true, maxRetries: 10 })
  return ms
}
