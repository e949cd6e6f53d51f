/**
 * The elements that the agent has references to, by their selectors. What loads while the person reads the card moves an
 * element, and can put another in its place that reads alike, such as the "Delete" of the mail above. Each request runs a
 * script of its own, but all in one world, which lasts as long as the document.
 */
// No text: an element of the page with that id would pass for the value.
const KNOWN = Symbol.for('known elements')
const world = globalThis as { [KNOWN]?: Map<string, WeakRef<Element>> }
world[KNOWN] ??= new Map()
const known = world[KNOWN]

export const forgetElements = (): void => known.clear()

export function rememberElement(selector: string, element: Element): void {
  known.set(selector, new WeakRef(element))
}

/** Undefined once it has left the page: many sites draw the same element anew. */
export function knownElement(selector: string): Element | undefined {
  const element = known.get(selector)?.deref()
  return element?.isConnected ? element : undefined
}
