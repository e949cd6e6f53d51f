/*
 * Pins down how the web tools are offered under a turn's remaining budget, how search and fetch
 * results become sources, and which citations survive. The inputs are hand-written provider
 * blocks, some of them malformed, passed straight to the functions without any request. Citations
 * come last, first those with an address of their own, then those with only a page title.
 */
import { expect, test } from 'vitest'
import {
  extractWebCitations,
  parseWebFetchResult,
  parseWebSearchResult,
  webServerTools,
} from './web-tools.ts'

test('the web tools are offered as long as the turn may use them', () => {
  const offered = (searches: number, fetches: number) =>
    webServerTools(searches, fetches).map(({ name, max_uses }) => [name, max_uses])
  expect(offered(5, 3)).toEqual([
    ['web_search', 5],
    ['web_fetch', 3],
  ])
  expect(offered(0, 2)).toEqual([['web_fetch', 2]])
  // A negative remainder counts as none, like zero.
  expect(offered(-1, 0)).toEqual([])
})

test('only titled results with a web address become sources', () => {
  const page = { title: 'Page', url: 'https://example.org/' }
  const results = [
    page,
    { title: '', url: 'https://example.org/' },
    { title: 'File', url: 'file:///etc/passwd' },
    null,
  ]
  expect(parseWebSearchResult(results)).toEqual({ sources: [page] })
  expect(parseWebSearchResult({ error_code: 'unavailable' })).toEqual({
    sources: [],
    error: 'Web search failed: unavailable.',
  })
  // An object without an error code gives neither sources nor an error text.
  expect(parseWebSearchResult({})).toEqual({ sources: [] })
  expect(parseWebFetchResult({ type: 'web_fetch_result', url: page.url }).sources).toEqual([
    { title: page.url, url: page.url },
  ])
  expect(parseWebFetchResult({ type: 'web_fetch_tool_result_error', error_code: 'too_long' }).error).toBe(
    'Web fetch failed: too_long.',
  )
})

test('each source is cited once, by its address and title', () => {
  // The first two share address and title, so the first quotation stays. The third has only a
  // `source`, which also serves as its title and so makes a key of its own. The last has a scheme
  // other than http or https.
  const citations = [
    { url: 'https://a.example/', title: 'A', cited_text: 'first' },
    { url: 'https://a.example/', title: 'A', cited_text: 'second' },
    { source: 'https://a.example/' },
    { url: 'javascript:alert(1)', title: 'B' },
  ]
  expect(extractWebCitations([{ type: 'text', citations }, { type: 'tool_use' }])).toEqual([
    { title: 'A', url: 'https://a.example/', citedText: 'first' },
    { title: 'https://a.example/', url: 'https://a.example/' },
  ])
})

test('a quotation from a fetched page names its address, unless another page or file bears the same title', () => {
  const fetched = (url: string, title: string) => ({
    type: 'web_fetch_tool_result',
    content: { type: 'web_fetch_result', url, content: { type: 'document', title } },
  })
  const quoting = (title: string | null) => ({
    type: 'text',
    citations: [{ type: 'char_location', document_title: title, cited_text: 'Rye.' }],
  })
  const attached = { type: 'ostrel_artifact', artifact: { name: 'note.txt' } }
  const earlier = [
    attached,
    fetched('https://a.example/', 'Bread'),
    fetched('https://a.example/home', 'Home'),
    fetched('https://a.example/note', 'note.txt'),
  ]
  // Home now has a second address, so its title fits two pages. Bread has one, found in the
  // history; note.txt is also the name of the attached file, and null names no page.
  const content = [
    fetched('https://b.example/home', 'Home'),
    ...['Bread', 'Home', 'note.txt', null].map(quoting),
  ]
  expect(extractWebCitations(content, [{ role: 'assistant', content: earlier }])).toEqual([
    { title: 'Bread', url: 'https://a.example/', citedText: 'Rye.' },
  ])
})
