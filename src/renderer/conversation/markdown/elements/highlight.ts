import type { Root, RootContent } from 'hast'
import { common, createLowlight } from 'lowlight'

export interface Token {
  text: string
  className?: string
}

const MAX_HIGHLIGHT_CHARS = 60_000

const highlighter = createLowlight(common)

/** The tokens of each line. Nothing for an unknown language, and for a text that would stall the page. */
export function highlightLines(language: string, text: string): Token[][] | undefined {
  if (text.length > MAX_HIGHLIGHT_CHARS || !highlighter.registered(language)) return undefined
  let tree: Root
  try {
    tree = highlighter.highlight(language, text)
  } catch {
    return undefined // Code without colours is still the code.
  }

  let line: Token[] = []
  const lines = [line]
  for (const run of tree.children.flatMap(child => runsOf(child))) {
    for (const [index, piece] of run.text.split('\n').entries()) {
      if (index > 0) {
        line = []
        lines.push(line)
      }
      if (piece) line.push({ ...run, text: piece })
    }
  }
  return lines
}

/** Each text with the classes of the nearest element around it that has any. */
function runsOf(node: RootContent, className?: string): Token[] {
  if (node.type === 'text') return [{ text: node.value, className }]
  if (node.type !== 'element') return []
  const own = [node.properties.className].flat().join(' ')
  return node.children.flatMap(child => runsOf(child, own || className))
}
