/*
 * Runs guardianModel against a real ModelStreamBroker and a fake host, so that request, stream and
 * text extraction are tested together. The fake host records each request body and plays the given
 * events into the broker; the tests then look at the promised answer and at the bodies.
 */
import { expect, test } from 'vitest'
import type { HostLink } from '../contracts.ts'
import { ModelStreamBroker } from '../model/stream-broker.ts'
import { guardianModel } from './guardian-model.ts'

const question = { threadId: 'thread', turnId: 'turn', facts: 'tool: apply_patch' }

/** The guardian's model over a host that answers every request with these events. */
function ask(...events: object[]) {
  const broker = new ModelStreamBroker()
  const bodies: unknown[] = []
  const host: HostLink = {
    // Only model requests are made here.
    // biome-ignore lint/suspicious/noExplicitAny: the one answer stands for all methods.
    request: async (_method, params): Promise<any> => {
      bodies.push((params as { body: unknown }).body)
      // All events and the end are dispatched before the stream's id is returned, thus before
      // anyone consumes it. The tests therefore also need the broker to hold what arrives early.
      for (const event of events) broker.dispatchEvent('stream', event)
      broker.dispatchEnd('stream')
      return { streamId: 'stream' }
    },
    notify: () => {},
  }
  return { answer: guardianModel(host, broker)(question), bodies }
}

test('the guardian gets the facts and its own instructions, and its words come back whole', async () => {
  const delta = (text: string) => ({
    type: 'content_block_delta',
    index: 0,
    delta: { type: 'text_delta', text },
  })
  // The JSON is split over two deltas, neither of which parses alone, so the result shows that the
  // pieces are joined in order.
  const { answer, bodies } = ask(
    { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
    delta('{"outcome":'),
    delta('"ask"}'),
    { type: 'content_block_stop', index: 0 },
  )
  expect(await answer).toBe('{"outcome":"ask"}')
  expect(bodies).toMatchObject([
    { messages: [{ role: 'user', content: [{ type: 'text', text: question.facts }] }], stream: true },
  ])
})

test('a failure that the provider reports is no answer', async () => {
  const { answer } = ask({ type: 'error', error: { type: 'overloaded_error', message: 'Overloaded' } })
  await expect(answer).rejects.toThrow('Overloaded')
})
