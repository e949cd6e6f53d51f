/*
 * Measures how long the built daemon takes from its start to its first answer, against a bare Node
 * process that sends one message. Both clocks stop at that message. The exit is awaited
 * afterwards, so that no process of one round runs into the next.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { utilityHost } from '../../src/platform/node/utility.ts'
import { compare } from '../runner.ts'

const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
const bare = join(folder, 'bare.mjs')
// Closing the channel leaves the process nothing to wait for, so it exits by itself and the
// baseline needs no kill.
writeFileSync(bare, "process.send('here')\nprocess.disconnect()")
const INITIALIZE = '{"jsonrpc":"2.0","id":1,"method":"initialize","params":{}}'

await compare({
  what: "from the daemon's start to its answer, against a bare process's first message",
  target: { times: 2.5 },
  rounds: 15,
  async ours() {
    const started = performance.now()
    const agentd = utilityHost().start(resolve('dist/agentd/index.js'), {
      cwd: folder,
      env: {},
      title: 'agentd',
    })
    // Sent at once, without waiting for a sign of readiness, so the time covers the whole start.
    agentd.post(INITIALIZE)
    await new Promise(answered => agentd.once('message', answered))
    const ms = performance.now() - started
    agentd.kill()
    await new Promise(ended => agentd.once('ended', ended))
    return ms
  },
  async baseline() {
    const started = performance.now()
    const child = fork(bare, { env: {} })
    await once(child, 'message')
    const ms = performance.now() - started
    await once(child, 'exit')
    return ms
  },
})
rmSync(folder, { recursive: true, force: true })
