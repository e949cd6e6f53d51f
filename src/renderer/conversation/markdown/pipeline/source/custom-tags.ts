import type { TagRegistry } from '../tag-registry.ts'
import { CODE, GROWING_CODE } from './code-patterns.ts'

// Bounded, so that a text full of openings that never end is not searched to its end once for each of them.
const ATTRIBUTES = `(?:"[^"]*"|'[^']*'|[^'">]){0,500}?`

/**
 * Writes every custom tag in the one form that the Markdown parser takes for a block of HTML: paired, each tag on
 * its own line, with an escaped body. In a stream the text ends before a widget that is still arriving. A tag within
 * code is only an example, and stays as it is.
 */
export function normalizeLiteralTags(source: string, registry: TagRegistry, isStreaming: boolean): string {
  const text = source.replace(/\r\n?/g, '\n')
  const tags = registry.allowedTags.filter(tag => text.includes(`<${tag}`))
  if (tags.length === 0) return text

  // So that no text is searched to its end for a closing that it does not have.
  const lastClosings = new Map(tags.map(tag => [tag, text.lastIndexOf(`</${tag}>`)]))
  const code = isStreaming ? GROWING_CODE : CODE
  const opening = `<(?<tag>${tags.join('|')})(?![\\w-])(?:(?<attributes>${ATTRIBUTES})(?<end>/?>))?`
  const codeOrTag = new RegExp(`${code.source}|${opening}`, code.flags)
  let normalized = ''
  let done = 0
  for (let found = codeOrTag.exec(text); found; found = codeOrTag.exec(text)) {
    const { tag, attributes, end } = found.groups ?? {}
    if (!tag) continue
    const bodyStart = codeOrTag.lastIndex
    const closing = `</${tag}>`
    let body = end === '/>' ? '' : undefined
    if (end === '>' && (lastClosings.get(tag) ?? -1) >= bodyStart) {
      body = text.slice(bodyStart, text.indexOf(closing, bodyStart))
      codeOrTag.lastIndex += body.length + closing.length
    }
    if (body !== undefined) {
      const escapeBody = registry.literalTagNames.includes(tag) ? escapeLiteralBody : escapeTagBody
      normalized += `${text.slice(done, found.index)}<${tag}${attributes}>\n${escapeBody(body)}\n${closing}\n\n`
      done = codeOrTag.lastIndex
    } else if (isStreaming && registry.widgetTagNames.includes(tag)) {
      return normalized + text.slice(done, found.index)
    }
  }
  return normalized + text.slice(done)
}

export const escapeTagBody = (body: string): string =>
  body.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** A blank line would end the block of HTML, and what follows it would be read as Markdown. */
const escapeLiteralBody = (body: string): string =>
  escapeTagBody(body)
    .replace(/[`*_~[\]|\\]/g, '\\$&')
    .replace(/\n{2,}/g, '&#10;&#10;')
