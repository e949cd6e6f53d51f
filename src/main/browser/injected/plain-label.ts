import { ancestorsOf, holds, matches } from './components.ts'
import { clean } from './element-text.ts'
import { textsIn } from './entries.ts'

const BOX = '[type=checkbox], [type=radio]'
/** Without editors and lists with a search: before these mostly stands what others wrote, or what was chosen. */
const FIELD = `input:not(${BOX}, [role=combobox]), textarea, select`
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
  if (matches(field, BOX)) return wordsBehind(field, isControl)
  const isNamed = /^\D+$/.test(field.getAttribute('name') ?? '')
  return matches(field, FIELD) && !isNamed ? wordsBefore(field, isControl) : ''
}

/** All since the control before it. */
function wordsBefore(field: Element, isControl: (element: Element) => boolean): string {
  // Not every editor is listed as a control, but what was typed there is no name.
  const isOther = (part: Element) => matches(part, '[contenteditable]') || isControl(part)
  let name = ''
  for (const part of ancestorsOf(field)) {
    if (matches(part, END)) return name
    for (let node = part.previousSibling; node; node = node.previousSibling) {
      // Between two fields in a line may stand the unit of the first, as in "[8] hours [30] minutes".
      if (node instanceof Element && (isOther(node) || holds(node, isOther)))
        return isInLine(node, field) ? '' : name
      const longer = clean(`${wordsIn(node, field)} ${name}`, 200)
      if (longer.length > MAX_CHARS) return name
      if (/\p{L}/u.test(longer)) name = longer
    }
  }
  return name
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

function isInLine(part: Element, field: Element): boolean {
  const [one, other] = [part.getBoundingClientRect(), field.getBoundingClientRect()]
  // The lines of a text may overlap a little.
  return Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > 4
}
