/*
 * Checks what the tidying of HTML removes, what it leaves in place, and that unclosed tags do not
 * slow it down.
 */
import { expect, test } from 'vitest'
import { sanitizeStaticHtml } from './static-html.ts'

/**
 * Cuts off the fixed policy header, so that the expected values hold just the markup.
 */
const cleaned = (html: string) =>
  sanitizeStaticHtml(html).replace(
    /^<!doctype html><meta http-equiv="Content-Security-Policy" content="default-src 'none'[^"]*">/,
    '',
  )

test.each([
  ['a<SCRIPT src=x>\nalert(1)</script\n>b<script></script>c', 'abc'],
  ['<iframe src=x>inner</iframe><meta a><metadata>', 'inner<metadata>'],
  [`<a onclick="a()"\n onLoad = 'b' onblur=c id=d>`, '<a id=d>'],
  [
    `<a href=" JavaScript:a('b')" src='data:text/html,x' href="https://a.example">`,
    '<a href="https://a.example">',
  ],
])('%s', (html, expected) => {
  expect(cleaned(html)).toBe(expected)
})

// With a search that starts anew at each of them, any of these would take hours.
test.each(['<script>', '<script ', '</script ', '<meta ', ' ', ' on', ' href=" '])(
  'gets through megabytes of "%s"',
  piece => {
    // A fraction is dropped by repeat: the nine characters of "</script " come 888,888 times.
    const html = piece.repeat(8_000_000 / piece.length)
    expect(cleaned(html).length).toBe(html.length)
  },
)
