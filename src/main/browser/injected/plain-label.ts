import { ancestorsOf, holds, matches } from './components.ts'
import { clean, MAX_ATTRIBUTE_CHARS } from './element-text.ts'
import { textsIn } from './entries.ts'

const FIELD = 'input, select, textarea, [contenteditable=true]'
const BOX = '[type=checkbox], [type=radio]'

/** What stands behind a price is a quantity, and not called by it. */
const PRICE = /\d[.,]\d\d(?!\d)/

/**
 * What a field without a label is called by the plain words beside it: the nearest before it, or after a box. Behind other
 * fields stands their unit, or the name of the next one. Words beyond a control are about that one, and the headings of a
 * table stand above its rows.
 */
export function plainLabelOf(field: Element, isControl: (element: Element) => boolean): string {
  if (!matches(field, FIELD)) return ''
  const isBox = matches(field, BOX)
  const wordsOf = (node: Node) => {
    const text =
      node instanceof Element ? textsIn(node, field).join(' ') : node instanceof Text ? node.data : ''
    return clean(text, MAX_ATTRIBUTE_CHARS + 1)
  }
  const hasWords = (node: Node) => /\p{L}/u.test(wordsOf(node))
  /** Where no words follow the last box, as in "Window ☐ Aisle ☐", each has its own before it. */
  function endsWithBox(line: Node): boolean {
    for (let node = line.lastChild; node; node = node.previousSibling) {
      if (node instanceof Element && matches(node, BOX)) return true
      if (node instanceof Element && node.querySelector(BOX)) return endsWithBox(node)
      if (!(node instanceof Element && isControl(node)) && hasWords(node)) return false
    }
    return false
  }

  for (const part of ancestorsOf(field)) {
    if (matches(part, 'form, tr, [role=row]') || !part.parentNode) return ''
    const side = isBox && !endsWithBox(part.parentNode) ? 'nextSibling' : 'previousSibling'
    for (let node = part[side]; node; node = node[side]) {
      if (node instanceof Element && (isControl(node) || holds(node, isControl))) return ''
      if (!hasWords(node) || (node instanceof Element && !isBox && !isInLineOrColumn(node, field))) continue
      const words = wordsOf(node)
      return words.length > MAX_ATTRIBUTE_CHARS || PRICE.test(words) ? '' : words
    }
  }
  return ''
}

/** What is in neither is the heading of another column. What is in both lies on the field, as a hint or a choice does. */
function isInLineOrColumn(words: Element, field: Element): boolean {
  const [one, other] = [words.getBoundingClientRect(), field.getBoundingClientRect()]
  // The lines of a text may overlap a little.
  const isInLine = Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > 4
  return isInLine !== (one.left < other.right && other.left < one.right)
}
