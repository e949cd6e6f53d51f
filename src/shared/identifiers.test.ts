import { expect, test } from 'vitest'
import { uuidv7 } from './identifiers.ts'

test('an identifier carries its time, version and variant', () => {
  expect(uuidv7(0)).toMatch(/^00000000-0000-7[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/)
  const time = 0x0123456789ab
  expect(uuidv7(time).slice(0, 13)).toBe('01234567-89ab')
  expect(uuidv7(time)).not.toBe(uuidv7(time))
})
