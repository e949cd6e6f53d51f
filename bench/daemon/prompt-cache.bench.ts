/*
 * Plays the requests of one turn against a model of the provider's prompt cache and compares
 * shares of the input in percent, not times. One message list grows from request to request and
 * one cache sees them all, so their order decides what it can serve.
 */
import type { ProviderMessage } from '../../src/agentd/contracts.ts'
import { normalizeRequestBody } from '../../src/main/agent/model/normalize-request-body.ts'
import { promptCache } from '../../tests/harness/provider/prompt-cache.ts'
import type { RequestBody } from '../../tests/harness/provider/provider-rules.ts'
import { compare } from '../runner.ts'
import { bodyWith } from './body-with.ts'

let calls = 0
/** An answer that calls so many tools, and what they found. */
function step(tools: number): ProviderMessage[] {
  // The counter outlives the function, so that no two calls share an id, be it within a history or
  // across the two.
  const ids = Array.from({ length: tools }, () => `call-${++calls}`)
  // A step with n tools adds 2n + 1 blocks: the thinking, n calls and n results. With 16 tools
  // that makes 33.
  return [
    {
      role: 'assistant',
      content: [
        { type: 'thinking', thinking: '', signature: 'x'.repeat(400) },
        ...ids.map(id => ({ type: 'tool_use', id, name: 'read_file', input: { path: id } })),
      ],
    },
    {
      role: 'user',
      content: ids.map(id => ({ type: 'tool_result', tool_use_id: id, content: 'A line.\n'.repeat(100) })),
    },
  ]
}

/** The provider's cache looks back 20 blocks, which one of these steps exceeds. */
const STEPS = [1, 2, 1, 16, 1, 3, 1]

/** What a turn of eight steps uses after so many earlier steps. */
function turnAfter(steps: number) {
  const messages: ProviderMessage[] = [
    { role: 'user', content: [{ type: 'text', text: 'Put the tests right.' }] },
    ...Array.from({ length: steps }, () => step(1)).flat(),
  ]
  const ask = promptCache()
  // The 0 stands for the turn's first request, sent before any step is added. With the seven steps
  // that makes eight requests.
  return [0, ...STEPS].map(tools => {
    if (tools > 0) messages.push(...step(tools))
    const { read, written, uncached } = ask(
      normalizeRequestBody(bodyWith(messages)) as unknown as RequestBody,
    )
    return { read, all: read + written + uncached }
  })
}

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0)

for (const [length, steps] of [
  ['a long task', 100],
  ['a task so long that the provider clears old results', 1000],
] as const) {
  const uses = turnAfter(steps)
  const counted = uses.slice(2)
  const all = sum(counted.map(use => use.all))
  await compare({
    what: `input of steps 3 to 8 that the cache does not serve, in ${length}, against what is new in them`,
    ours: async () => (100 * (all - sum(counted.map(({ read }) => read)))) / all,
    // What is new in a request is its size less that of the one before. `counted` starts at the
    // third request, so for `at` 0 this takes `uses[1]` from `uses[2]`.
    baseline: async () => (100 * sum(counted.map((use, at) => use.all - (uses[at + 1]?.all ?? 0)))) / all,
    target: { ms: 20 },
    rounds: 1,
    unit: '%',
  })
}
