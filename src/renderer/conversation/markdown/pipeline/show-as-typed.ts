import type { Root } from 'mdast'
import type { attention } from 'micromark-core-commonmark'
import type { Processor } from 'unified'
import { visit } from 'unist-util-visit'
import { boundedAttention } from './bounded-emphasis.ts'

/**
 * For what a person typed or pasted, which often only looks like Markdown: a traceback holds `__init__`, backslashes
 * and indentation, a sum "5*3", a log "[10:42]: yes". Running text shows all that was typed.
 */
export function showAsTyped(this: Processor) {
  const data = this.data()
  data.micromarkExtensions ??= []
  data.micromarkExtensions.push({
    text: { 42: asteriskOutsideWords },
    disable: { null: ['attention', 'definition', 'gfmFootnoteDefinition'] },
  })

  return (tree: Root, file: { toString(): string }) => {
    const source = file.toString()
    // In a quote or a list the source of a text also holds the marks of each line.
    for (const block of tree.children) {
      if (block.type !== 'paragraph') continue
      visit(block, 'text', text => {
        if (text.position) text.value = source.slice(text.position.start.offset, text.position.end.offset)
      })
    }
  }
}

/** Nothing begins behind a letter or digit, and nothing ends before one. */
const asteriskOutsideWords: typeof attention = {
  ...boundedAttention,
  tokenize(effects, ok, nok) {
    const { previous } = this
    return boundedAttention.tokenize.call(
      this,
      effects,
      next => {
        const mark = this.events.at(-1)?.[1]
        if (mark) {
          mark._open &&= !isInWord(previous)
          mark._close &&= !isInWord(next)
        }
        return ok(next)
      },
      nok,
    )
  },
}

/** The parser knows characters by their numbers. What it has for the end and for line endings gives no letter. */
const isInWord = (character: number | null) => /[\p{L}\p{N}]/u.test(String.fromCharCode(character ?? 0))
