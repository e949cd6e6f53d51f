import { attention } from 'micromark-core-commonmark'
import type { Processor } from 'unified'

/** Far more than any honest paragraph has. */
const MAX_MARKS = 1000

/**
 * The parser pairs marks of emphasis by searching back from each one, which takes seconds for a few kilobytes of
 * "*a_ *a_ …". Here all marks of a paragraph beyond the first thousand are plain text.
 */
export function boundedEmphasis(this: Processor): void {
  const data = this.data()
  data.micromarkExtensions ??= []
  data.micromarkExtensions.push({ text: { 42: bounded, 95: bounded }, disable: { null: ['attention'] } })
}

/** By the tokenizer, of which each paragraph has its own. */
const marks = new WeakMap<object, number>()

const bounded: typeof attention = {
  ...attention,
  // The parser switches constructs off by their names.
  name: 'boundedAttention',
  tokenize(effects, ok, nok) {
    const count = (marks.get(this) ?? 0) + 1
    marks.set(this, count)
    return count > MAX_MARKS ? nok : attention.tokenize.call(this, effects, ok, nok)
  },
}
