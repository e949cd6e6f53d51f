/**
 * The elements that the agent has references to, each by a number. What loads while the person reads the card moves an
 * element, and can put another in its place that reads alike, such as the "Delete" of the mail above. Each request runs a
 * script of its own, but all in one world, which lasts as long as the document.
 */
// No text: an element of the page with that id would pass for the value.
const KNOWN = Symbol.for('known elements')
const world = globalThis as {
  [KNOWN]?: { numbers: WeakMap<Element, number>; elements: WeakRef<Element>[] }
}
world[KNOWN] ??= { numbers: new WeakMap(), elements: [] }
const { numbers, elements } = world[KNOWN]

/** An element keeps its number for good. */
export function numberOf(element: Element): number {
  const number = numbers.get(element) ?? elements.push(new WeakRef(element)) - 1
  numbers.set(element, number)
  return number
}

export const isKnown = (element: Element): boolean => numbers.has(element)

/** Undefined once it has left the page: many sites draw the same element anew. */
export function knownElement(number: number): Element | undefined {
  const element = elements[number]?.deref()
  return element?.isConnected ? element : undefined
}
