import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import type { SecretProvider } from '../credentials/secret-provider.ts'

export const TOKEN = 'token-of-the-person'

export const fixedToken = (token = TOKEN): SecretProvider => ({
  hasSecret: async () => true,
  withSecret: (_reference, use) => use(token),
  revokeSecret: async () => {},
})

/** A body to send as JSON, or a function that writes the answer itself. */
type Answer = object | ((response: ServerResponse) => unknown)

/** Plays any provider on loopback for one test: gives the answers in order, and keeps what it was sent. */
export async function startProvider(...answers: Answer[]) {
  const seen: { line: string; headers: IncomingHttpHeaders; body: string }[] = []
  const server = createServer(async (request, response) => {
    seen.push({
      line: `${request.method} ${request.url}`,
      headers: request.headers,
      body: await text(request),
    })
    const answer = answers.shift() ?? {}
    if (typeof answer === 'function') answer(response)
    else response.end(JSON.stringify(answer))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close().closeAllConnections())
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, seen }
}

export const raw =
  (status: number, body: string | Uint8Array, headers = {}) =>
  (response: ServerResponse) =>
    response.writeHead(status, headers).end(body)

export function endless(response: ServerResponse): void {
  const pour = () => response.write(' '.repeat(65_536), error => error || setImmediate(pour))
  pour()
}
