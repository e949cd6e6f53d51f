/*
 * Compares relaying a long streamed answer through the model proxy to a daemon process with
 * reading the same stream through the client library. A provider process serves the answer from a
 * file prepared beforehand, so making it costs neither side anything. The proxy's notifications
 * are written to a daemon that ignores them, and its usage report marks the end of a round.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Anthropic from '@anthropic-ai/sdk'
import { utilityTransport } from '../../src/main/agent/agentd-transport.ts'
import { AnthropicClient } from '../../src/main/agent/model/anthropic-client.ts'
import { ModelProxy } from '../../src/main/agent/model/model-proxy.ts'
import { UsageLedger } from '../../src/main/agent/model/usage-ledger.ts'
import { utilityHost } from '../../src/platform/node/utility.ts'
import { say, streamStep } from '../../tests/harness/provider/model-script.ts'
import { compare } from '../runner.ts'

const EVENTS = 20_000
const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))

let answer = ''
for await (const event of streamStep([say('word '.repeat(EVENTS))])) {
  // Each event takes the form of server-sent events: its name, its data, then a blank line that
  // ends it.
  answer += `event: ${'type' in event && event.type}\ndata: ${JSON.stringify(event)}\n\n`
}
writeFileSync(join(folder, 'answer'), answer)
writeFileSync(
  join(folder, 'provider.mjs'),
  `import { readFileSync } from 'node:fs'
  import { createServer } from 'node:http'
  const answer = readFileSync('answer')
  const server = createServer((request, response) => {
    request.resume().on('end', () => {
      response.writeHead(200, { 'content-type': 'text/event-stream' }).end(answer)
    })
  }).listen(0, '127.0.0.1', () => process.send(server.address().port))`,
)
/** Stands for a daemon that reads whatever it is sent. */
writeFileSync(join(folder, 'daemon.mjs'), "process.on('message', () => {})")

/**
 * The script reads the answer by a relative path, so it has to start in this folder. Forking also
 * gives it process.send, through which it tells the port that the system chose.
 */
const provider = fork(join(folder, 'provider.mjs'), { cwd: folder, env: {} })
const [port] = await once(provider, 'message')
const baseUrl = `http://127.0.0.1:${port}`
const body = { model: 'claude-opus-5', max_tokens: 64_000, messages: [] }

const daemon = utilityHost().start(join(folder, 'daemon.mjs'), { cwd: folder, env: {}, title: 'daemon' })
const link = utilityTransport(daemon)
/**
 * Each round puts its own resolve here; onUsage looks it up when it is called.
 */
let ended = () => {}
const proxy = new ModelProxy({
  client: new AnthropicClient({ credentials: { getCredential: async () => ({ apiKey: 'key', baseUrl }) } }),
  usage: new UsageLedger(),
  notifier: {
    notifyServer: (method, params) => link.write(JSON.stringify({ jsonrpc: '2.0', method, params })),
  },
  onUsage: () => ended(),
})
/**
 * Without retries a failed request ends the bench and does not pass for a slow one.
 */
const library = new Anthropic({ apiKey: 'key', baseURL: baseUrl, maxRetries: 0, logLevel: 'off' })

await compare({
  what: `relaying ${EVENTS} events of a model's answer, against reading them with the client library`,
  target: { times: 1.5 },
  async ours() {
    const started = performance.now()
    await new Promise<void>(resolve => {
      ended = resolve
      // Not awaited, because the round ends with the usage report.
      void proxy.handleModelRequest({ threadId: 'thread', turnId: 'turn', body })
    })
    return performance.now() - started
  },
  async baseline() {
    const started = performance.now()
    const stream = library.beta.messages.stream({ ...body, stream: true })
    let events = 0
    for await (const event of stream) if (event.type === 'content_block_delta') events++
    // A stream that was cut short would look fast, so at least 20,000 deltas must have arrived.
    if (events < EVENTS) throw new Error(`It read only ${events} events.`)
    return performance.now() - started
  },
})
// A forked child with an open channel would keep this process from ending.
daemon.kill()
provider.kill()
rmSync(folder, { recursive: true, force: true })
