/*
 * Covers how an address is split for display, completed when typed, and used to name a tab.
 */
import { expect, test } from 'vitest'
import { splitAddress, tabLabel, withScheme } from './address.ts'

// Whatever precedes the @ is user information, so only the real host may stand out. The port stays
// with the host, and a lone slash is dropped.
test.each([
  ['https://example.com/', { secure: true, host: 'example.com', rest: '' }],
  ['http://example.com:81/a?b#c', { secure: false, host: 'example.com:81', rest: '/a?b#c' }],
  ['https://bank.example@evil.example/', { secure: true, host: 'evil.example', rest: '' }],
  ['no address', { secure: false, host: 'no address', rest: '' }],
])('%s is shown as %j', (url, parts) => {
  expect(splitAddress(url)).toEqual(parts)
})

// A scheme counts only at the start and with "://", so "localhost:" is not one, nor is the http
// inside a query.
test.each([
  ['localhost:3000', 'http://localhost:3000'],
  ['localhost.example', 'https://localhost.example'],
  ['example.com/?to=http://x', 'https://example.com/?to=http://x'],
  ['HTTP://example.com', 'HTTP://example.com'],
])('typing %s opens %s', (typed, url) => {
  expect(withScheme(typed)).toBe(url)
})

test('a tab without a title is named by its host, or as new', () => {
  // Unlike the address bar, the label leaves out the port.
  const labels = ['http://example.com:81/a', ''].map(url => tabLabel({ title: '', url }))
  expect(labels).toEqual(['example.com', 'New tab'])
})
