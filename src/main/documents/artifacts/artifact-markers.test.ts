import { expect, test } from 'vitest'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { resolveArtifactMarkers } from './artifact-markers.ts'

/**
 * The shift turns mebibytes into bytes: 9 becomes 9,437,184.
 */
const marker = (name: string, mebibytes = 0) => ({
  type: 'ostrel_artifact',
  artifact: {
    id: name,
    name,
    mime: '',
    sha256: '',
    format: 'image',
    kind: 'generated',
    bytes: mebibytes << 20,
  },
})
const store = {
  providerBlock: async ({ name, bytes }: ArtifactRef) =>
    ({
      type: 'image',
      title: name,
      source: { type: 'base64', media_type: '', data: 'x'.repeat(bytes) },
    }) as const,
}
const resolve = (...contents: unknown[][]) =>
  resolveArtifactMarkers(store, { messages: contents.map(content => ({ content })) }, 'task')

test('markers are replaced at any depth, in a copy; what only looks like one stays', async () => {
  // Its artifact lacks the name, type, hash and size of a real reference.
  const lookalike = { type: 'ostrel_artifact', artifact: { id: 'a' } }
  const content = [{ type: 'tool_result', content: [marker('a')] }, lookalike, null]
  const before = structuredClone(content)
  expect(await resolve(content)).toMatchObject({
    messages: [{ content: [{ content: [{ title: 'a' }] }, lookalike, null] }],
  })
  expect(content).toEqual(before)
})

test('the oldest files give way when the history has too many', async () => {
  // The names looked for have an extension, since a bare `a` would be found in any such sentence.
  const named = (name: string) => ({ type: 'text', text: expect.stringContaining(name) })
  // Taken from the newest, `d` and `c` make 18 MiB and `b.png` would make 27. The search ends
  // there, so `a.png` is left out too, though it is tiny.
  expect(
    await resolve([marker('a.png'), marker('b.png', 9)], [marker('c', 9)], [marker('d', 9)]),
  ).toMatchObject({
    messages: [
      { content: [named('a.png'), named('b.png')] },
      { content: [{ title: 'c' }] },
      { content: [{ title: 'd' }] },
    ],
  })
})

test('so do the oldest pictures, by the half, when there are more than the provider takes', async () => {
  const pictures = (count: number) => Array.from({ length: count }, (_, at) => marker(`${at}`))
  const sent = async (count: number) =>
    JSON.stringify(await resolve(pictures(count), [])).split('"type":"image"').length - 1
  // With 101 pictures the surplus of 1 is rounded up to 50, which leaves 51; with 151 it is 51,
  // rounded up to 100.
  expect([await sent(100), await sent(101), await sent(150), await sent(151)]).toEqual([100, 51, 100, 51])
})

test('the newest message must fit whole', async () => {
  await expect(resolve([], [marker('a', 9), marker('b', 9), marker('c', 9)])).rejects.toThrow('25 MiB')
})
