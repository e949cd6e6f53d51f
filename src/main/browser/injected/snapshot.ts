import type { RawElement } from '../page-requests.ts'
import { elementsIn, INTO_SHADOW, treeOf } from './components.ts'
import { withFormsKnown } from './consequences.ts'
import { stateOf } from './element-state.ts'
import { activeElement, alikeTo, describe, isUsable } from './elements.ts'
import { subjectsOf } from './entries.ts'
import { numberOf } from './known-elements.ts'
import { controlFinder, type Predicate } from './plain-label.ts'

/** A page could make its ids, and with them the answer, as long as it likes. */
const MAX_ID_CHARS = 200

/** The visible interactive elements, in document order. */
export function snapshot(limit: number): RawElement[] {
  // With some of those that follow, or the entry of the last "Delete" would reach to the end of the page.
  const usable: Element[] = []
  for (const element of elementsIn(document)) {
    if (usable.length === 2 * limit) break
    if (isUsable(element)) usable.push(element)
  }
  const elements = usable.slice(0, limit)
  const paths = new Map<Element, string>()
  const hasControl = controlFinder(isUsable)
  return withFormsKnown(() => {
    const subjects = subjectsOf(usable, new Set(elements))
    return elements.map(element => rawElement(element, subjects, hasControl, paths))
  })
}

/** Where a key would go. */
export function focusedElement(): RawElement {
  const element = activeElement()
  return rawElement(element, subjectsOf(alikeTo(element)), controlFinder(isUsable))
}

const rawElement = (
  element: Element,
  subjects: Map<Element, string>,
  hasControl: Predicate,
  paths?: Map<Element, string>,
): RawElement => ({
  number: numberOf(element),
  selector: selectorOf(element, paths),
  ...describe(element, hasControl),
  state: stateOf(element),
  subject: subjects.get(element) ?? '',
})

/** A selector that leads to the element from the nearest unique id, or from the body. Siblings share `known`. */
export function selectorOf(element: Element, known = new Map<Element, string>()): string {
  const path = known.get(element) ?? newPath(element, known)
  known.set(element, path)
  return path
}

function newPath(element: Element, known: Map<Element, string>): string {
  const tree = treeOf(element)
  const intoTree = tree instanceof ShadowRoot ? selectorOf(tree.host, known) + INTO_SHADOW : ''
  const id = uniqueId(element, tree)
  if (id) return intoTree + id
  const parent = element.parentElement
  const step = `${CSS.escape(element.localName)}:nth-of-type(${positionOf(element)})`
  if (parent && parent !== document.documentElement) return `${selectorOf(parent, known)} > ${step}`
  return intoTree ? `${intoTree}:host > ${step}` : step
}

function uniqueId(element: Element, tree: Document | ShadowRoot): string | undefined {
  const id = element.getAttribute('id')
  if (!id || id.length > MAX_ID_CHARS) return undefined
  const selector = `#${CSS.escape(id)}`
  return tree.querySelectorAll(selector).length === 1 ? selector : undefined
}

function positionOf(element: Element): number {
  const { localName } = element
  let position = 1
  for (let sibling = element.previousElementSibling; sibling; sibling = sibling.previousElementSibling) {
    if (sibling.localName === localName) position++
  }
  return position
}
