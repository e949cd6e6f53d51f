/*
 * Checks that a download from a server that never finishes is given up in time.
 */
import type { ServerResponse } from 'node:http'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testFeed } from './feed.fixture.ts'
import { fetchBytes } from './fetch-bytes.ts'

let feed: Awaited<ReturnType<typeof testFeed>>
beforeAll(async () => {
  feed = await testFeed()
})
afterAll(() => feed.close())

const drip = (response: ServerResponse) => {
  const dripping = setInterval(() => response.write('.'), 10)
  // Stops the writing once the client has dropped the connection.
  response.on('close', () => clearInterval(dripping))
}

test.each([
  ['says nothing', () => {}],
  ['never stops dripping', drip],
])('a server that %s holds nobody for good', async (_case, answer) => {
  feed.served.set('file', answer)
  // 100 ms is far below the 60 seconds allowed for silence, and dots every 10 ms stay far below
  // the size limit, so the limit for the whole download ends both cases.
  const limits = { maxBytes: 1e6, withinMs: 100, stopped: new AbortController().signal }
  await expect(fetchBytes(`${feed.url}/file`, limits)).rejects.toThrow(/^net::/)
})
