import type { RawElement } from '../page-requests.ts'
import { describe, isVisible } from './elements.ts'

const INTERACTIVE =
  'a[href], button, input, textarea, select, [role], [contenteditable="true"], [tabindex]:not([tabindex="-1"])'

/** A page could make its ids, and with them the answer, as long as it likes. */
const MAX_ID_CHARS = 200

/** The visible interactive elements, in document order. */
export function snapshot(limit: number): RawElement[] {
  const paths = new Map<Element, string>()
  const elements: RawElement[] = []
  for (const element of document.querySelectorAll(INTERACTIVE)) {
    if (elements.length === limit) break
    if (isVisible(element)) elements.push({ selector: pathOf(element, paths), ...describe(element) })
  }
  return elements
}

/** A selector that leads to the element from the nearest unique id, or from the body. Siblings share `known`. */
function pathOf(element: Element, known: Map<Element, string>): string {
  let path = known.get(element) ?? uniqueId(element)
  if (path === undefined) {
    const parent = element.parentElement
    const step = `${CSS.escape(element.localName)}:nth-of-type(${positionOf(element)})`
    path = parent && parent !== document.documentElement ? `${pathOf(parent, known)} > ${step}` : step
  }
  known.set(element, path)
  return path
}

function uniqueId(element: Element): string | undefined {
  const id = element.getAttribute('id')
  if (!id || id.length > MAX_ID_CHARS) return undefined
  const selector = `#${CSS.escape(id)}`
  return document.querySelectorAll(selector).length === 1 ? selector : undefined
}

function positionOf(element: Element): number {
  const { localName } = element
  let position = 1
  for (let sibling = element.previousElementSibling; sibling; sibling = sibling.previousElementSibling) {
    if (sibling.localName === localName) position++
  }
  return position
}
