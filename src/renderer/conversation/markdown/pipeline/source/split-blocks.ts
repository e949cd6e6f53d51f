import { closesFence, fenceOf } from './fences.ts'

export const VOID_ELEMENTS = new Set(
  'area base br col embed hr img input link meta param source track wbr'.split(' '),
)

const FOOTNOTE = /\[\^[\w-]{1,200}\]/
const LINK_DEFINITION = /^ {0,3}\[[^\]]+\]:/
const LIST_ITEM = /^[ \t]{0,3}(?:[-*+]|\d{1,9}[.)])\s/
const INDENTED = /^(?: {2,}|\t)\S/
const HTML_OPENING = /^[ \t]{0,3}<([a-z][a-z0-9-]*)[\s>/]/i

/**
 * Cuts a text into the smallest pieces that mean the same when parsed alone, so that a stream need only parse its
 * last one again. A blank line ends a block, except within a fence, an HTML element, a formula or a list.
 * Footnotes and link definitions tie distant places together: a text that has any stays whole.
 */
export function splitIntoBlocks(text: string): string[] {
  if (FOOTNOTE.test(text)) return [text]
  const lines = text.split('\n')
  const blocks: string[] = []
  let block: string[] = []
  let fence: string | undefined
  let openTags: string[] = []
  let inList = false
  let inFormula = false

  function endBlock(): void {
    const content = block.join('\n')
    if (content.trim()) blocks.push(content)
    block = []
    inList = false
    inFormula = false
  }

  for (const [index, line] of lines.entries()) {
    const run = fenceOf(line, inList)
    if (fence) {
      if (closesFence(run, fence)) fence = undefined
    } else if (run) {
      const staysInList = inList && INDENTED.test(line)
      if (openTags.length === 0 && block.at(-1) && !staysInList) endBlock()
      fence = run
    } else if (openTags.length > 0) {
      openTags = openTags.filter(tag => tagDelta(line, tag) >= 0)
    } else if (!line.trim()) {
      if (!inFormula && !(inList && continuesList(lines[index + 1]))) {
        endBlock()
        continue
      }
    } else {
      if (LINK_DEFINITION.test(line)) return [text]
      const tag = tagOpenedBy(line)
      if (tag) {
        endBlock()
        openTags.push(tag)
      }
      if (LIST_ITEM.test(line)) inList = true
    }
    block.push(line)
    if (line.includes('$$') && count(line, /\$\$/g) % 2 === 1) inFormula = !inFormula
  }
  endBlock()
  return blocks
}

const continuesList = (line = '') => LIST_ITEM.test(line) || INDENTED.test(line)
const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0

/** The element that a line begins with and leaves open. */
function tagOpenedBy(line: string): string | undefined {
  const tag = HTML_OPENING.exec(line)?.[1]?.toLowerCase()
  return tag && !VOID_ELEMENTS.has(tag) && tagDelta(line, tag) > 0 ? tag : undefined
}

/** How many more of these elements the line opens than it closes. */
function tagDelta(line: string, tag: string): number {
  const all = (pattern: string) => count(line, new RegExp(pattern, 'gi'))
  return all(`<${tag}[\\s>/]`) - all(`<${tag}\\b[^>]*/>`) - all(`</${tag}\\s*>`)
}
