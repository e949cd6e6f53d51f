/*
 * Builds the declarations of the provider's web tools for a request and reads what comes back:
 * search and fetch results, and the citations in the model's text. Provider content is read field
 * by field through lenient helpers, and entries without a usable address are left out. Sources and
 * citations pass the same address check. Nothing is kept between calls; the remaining budget and
 * the history come from the caller.
 */
import type { SourceReference } from '../../shared/tasks/message-parts.ts'
import type { ProviderBlock, ProviderMessage } from '../contracts.ts'
import { listOf, recordOf, stringOf } from '../lenient-json.ts'
import type { ServerTool } from '../model/cache-discipline.ts'
import { WEB_TOOL_LIMITS } from '../turn-limits.ts'

/** Declares the provider's own web tools for one request, as far as the turn may still use them. */
export function webServerTools(searchesLeft: number, fetchesLeft: number): ServerTool[] {
  const tools: ServerTool[] = []
  // At zero or below the tool is not declared at all. Otherwise the smaller number holds: with the
  // limit of 5, 7 left gives 5 and 2 left gives 2.
  if (searchesLeft > 0) {
    tools.push({
      type: 'web_search_20260318',
      name: 'web_search',
      allowed_callers: ['direct'],
      max_uses: Math.min(WEB_TOOL_LIMITS.searches, searchesLeft),
      response_inclusion: 'full',
    })
  }
  if (fetchesLeft > 0) {
    tools.push({
      type: 'web_fetch_20260318',
      name: 'web_fetch',
      allowed_callers: ['direct'],
      max_uses: Math.min(WEB_TOOL_LIMITS.fetches, fetchesLeft),
      citations: { enabled: true },
      response_inclusion: 'full',
    })
  }
  return tools
}

export interface WebResult {
  sources: { title: string; url: string }[]
  error?: string
}

export function parseWebSearchResult(content: unknown): WebResult {
  // Results come as an array; anything else is read as an error object.
  if (!Array.isArray(content)) return failed('search', content)
  const sources = content
    .map(recordOf)
    .map(({ title, url }) => ({ title: stringOf(title), url: stringOf(url) }))
  return { sources: sources.filter(({ title, url }) => title !== '' && safePublicUrl(url)) }
}

export function parseWebFetchResult(content: unknown): WebResult {
  const { type, url } = recordOf(content)
  if (type !== 'web_fetch_result') return failed('fetch', content)
  return { sources: safePublicUrl(stringOf(url)) ? [{ title: stringOf(url), url: stringOf(url) }] : [] }
}

function failed(tool: 'search' | 'fetch', content: unknown): WebResult {
  const code = stringOf(recordOf(content).error_code)
  // Without a code the `error` key is absent, and the result looks like one that found nothing.
  return { sources: [], ...(code && { error: `Web ${tool} failed: ${code}.` }) }
}

/** The sources that the model's text names, each once. `history` may hold the pages that it quotes. */
export function extractWebCitations(
  content: readonly ProviderBlock[],
  history: readonly ProviderMessage[] = [],
): SourceReference[] {
  const found = new Map<string, SourceReference>()
  // The history serves only to look up fetched pages and attached files; citations are taken from
  // `content` alone.
  const blocks = [...history.flatMap(message => message.content), ...content]
  for (const citation of content.flatMap(block => listOf(block.citations)).map(recordOf)) {
    const pageTitle = stringOf(citation.document_title)
    const url = stringOf(citation.url) || stringOf(citation.source) || addressOfFetched(pageTitle, blocks)
    if (!safePublicUrl(url)) continue
    const title = stringOf(citation.title) || pageTitle || url
    // JSON keeps the two strings apart within the key. The first citation with a key wins, even if
    // only a later one has a quotation.
    const key = JSON.stringify([url, title])
    const citedText = stringOf(citation.cited_text)
    if (!found.has(key)) found.set(key, { title, url, ...(citedText && { citedText }) })
  }
  return [...found.values()]
}

/**
 * A quotation from a fetched page bears only the page's title. Where another page or an attached file shares it, none can
 * be named.
 */
function addressOfFetched(title: string, blocks: readonly ProviderBlock[]): string {
  if (!title || blocks.some(({ artifact }) => recordOf(artifact).name === title)) return ''
  const pages = blocks
    .filter(({ type }) => type === 'web_fetch_tool_result')
    .map(({ content }) => recordOf(content))
    .filter(page => recordOf(page.content).title === title)
  // The set makes a page fetched twice from one address count once. Two addresses for a title give
  // an empty string, which the caller skips.
  const [address = '', ...others] = new Set(pages.map(({ url }) => stringOf(url)))
  return others.length === 0 ? address : ''
}

/**
 * Tests only that the address parses and that its scheme is http or https. `canParse` has to come
 * first, since the constructor throws on an address that it cannot parse.
 */
export function safePublicUrl(url: string): boolean {
  return URL.canParse(url) && ['http:', 'https:'].includes(new URL(url).protocol)
}
