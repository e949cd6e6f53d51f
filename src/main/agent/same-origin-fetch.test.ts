/*
 * Runs a real HTTPS server on this machine whose certificate no default list contains, and checks
 * both outcomes. A client that cannot verify it must report an unreachable network, and the fetch
 * must succeed once the system's certificates include it. The key and certificate are made once
 * for the file, while each test gets its own server.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import * as tls from 'node:tls'
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { turnFailure } from '../../shared/daemon/turn-failure.ts'
import { AnthropicClient } from './model/anthropic-client.ts'

const folder = mkdtempSync(join(tmpdir(), 'orvo-certificates-'))
afterAll(() => rmSync(folder, { recursive: true }))
const [keyFile, certificateFile] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')]
/** The server signs for itself, like a company that looks into connections. */
const SELF_SIGNED = '-x509 -newkey rsa:2048 -nodes -subj /CN=localhost -addext subjectAltName=DNS:localhost'
// Runs while the file loads, so the openssl program must be on the path, or no test here starts.
execFileSync('openssl', ['req', ...SELF_SIGNED.split(' '), '-keyout', keyFile, '-out', certificateFile], {
  stdio: 'ignore',
})

let origin: string
beforeEach(async () => {
  const server = createServer(
    { cert: readFileSync(certificateFile), key: readFileSync(keyFile) },
    (_, response) => response.end('Hello.'),
  )
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server.listen(0, 'localhost'), 'listening')
  origin = `https://localhost:${(server.address() as AddressInfo).port}`
  // Vitest runs a function returned from beforeEach after the test. Closing the server only
  // refuses new connections, so those kept alive are ended as well.
  return () => {
    server.close()
    server.closeAllConnections()
  }
})

test('a certificate that nobody knows is blamed on the network, not on the key or the line', async () => {
  const client = new AnthropicClient({ credentials: { getCredential: async () => null } })
  const verdict = await client.validateCredential({
    getCredential: async () => ({ apiKey: 'key', baseUrl: origin }),
  })
  // A verdict without a message becomes an empty text here, so the comparison still decides the
  // test.
  expect(turnFailure('message' in verdict ? verdict.message : '')).toEqual({ kind: 'unreachable' })
})

// Older versions of Node.js cannot learn certificates, and a Mac keeps them in its keychain.
test.runIf('setDefaultCACertificates' in tls && process.platform === 'linux')(
  'a certificate that the system knows is taken, once it is met',
  async () => {
    onTestFinished(() => void vi.unstubAllEnvs())
    // OpenSSL's variable for the file of trusted certificates, which puts the server's own into
    // the system's list for this test.
    vi.stubEnv('SSL_CERT_FILE', certificateFile)
    // Drops modules loaded earlier, so the import below starts afresh with no certificates learned
    // and with the variable already set.
    vi.resetModules()
    const { sameOriginFetch } = await import('./same-origin-fetch.ts')
    // Two requests at once, so both can meet the unknown certificate before either has made it
    // known. Each must still deliver its body and get an answer.
    const answers = await Promise.all(
      [1, 2].map(() => sameOriginFetch(origin, { method: 'POST', body: 'Hi.' })),
    )
    expect(await Promise.all(answers.map(answer => answer.text()))).toEqual(['Hello.', 'Hello.'])
  },
)
