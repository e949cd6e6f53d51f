/*
 * Pins which recipients `assertPlainAddresses` takes, which it refuses, and the exact words of the
 * refusal.
 */
import { expect, test } from 'vitest'
import { assertPlainAddresses } from './email-address.ts'

const PLAIN = ['ada@example.org', "o'brien.a+tag@mail.example.co.uk", 'jörg@bücher.example', 'аня@пример.рф']

test.each([
  'eve@evil.example(.example.com)',
  'example.com:eve@evil.example',
  'Ada <ada@example.org>',
  'ada@example.org,eve@evil.example',
  'ada@example.org\nBcc.eve',
  'ada@example.org\n',
  'ada\0@example.org',
  'ada\\@example.org',
  'ada@[10.0.0.1]',
  'ada@localhost',
  'ada@example..org',
])('%j is refused by name', address => {
  // The good addresses come first, so the loop must pass all of them before it meets the bad one.
  expect(() => assertPlainAddresses([...PLAIN, address])).toThrow(
    expect.objectContaining({
      code: 'INVALID_RECIPIENT',
      message: `"${address}" is not a plain email address.`,
    }),
  )
})

test('a domain that looks like another is taken only as it is sent', () => {
  // The escape is a Cyrillic letter among Latin ones. A domain wholly in Cyrillic, as in `PLAIN`,
  // mixes nothing and passes.
  const cyrillic = () => assertPlainAddresses(['ada@ex\u0430mple.org'])
  expect(cyrillic).toThrow('If it is meant, write ada@xn--exmple-4nf.org.')
  expect(() => assertPlainAddresses(['ada@xn--exmple-4nf.org'])).not.toThrow()
})
