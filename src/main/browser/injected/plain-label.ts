import { ancestorsOf, contentOf, INLINE, matches } from './components.ts'
import { clean, TYPED } from './element-text.ts'
import { textsIn } from './entries.ts'

const BOX = '[type=checkbox], [type=radio]'
/**
 * What the words before it may name. Before a text area or a list with a search mostly stands what others wrote, or what
 * was chosen. A button without a caption may do something else than the words before it say.
 */
const FIELD = `input:not(${BOX}, [type=button], [type=image], [role=combobox], [aria-autocomplete]), select`
/** Where the words before a field end. In a table with a row of headings, no cell names the next one. */
const END = 'form, [role=gridcell], table:has(th + th) td'
/** More is no name. */
const MAX_CHARS = 60
/** In pixels: by how much the lines of a text may lie over each other. */
const LINE_OVERLAP = 4

export type Predicate = (node?: Node | null) => boolean

/**
 * Tells whether a part of the page is or holds a control. It looks through each part once, and not for each field beside
 * it. No script of the page may run meanwhile.
 */
export function controlFinder(isControl: (element: Element) => boolean): Predicate {
  const known = new Map<Element, boolean>()
  const hasControl: Predicate = node => {
    if (!(node instanceof Element)) return false
    // Not every editor is listed as a control, but what was typed there is no name.
    const answer =
      known.get(node) ??
      (matches(node, '[contenteditable]') || isControl(node) || [...contentOf(node)].some(hasControl))
    known.set(node, answer)
    return answer
  }
  return hasControl
}

/**
 * What a field without a label may be called: the plain words beside it. Where these may as well be about another field,
 * it gets none, for a wrong name is worse. An HTML name such as "quantity" is surer than they are, unlike "field_12".
 */
export function plainLabelOf(field: Element, hasControl: Predicate): string {
  const isNamed = /^\D+$/.test(field.getAttribute('name') ?? '')
  let name = ''
  if (matches(field, BOX)) name = wordsBehind(field, hasControl)
  else if (matches(field, FIELD) && !isNamed) name = wordsBefore(field, hasControl)
  return name.length > MAX_CHARS ? '' : name
}

/** All words before the field in the largest part of the page that holds no other control, or else the caption before that. */
function wordsBefore(field: Element, hasControl: Predicate): string {
  let name = ''
  for (const part of ancestorsOf(field)) {
    if (matches(part, END)) break
    if (nearest(part.previousSibling, hasControl) || nearest(part.nextSibling, hasControl, 'nextSibling'))
      return name || captionBefore(part, hasControl)
    // Some labels lie in the field until something is entered, and so come behind it.
    const label = part.parentElement?.querySelector('label')
    if (!name && label && !label.control) return wordsIn(label)
    for (let node = part.previousSibling; node && name.length <= MAX_CHARS; node = node.previousSibling)
      name = clean(`${wordsIn(node)} ${name}`)
  }
  return name
}

/**
 * The words right before a part of the page that stands among other controls. In the line of one of these they may be its
 * unit, as in "[8] hours [30] minutes", and in some grids the captions stand below the fields.
 */
function captionBefore(part: Element, hasControl: Predicate): string {
  const caption = nearest(part.previousSibling, node => hasControl(node) || wordsIn(node) !== '')
  if (!caption || hasControl(caption)) return ''
  const other = nearest(caption.previousSibling, hasControl)
  const { top } = placeOf(caption)
  const isOwnLine = !other || top > placeOf(other).bottom - LINE_OVERLAP
  return isOwnLine && top < placeOf(part).bottom - LINE_OVERLAP ? wordsIn(caption) : ''
}

function placeOf(node: Node): DOMRect {
  const range = new Range()
  range.selectNode(node)
  return range.getBoundingClientRect()
}

/** All words up to the next control or the end of the line. */
function wordsBehind(box: Element, hasControl: Predicate): string {
  const isPart: Predicate = node => node instanceof Element || wordsIn(node) !== ''
  const first = box.parentElement?.querySelector(`:scope > :is(${BOX})`) ?? box
  const before = nearest(first.previousSibling, isPart)
  // In "Window ☐ Aisle ☐" they are about the next box. In a grid, all of these count as blocks.
  if (wordsIn(before) && (!endsLine(before) || endsLine(nearest(box.nextSibling, isPart, 'nextSibling'))))
    return ''
  let name = ''
  for (let node = box.nextSibling; node && name.length <= MAX_CHARS; node = node.nextSibling) {
    // In a flexible box, the words beside it count as a block.
    if (hasControl(node) || isBreak(node) || (name && endsLine(node))) break
    name = clean(`${name} ${wordsIn(node)}`)
  }
  return name
}

const isBreak: Predicate = node => node?.nodeName === 'BR'

const endsLine: Predicate = node => node instanceof Element && !INLINE.test(getComputedStyle(node).display)

/** The first such node from this one on, backwards unless told otherwise. */
function nearest(
  from: Node | null | undefined,
  isWanted: Predicate,
  side: 'previousSibling' | 'nextSibling' = 'previousSibling',
): Node | null {
  let node = from ?? null
  while (node && !isWanted(node)) node = node[side]
  return node
}

/** Empty for a mere star or dash. */
function wordsIn(node?: Node | null): string {
  const texts = node instanceof Element && !matches(node, TYPED) ? textsIn(node) : []
  const words = clean(node instanceof Text ? node.data : texts.join(' '), 200)
  return /[\p{L}\d]/u.test(words) ? words : ''
}
