import type { SourceReference } from '../../../shared/tasks/message-parts.ts'

const WEB_ADDRESS = /https?:\/\/[^\s)<>\]"']+/g

/** Without what running text or a link adds to the address of the same page. */
const normalizeSourceUrl = (url: string): string =>
  url
    .trim()
    .replace(/[.,;]+$/, '')
    .replace(/#.*/s, '')
    .replace(/\/$/, '')

/** The sources that the text does not link itself. */
export function unlinkedCitations(
  text: string,
  citations: readonly SourceReference[] = [],
): SourceReference[] {
  if (citations.length === 0) return []
  const linked = new Set(text.match(WEB_ADDRESS)?.map(normalizeSourceUrl))
  return citations.filter(({ url }) => !linked.has(normalizeSourceUrl(url)))
}
