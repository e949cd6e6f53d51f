/*
 * Turns html nodes of a Markdown tree into visible text unless they begin with a tag that the
 * caller excepts. The pattern is built once per call of tagsAsText, and the returned function then
 * changes each tree in place.
 */
import type { Root } from 'mdast'
import { visit } from 'unist-util-visit'

// biome-ignore format: a list of words reads better as a paragraph
export const HTML_TAGS: readonly string[] = `
  a abbr acronym address applet area article aside audio b base bdi bdo big blink blockquote body br button canvas
  caption center cite code col colgroup data datalist dd del details dfn dialog dir div dl dt em embed fieldset
  figcaption figure font footer form frame frameset h1 h2 h3 h4 h5 h6 head header hgroup hr html i iframe img input ins
  kbd label legend li link main map mark marquee math menu meta meter nav noframes noscript object ol optgroup option
  output p param picture pre progress q rp rt ruby s samp script search section select slot small source span strike
  strong style sub summary sup svg table tbody td template textarea tfoot th thead time title tr track tt u ul var video
  wbr`.trim().split(/\s+/)

/**
 * These parents hold blocks, so a text put among their children needs a paragraph around it.
 */
const HOLDS_BLOCKS = ['root', 'blockquote', 'listItem']

/** Shows every other tag as it was written: "Vec<T>" in an answer, "<module>" in a traceback. */
export function tagsAsText(exceptFor: readonly string[], { comments = false } = {}) {
  // With ["b"] this matches "<b>", "</b>" and "<b/>" but not "<bar>", because a space, a slash or
  // ">" must follow the name. Without the comments option, whatever starts with "<!" or "<?" is
  // left alone too.
  const isTag = new RegExp(`^<(?:/?(?:${exceptFor.join('|')})(?=[\\s/>])${comments ? '' : '|[!?]'})`)

  return (tree: Root) =>
    visit(tree, 'html', (node, index = 0, parent) => {
      if (!parent || isTag.test(node.value)) return
      const text = { type: 'text', value: node.value } as const
      // One node replaces one node, so the positions of the siblings hold while the visit goes on.
      parent.children[index] = HOLDS_BLOCKS.includes(parent.type)
        ? { type: 'paragraph', children: [text] }
        : text
    })
}
