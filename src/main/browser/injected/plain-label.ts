import { ancestorsOf, holds, matches } from './components.ts'
import { clean } from './element-text.ts'
import { textsIn } from './entries.ts'

const BOX = '[type=checkbox], [type=radio]'
/** What a picture on them says need not be what stands before them. */
const BUTTON = '[type=button], [type=image]'
const SEARCH = '[role=combobox], [aria-autocomplete]'
/** Without places to write in and lists with a search: before these mostly stands what others wrote, or what was chosen. */
const FIELD = `input:not(${BOX}, ${BUTTON}, ${SEARCH}), select`
/** Cells of larger tables belong to headings, which stand above them. */
const END = 'form, tr, [role=row], td:not(:nth-child(2):last-child)'
/** More is no name. */
const MAX_CHARS = 60

const wordsIn = (node: Node, field: Element): string =>
  clean(node instanceof Element ? textsIn(node, field).join(' ') : node instanceof Text ? node.data : '', 200)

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

/** All since the control before it, but for those in its line: its unit, as in "[8] hours [30] minutes", or its name. */
function wordsBefore(field: Element, isControl: (element: Element) => boolean): string {
  const found: [node: Node, words: string][] = []
  const nameOf = (parts: typeof found) => clean(parts.map(([, words]) => words).join(' '), 200)
  for (const part of ancestorsOf(field)) {
    if (matches(part, END)) break
    for (let node = part.previousSibling; node; node = node.previousSibling) {
      if (node instanceof Element && (isControl(node) || holds(node, isControl))) {
        const place = node.getBoundingClientRect()
        return isInLine(field, place) ? '' : nameOf(found.filter(([node]) => !isInLine(node, place)))
      }
      const words = wordsIn(node, field)
      if (!/\p{L}/u.test(words)) continue
      if (nameOf([[node, words], ...found]).length > MAX_CHARS) return nameOf(found)
      found.unshift([node, words])
    }
  }
  return nameOf(found)
}

/** Those up to the next box, where the line begins with one. In "Window ☐ Aisle ☐" they are about that next box. */
function wordsBehind(box: Element, isControl: (element: Element) => boolean): string {
  let first: Node = box
  for (let node = box.previousSibling; node && !endsLine(node); node = node.previousSibling)
    if (node instanceof Element || wordsIn(node, box)) first = node
  if (!(first instanceof Element && matches(first, BOX))) return ''
  let name = ''
  for (let node = box.nextSibling; node && !endsLine(node); node = node.nextSibling) {
    if (node instanceof Element && (isControl(node) || holds(node, isControl))) break
    name = clean(`${name} ${wordsIn(node, box)}`, 200)
  }
  return name.length > MAX_CHARS ? '' : name
}

const endsLine = (node: Node): boolean =>
  node instanceof Element &&
  (node.localName === 'br' || !/^(inline|contents)/.test(getComputedStyle(node).display))

function isInLine(words: Node, other: DOMRect): boolean {
  const range = new Range()
  range.selectNode(words)
  const one = range.getBoundingClientRect()
  // The lines of a text may overlap a little.
  return Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > 4
}
