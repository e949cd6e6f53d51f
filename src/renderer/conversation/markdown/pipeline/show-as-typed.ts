import type { Nodes, Root } from 'mdast'
import { visit } from 'unist-util-visit'

/**
 * For what a person typed or pasted, which often only looks like Markdown: a traceback holds `__init__`, backslashes
 * and indentation. Running text shows all that was typed.
 */
export function showAsTyped() {
  return (tree: Root, file: { toString(): string }) => {
    const source = file.toString()
    const typed = ({ position }: Nodes) => source.slice(position?.start.offset, position?.end.offset)

    // In a quote or a list the source of a text also holds the marks of each line.
    for (const block of tree.children) {
      if (block.type !== 'paragraph') continue
      visit(block, (node, index = 0, parent) => {
        const isUnderscored =
          (node.type === 'strong' || node.type === 'emphasis') && typed(node).startsWith('_')
        if (parent && node.position && (node.type === 'text' || isUnderscored))
          parent.children[index] = { type: 'text', value: typed(node) }
      })
    }
  }
}
