import { ancestorsOf, holds, isInline, matches } from './components.ts'
import { clean } from './element-text.ts'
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

const wordsIn = (node: Node): string =>
  clean(node instanceof Element ? textsIn(node).join(' ') : node instanceof Text ? node.data : '', 200)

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
 * All words since the control before the field, but for those in that control's line. They are its unit, as in "[8] hours
 * [30] minutes", or its name.
 */
function wordsBefore(field: Element, isControl: (element: Element) => boolean): string {
  const found: Node[] = []
  const nameOf = (nodes: Node[]) => nodes.map(wordsIn).join(' ')
  for (const part of ancestorsOf(field)) {
    if (matches(part, END)) break
    for (let node = part.previousSibling; node; node = node.previousSibling) {
      if (hasControl(node, isControl)) {
        const place = node.getBoundingClientRect()
        return isBeside(field, place) ? '' : nameOf(found.filter(words => !isBeside(words, place)))
      }
      if (!/\p{L}/u.test(wordsIn(node))) continue
      if (nameOf([node, ...found]).length > MAX_CHARS) return nameOf(found)
      found.unshift(node)
    }
  }
  return nameOf(found)
}

/** The words up to the next control, if the line begins with a box. In "Window ☐ Aisle ☐" they are about the next box. */
function wordsBehind(box: Element, isControl: (element: Element) => boolean): string {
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

const endsLine = (node: Node): boolean => node instanceof Element && !isInline(node)

/** Whether they stand in one line, wherever in it. */
function isBeside(words: Node, other: DOMRect): boolean {
  const range = new Range()
  range.selectNode(words)
  const one = range.getBoundingClientRect()
  // The lines of a text may overlap a little.
  return Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > 4
}
