import type { Root } from 'mdast'
import { visit } from 'unist-util-visit'

/**
 * Markdown counts on from a list's first number, which makes 3, 4, 5 of "3. 7. 12.". Here each item keeps its own,
 * unless two have the same, as when "1." stands before all of them.
 */
export function keepItemNumbers() {
  return (tree: Root, file: { toString(): string }) => {
    const source = file.toString()
    visit(tree, 'list', ({ ordered, children: items }) => {
      if (!ordered) return
      const numbers = items.map(({ position }) => Number.parseInt(source.slice(position?.start.offset), 10))
      if (new Set(numbers).size < items.length) return
      for (const [index, item] of items.entries())
        item.data = { hProperties: { value: String(numbers[index]) } }
    })
  }
}
