/*
 * Hands in a made-up environment, so the result does not hang on the real one.
 */
import { expect, test } from 'vitest'
import { childEnvironment } from './child-environment.ts'

test('a child gets everything but the model keys', () => {
  const own = { PATH: '/bin', HOME: undefined, ANTHROPIC_API_KEY: 'a', OPENAI_API_KEY: 'b' }
  expect(childEnvironment(own)).toEqual({ PATH: '/bin' })
})
