/*
 * Checks how a loosely formed request is turned into the one that goes to the provider. One test
 * fixes the complete result for an almost empty request. The table then gives one input and the
 * members that matter for each rule, and also checks that the caller's object is left as it was.
 */
import { expect, test } from 'vitest'
import { normalizeRequestBody } from './normalize-request-body.ts'

/**
 * Written out here instead of imported, so a changed beta name in the shared routes fails these
 * tests.
 */
const FALLBACK = 'server-side-fallback-2026-07-01'
const BUDGETS = 'task-budgets-2026-03-13'

test('an empty request becomes one that the provider takes', () => {
  expect(normalizeRequestBody({ temperature: 1, top_p: 1, top_k: 1 })).toEqual({
    model: 'claude-opus-5',
    max_tokens: 64_000,
    thinking: { type: 'adaptive', display: 'summarized' },
    output_config: { effort: 'high' },
    betas: [FALLBACK],
    fallbacks: 'default',
    stream: true,
  })
})

// Only the members named in the third column are compared. In the small budget row, 5000.7 is cut
// to 5000 and raised to 20,000, while the betas lose the number 7 and the second 'a' and come out
// sorted.
test.each<[string, object, object]>([
  [
    'thinking that is off stays off',
    { thinking: { type: 'disabled', budget_tokens: 5 } },
    { thinking: { type: 'disabled' } },
  ],
  [
    'hidden thinking stays hidden',
    { thinking: { type: 'enabled', display: 'omitted', budget_tokens: 5 } },
    { thinking: { type: 'adaptive', display: 'omitted' } },
  ],
  [
    'a small task budget is raised',
    { output_config: { effort: 'extreme', task_budget: { total: 5000.7 } }, betas: [FALLBACK, 'a', 'a', 7] },
    {
      output_config: { effort: 'high', task_budget: { type: 'tokens', total: 20_000 } },
      betas: ['a', FALLBACK, BUDGETS],
    },
  ],
  [
    'a large task budget is whole',
    { output_config: { effort: 'max', task_budget: { total: 50_000.9 } }, fallbacks: [] },
    { output_config: { effort: 'max', task_budget: { type: 'tokens', total: 50_000 } }, fallbacks: [] },
  ],
  [
    'tools come in one order, whatever they lack',
    { tools: [{ name: 'b' }, { name: 'a', type: 'y' }, { name: 'a', type: 'x' }, { type: 'z' }] },
    { tools: [{ type: 'z' }, { name: 'a', type: 'x' }, { name: 'a', type: 'y' }, { name: 'b' }] },
  ],
  [
    'other models have no fallback',
    { model: 'claude-sonnet-5', max_tokens: 9, betas: [FALLBACK], fallbacks: 'default' },
    { model: 'claude-sonnet-5', max_tokens: 9, betas: undefined, fallbacks: undefined },
  ],
  [
    'the guardian’s model is told no depth',
    { model: 'claude-haiku-4-5', output_config: { effort: 'low' } },
    { thinking: undefined, output_config: undefined },
  ],
])('%s', (_, given, expected) => {
  // A deep copy, because a shallow one would share nested objects such as task_budget and hide a
  // change made inside them.
  const before = structuredClone(given)
  expect(normalizeRequestBody(given)).toMatchObject(expected)
  expect(given).toEqual(before)
})
