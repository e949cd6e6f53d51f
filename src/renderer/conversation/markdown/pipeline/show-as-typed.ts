import type { Nodes, Root } from 'mdast'
import { visit } from 'unist-util-visit'

const HOLDS_BLOCKS = ['root', 'blockquote', 'listItem']

/**
 * For what a person typed or pasted, which often only looks like Markdown: a traceback holds `<module>`, `__init__`,
 * backslashes and indentation. Tags that are none of ours are text, and running text shows all that was typed.
 */
export function showAsTyped(ownTags: readonly string[]) {
  const ownTag = new RegExp(`^</?(?:${ownTags.join('|')})[\\s/>]`)

  return (tree: Root, file: { toString(): string }) => {
    const source = file.toString()
    const typed = ({ position }: Nodes) => source.slice(position?.start.offset, position?.end.offset)

    visit(tree, 'html', (node, index = 0, parent) => {
      if (!parent || ownTag.test(node.value)) return
      const text = { type: 'text', value: node.value } as const
      parent.children[index] = HOLDS_BLOCKS.includes(parent.type)
        ? { type: 'paragraph', children: [text] }
        : text
    })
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
