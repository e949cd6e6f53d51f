import type { TagRegistry } from './tag-registry.ts'

// Bounded, so that a text full of openings that never end is not searched to its end once for each of them.
const ATTRIBUTES = `(?:"[^"]*"|'[^']*'|[^'">]){0,500}`
const SELF_CLOSING_ATTRIBUTES = `(?:"[^"]*"|'[^']*'|[^'">/]){0,500}`
const WIDGET_SCAN = /<(?=(?:widget|button)\b)([a-z][a-z0-9-]*)/g

const pairPattern = (tag: string, flags: string) =>
  new RegExp(`(<${tag}\\b${ATTRIBUTES}>)(.*?)</${tag}>`, `s${flags}`)

/**
 * Writes every custom tag in the one form that the Markdown parser takes for a block of HTML: paired, each tag on
 * its own line, with an escaped body. In a stream the text ends before a widget that is still arriving.
 */
export function normalizeLiteralTags(source: string, registry: TagRegistry, isStreaming: boolean): string {
  let text = source.replace(/\r\n?/g, '\n')
  const tags = registry.allowedTags.filter(tag => text.includes(`<${tag}`))
  for (const tag of tags) {
    text = text.replace(new RegExp(`<${tag}\\b(${SELF_CLOSING_ATTRIBUTES})/>`, 'g'), `<${tag}$1></${tag}>`)
  }
  if (isStreaming) text = truncateAtIncompleteWidget(text, registry.widgetTagNames)
  for (const tag of tags) {
    if (!text.includes(`</${tag}>`)) continue
    const escapeBody = registry.literalTagNames.includes(tag) ? escapeLiteralBody : escapeTagBody
    text = text.replace(
      pairPattern(tag, 'g'),
      (_, opening, body) => `${opening}\n${escapeBody(body)}\n</${tag}>\n\n`,
    )
  }
  return text
}

function truncateAtIncompleteWidget(text: string, widgetTags: readonly string[]): string {
  let scanned = 0
  for (const { index, 1: tag = '' } of text.matchAll(WIDGET_SCAN)) {
    if (index < scanned || !widgetTags.includes(tag)) continue
    const complete = pairPattern(tag, 'y')
    complete.lastIndex = index
    if (!complete.test(text)) return text.slice(0, index)
    scanned = complete.lastIndex
  }
  return text
}

export const escapeTagBody = (body: string): string =>
  body.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** A blank line would end the block of HTML, and what follows it would be read as Markdown. */
const escapeLiteralBody = (body: string): string =>
  escapeTagBody(body)
    .replace(/[`*_~[\]|\\]/g, '\\$&')
    .replace(/\n{2,}/g, '&#10;&#10;')
