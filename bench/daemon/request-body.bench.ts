import type { ProviderMessage } from '../../src/agentd/contracts.ts'
import { buildMessagesBody } from '../../src/agentd/model/request-body.ts'
import { BASE_INSTRUCTIONS } from '../../src/agentd/model/system-prompt.ts'
import { compare, timed } from '../runner.ts'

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

const encoded = (body: () => unknown) => timed(() => JSON.stringify(body()))

await compare({
  what: 'building and encoding a step after 20,000 messages, against encoding the messages',
  ours: () =>
    encoded(() =>
      buildMessagesBody({
        model: 'claude-opus-5',
        maxTokens: 64_000,
        effort: 'high',
        display: 'summarized',
        tools: [],
        systemBase: BASE_INSTRUCTIONS,
        messages,
      }),
    ),
  baseline: () => encoded(() => messages),
  target: { times: 2 },
})
