import { CODE, GROWING_CODE } from './code.ts'
import type { TagRegistry } from './tag-registry.ts'

// Bounded, so that a text full of openings that never end is not searched to its end once for each of them.
const ATTRIBUTES = `(?<attributes>(?:"[^"]*"|'[^']*'|[^'">]){0,500})`
const SELF_CLOSING_ATTRIBUTES = `(?<attributes>(?:"[^"]*"|'[^']*'|[^'">/]){0,500})`

/**
 * Writes every custom tag in the one form that the Markdown parser takes for a block of HTML: paired, each tag on
 * its own line, with an escaped body. In a stream the text ends before a widget that is still arriving. A tag within
 * code is only an example, and stays as it is.
 */
export function normalizeLiteralTags(source: string, registry: TagRegistry, isStreaming: boolean): string {
  let text = source.replace(/\r\n?/g, '\n')
  const tags = registry.allowedTags.filter(tag => text.includes(`<${tag}`))
  if (tags.length === 0) return text

  const code = isStreaming ? GROWING_CODE : CODE
  const codeOrTag = (rest: string) =>
    new RegExp(`${code.source}|<(?<tag>${tags.join('|')})(?![\\w-])${rest}`, code.flags)
  text = text.replace(codeOrTag(`${SELF_CLOSING_ATTRIBUTES}/>`), (found, ...groups) => {
    const { tag, attributes } = groups.at(-1)
    return tag ? `<${tag}${attributes}></${tag}>` : found
  })

  // So that no text is searched to its end for a closing that it does not have.
  const lastClosings = new Map(tags.map(tag => [tag, text.lastIndexOf(`</${tag}>`)]))
  const opening = codeOrTag(`(?:${ATTRIBUTES}>)?`)
  let normalized = ''
  let end = 0
  for (let found = opening.exec(text); found; found = opening.exec(text)) {
    const { tag, attributes } = found.groups ?? {}
    if (!tag) continue
    const bodyStart = opening.lastIndex
    if (attributes !== undefined && (lastClosings.get(tag) ?? -1) >= bodyStart) {
      const closing = `</${tag}>`
      const bodyEnd = text.indexOf(closing, bodyStart)
      const escapeBody = registry.literalTagNames.includes(tag) ? escapeLiteralBody : escapeTagBody
      const body = escapeBody(text.slice(bodyStart, bodyEnd))
      normalized += `${text.slice(end, bodyStart)}\n${body}\n${closing}\n\n`
      end = opening.lastIndex = bodyEnd + closing.length
    } else if (isStreaming && registry.widgetTagNames.includes(tag)) {
      return normalized + text.slice(end, found.index)
    }
  }
  return normalized + text.slice(end)
}

export const escapeTagBody = (body: string): string =>
  body.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** A blank line would end the block of HTML, and what follows it would be read as Markdown. */
const escapeLiteralBody = (body: string): string =>
  escapeTagBody(body)
    .replace(/[`*_~[\]|\\]/g, '\\$&')
    .replace(/\n{2,}/g, '&#10;&#10;')
