import type { Root, Text } from 'mdast'
import type { Processor } from 'unified'
import { SKIP, visit } from 'unist-util-visit'

/**
 * For what a person typed or pasted, which often only looks like Markdown: a traceback holds `__init__`, backslashes
 * and indentation, a sum "5*3", a log "[10:42]: yes". Running text shows all that was typed.
 */
export function showAsTyped(this: Processor) {
  const data = this.data()
  data.micromarkExtensions ??= []
  data.micromarkExtensions.push({ disable: { null: ['definition', 'gfmFootnoteDefinition'] } })

  return (tree: Root, file: { toString(): string }) => {
    const source = file.toString()
    // In a quote or a list the source of a text also holds the marks of each line.
    for (const block of tree.children) {
      if (block.type !== 'paragraph') continue
      visit(block, 'text', text => {
        if (text.position) text.value = source.slice(text.position.start.offset, text.position.end.offset)
      })
    }
    showOtherMarks(tree, source)
  }
}

/** Only asterisks that touch no letter or digit on their outer side mark anything. All other marks are text. */
function showOtherMarks(tree: Root, source: string): void {
  visit(tree, (node, index = 0, parent) => {
    if ((node.type !== 'emphasis' && node.type !== 'strong') || !parent) return
    const start = node.position?.start.offset ?? 0
    const end = node.position?.end.offset ?? 0
    const neighbours = (source[start - 1] ?? '') + (source[end] ?? '')
    if (source[start] === '*' && !/[\p{L}\p{N}]/u.test(neighbours)) return

    const value = source.slice(start, start + (node.type === 'strong' ? 2 : 1))
    const mark: Text = { type: 'text', value }
    parent.children.splice(index, 1, mark, ...node.children, mark)
    return [SKIP, index]
  })
}
