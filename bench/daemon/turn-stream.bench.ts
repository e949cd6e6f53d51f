/*
 * Times a turn whose answer is 20,000 words, from the request until the host reports its end,
 * against a forked script that logs and sends as many small records. The host and its thread are
 * started once and serve all runs, so each run adds a turn to the same thread.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { say, startScriptedHost } from '../../tests/harness/scripted-host.ts'
import { compare } from '../runner.ts'

const DELTAS = 20_000
const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))

/** Does for each delta what cannot be saved: one record in the log, one frame to the main process. */
const bare = join(folder, 'bare.mjs')
// `DELTAS` is filled in as the script is written, while the doubled backslashes leave `\n` for the
// script itself to interpret.
writeFileSync(
  bare,
  `import { appendFileSync } from 'node:fs'
  const params = { threadId: 'x'.repeat(36), itemId: 'x'.repeat(36), text: 'word ' }
  process.once('message', () => {
    for (let sent = 0; sent < ${DELTAS}; sent++) {
      const method = 'item/agentMessage/delta'
      appendFileSync('log', JSON.stringify({ method, params }) + '\\n')
      process.send(JSON.stringify({ jsonrpc: '2.0', method, params }) + '\\n')
    }
    process.send('end')
  })`,
)

const host = await startScriptedHost()
const threadId = await host.startThread()
await compare({
  what: `${DELTAS} text deltas from the provider's events to the page's, against logging and sending their frames`,
  target: { times: 3 },
  async ours() {
    host.model([say('word '.repeat(DELTAS))])
    const started = performance.now()
    const turn = await host.run(threadId, 'Tell me a long story.')
    if (turn.status !== 'completed') throw new Error(turn.error)
    return performance.now() - started
  },
  async baseline() {
    // The script names its log without a folder, so `cwd` is what puts it into the temporary
    // folder.
    const child = fork(bare, { cwd: folder, env: {} })
    await once(child, 'spawn')
    const started = performance.now()
    child.send('go')
    // Messages arrive in the order they were sent, so `end` means that all frames have come. No
    // frame can be mistaken for it, since each is JSON with a line break.
    await new Promise<void>(resolve => child.on('message', text => text === 'end' && resolve()))
    return performance.now() - started
  },
})
await host.end()
rmSync(folder, { recursive: true, force: true })
