import type { SourceReference } from '../../shared/tasks/message-parts.ts'
import type { ProviderBlock } from '../contracts.ts'
import { listOf, recordOf, stringOf } from '../lenient-json.ts'
import type { ServerTool } from '../model/cache-discipline.ts'
import { WEB_TOOL_LIMITS } from '../turn-limits.ts'

/** Declares the provider's own web tools for one request, as far as the turn may still use them. */
export function webServerTools(searchesLeft: number, fetchesLeft: number): ServerTool[] {
  const tools: ServerTool[] = []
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
  return { sources: [], ...(code && { error: `Web ${tool} failed: ${code}.` }) }
}

/** The sources that the model's text names, each once. */
export function extractWebCitations(content: readonly ProviderBlock[]): SourceReference[] {
  const found = new Map<string, SourceReference>()
  for (const citation of content.flatMap(block => listOf(block.citations)).map(recordOf)) {
    const url = stringOf(citation.url) || stringOf(citation.source)
    if (!safePublicUrl(url)) continue
    const title = stringOf(citation.title) || url
    const key = JSON.stringify([url, title])
    const citedText = stringOf(citation.cited_text)
    if (!found.has(key)) found.set(key, { title, url, ...(citedText && { citedText }) })
  }
  return [...found.values()]
}

export function safePublicUrl(url: string): boolean {
  return URL.canParse(url) && ['http:', 'https:'].includes(new URL(url).protocol)
}
