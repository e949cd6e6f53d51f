import type { ProviderMessage } from '../../src/agentd/contracts.ts'
import { normalizeRequestBody } from '../../src/main/agent/model/normalize-request-body.ts'
import { compare, timed } from '../runner.ts'
import { bodyWith } from './body-with.ts'

/** A long task as they are: short words of the agent, a tool call, and what the tool found. */
const step = (at: number): ProviderMessage[] => [
  {
    role: 'assistant',
    content: [
      { type: 'thinking', thinking: '', signature: 'x'.repeat(400) },
      { type: 'text', text: 'Next I read the tests.' },
      { type: 'tool_use', id: `call-${at}`, name: 'read_file', input: { path: `src/${at}.test.ts` } },
    ],
  },
  {
    role: 'user',
    content: [{ type: 'tool_result', tool_use_id: `call-${at}`, content: 'line\n'.repeat(400) }],
  },
]
const messages: ProviderMessage[] = [
  { role: 'user', content: [{ type: 'text', text: 'Put the tests right.' }] },
  ...Array.from({ length: 10_000 }, (_, at) => step(at)).flat(),
]

await compare({
  what: 'building and encoding a step after 20,000 messages, against encoding the messages',
  ours: () => timed(() => JSON.stringify(bodyWith(messages))),
  baseline: () => timed(() => JSON.stringify(messages)),
  target: { times: 2 },
})

/** How many times as long a piece of work takes on the whole history as on half of it. */
async function growth(work: (history: ProviderMessage[]) => unknown): Promise<number> {
  const half = messages.slice(0, messages.length / 2)
  const repeated = (history: ProviderMessage[]) =>
    timed(() => {
      for (let round = 0; round < 10; round++) work(history)
    })
  const time = await repeated(half)
  return (await repeated(messages)) / time
}

await compare({
  what: 'how preparing a request grows when the history doubles, against copying it',
  ours: () => growth(history => normalizeRequestBody(bodyWith(history))),
  baseline: () => growth(history => structuredClone(history)),
  target: { times: 1.2 },
  unit: 'times',
})
