import { ancestorsOf, holds, isInline, matches } from './components.ts'
import { clean, TYPED } from './element-text.ts'
import { textsIn } from './entries.ts'

const BOX = '[type=checkbox], [type=radio]'
/**
 * What the words before it may name. Before a text area or a list with a search mostly stands what others wrote, or what
 * was chosen. A button without a caption may do something else than the words before it say.
 */
const FIELD = `input:not(${BOX}, [type=button], [type=image], [role=combobox], [aria-autocomplete]), select`
/** Where the words before a field end. Only in a table of two columns does the first one name what is in the second. */
const END = 'form, tr, [role=row], td:not(:nth-child(2):last-child)'
/** More is no name. */
const MAX_CHARS = 60

function wordsIn(node: Node): string {
  if (node instanceof Element) return matches(node, TYPED) ? '' : clean(textsIn(node).join(' '), 200)
  return node instanceof Text ? clean(node.data, 200) : ''
}

const hasControl = (node: Node, isControl: (element: Element) => boolean): node is Element =>
  node instanceof Element && (isControl(node) || holds(node, isControl))

/**
 * What a field without a label may be called: the plain words beside it. Where these may as well be about another field,
 * it gets none, for a wrong name is worse. An HTML name such as "quantity" is surer than they are, unlike "field_12".
 */
export function plainLabelOf(field: Element, isControl: (element: Element) => boolean): string {
  // Not every editor is listed as a control, but what was typed there is no name.
  const isOther = (part: Element) => matches(part, '[contenteditable]') || isControl(part)
  if (matches(field, BOX)) return wordsBehind(field, isOther)
  const isNamed = /^\D+$/.test(field.getAttribute('name') ?? '')
  return matches(field, FIELD) && !isNamed ? wordsBefore(field, isOther) : ''
}

/**
 * All words since the control before the field. Those right beside that control, in its line or in the field's, may be its
 * unit, as in "[8] hours [30] minutes", or its name. Those that share an element with this field alone, as in a second
 * column, are not.
 */
function wordsBefore(field: Element, isControl: (element: Element) => boolean): string {
  let name = ''
  for (const part of ancestorsOf(field)) {
    if (matches(part, END)) break
    if (part === field.parentElement && !name) {
      // Some labels lie in the field until something is entered, and so come behind it.
      const label = part.querySelector<HTMLLabelElement>(':scope > label:not([for])')
      if (label && !label.control) return wordsIn(label)
    }
    const beside: Node[] = []
    const nameWith = (nodes: Node[]) => clean([...nodes.map(wordsIn), name].join(' '))
    for (let node = part.previousSibling; node; node = node.previousSibling) {
      if (hasControl(node, isControl)) {
        const place = node.getBoundingClientRect()
        return isBeside(field, place) ? name : nameWith(beside.filter(words => !isBeside(words, place)))
      }
      if (!/\p{L}/u.test(wordsIn(node))) continue
      if (nameWith([node, ...beside]).length > MAX_CHARS) return nameWith(beside)
      beside.unshift(node)
    }
    name = nameWith(beside)
  }
  return name
}

/** The words up to the next control, if the line begins with a box. In "Window ☐ Aisle ☐" they are about the next box. */
function wordsBehind(box: Element, isControl: (element: Element) => boolean): string {
  const place = box.getBoundingClientRect()
  // The parts of a flexible box or a grid count as blocks, and may stand in one line all the same.
  const endsLine = (node: Node) =>
    node instanceof Element && (matches(node, 'br') || !(isInline(node) || isBeside(node, place)))
  let first: Node = box
  for (let node = box.previousSibling; node && !endsLine(node); node = node.previousSibling)
    if (node instanceof Element || wordsIn(node)) first = node
  if (!(first instanceof Element && matches(first, BOX))) return ''
  let name = ''
  for (let node = box.nextSibling; node && !endsLine(node); node = node.nextSibling) {
    if (hasControl(node, isControl)) break
    name = clean(`${name} ${wordsIn(node)}`)
  }
  return name.length > MAX_CHARS ? '' : name
}

/** Whether they stand in one line, wherever in it. */
function isBeside(words: Node, other: DOMRect): boolean {
  const range = new Range()
  range.selectNode(words)
  const one = range.getBoundingClientRect()
  // The lines of a text may overlap a little.
  return Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > 4
}
