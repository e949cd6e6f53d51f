/*
 * Measures what a connector adds to reading some 400 KiB, by setting a call through the registry
 * against a bare fetch and JSON parse of the same answer. A small server in a child process plays
 * both services, and `apiBase` directs the connectors to it. The secrets are answered from memory,
 * so no credential store is part of the time.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { NotionConnectorAdapter } from '../../src/main/connectors/cloud/notion.ts'
import { SlackConnectorAdapter } from '../../src/main/connectors/cloud/slack.ts'
import { ConnectorRegistry } from '../../src/main/connectors/connector-registry.ts'
import type { SecretProvider } from '../../src/main/connectors/credentials/secret-provider.ts'
import { compare, timed } from '../runner.ts'

/** In a process of its own, so that its work is not measured. Both answers take 400 KiB. */
const PROVIDER = `
const prose = length => 'The quarterly review, as "agreed" last week, has moved to Thursday at 10:30.\\n'.repeat(6000).slice(0, length)
const page = JSON.stringify({ markdown: prose(394_000) })
const channel = { name: 'general', is_member: true, topic: { value: prose(250) }, purpose: { value: prose(250) } }
const channels = Array.from({ length: 200 }, (_, id) => ({ id: 'C' + id, ...channel, previous_names: [prose(1380)] }))
const list = JSON.stringify({ ok: true, channels })
const server = require('node:http').createServer(({ url }, response) => response.end(url.startsWith('/v1/') ? page : list))
server.listen(0, '127.0.0.1', () => console.log(server.address().port))`

const provider = spawn(process.execPath, ['-e', PROVIDER], { env: {} })
/**
 * The server prints its port once it listens, so the first output tells both that it is ready and
 * where. parseInt drops the line break behind the number.
 */
const [port] = await once(provider.stdout, 'data')
const apiBase = `http://127.0.0.1:${Number.parseInt(port, 10)}`
const secrets: SecretProvider = {
  hasSecret: async () => true,
  withSecret: (_reference, use) => use('token-of-the-person'),
  revokeSecret: async () => {},
}
const registry = new ConnectorRegistry()
registry.register(new NotionConnectorAdapter({ secrets, apiBase }))
registry.register(new SlackConnectorAdapter({ secrets, apiBase }))

/**
 * `path` decides the server's answer: under /v1/ it is the one long text, anywhere else the
 * channel list. That list carries 200 times 250 + 250 + 1,380 characters of prose, 376,000 before
 * names and punctuation.
 */
const reads = [
  {
    what: 'one text',
    id: 'notion',
    operation: 'pages.read',
    input: { pageId: '0'.repeat(32) },
    path: '/v1/',
  },
  { what: '200 records', id: 'slack', operation: 'channels.list', input: {}, path: '/api/' },
]
// What remains in `request` is the operation and its input, as the registry receives them.
for (const { what, id, path, ...request } of reads) {
  await compare({
    what: `a connector's read of 400 KiB, ${what}, against a bare fetch and parse`,
    target: { times: 3 },
    rounds: 101,
    ours: () => timed(() => registry.invoke(id, request)),
    baseline: () => timed(async () => JSON.parse(await (await fetch(apiBase + path)).text())),
  })
}
// The child would otherwise go on serving and keep this process from ending.
provider.kill()
