// biome-ignore-all lint/performance/useDomNodeTextContent: only the rendered text tells what is drawn
/**
 * What has `content-visibility: auto`, as the chapters of long pages do, is drawn only near the view, and `innerText` leaves
 * out what is not drawn. So for the moment in which a page is read, all of it is drawn.
 */

/** The page gets no chance to show it: `work` is done within one turn of its event loop. */
export function withAllDrawn<T>(page: Element, work: () => T): T {
  const drawn: (() => void)[] = []
  const { scrollY: top } = window
  try {
    // What is drawn can hold further such parts.
    for (let parts = undrawnIn([page]); parts.length > 0; parts = undrawnIn(parts)) {
      // All are measured first: the engine lays the page out anew after each change.
      const sized = parts.map(part => {
        const { width, height } = getComputedStyle(part)
        return { part, width, height }
      })
      // One by one, so that what is drawn already is undone even if a later one fails.
      for (const part of sized) drawn.push(draw(part))
    }
    return work()
  } finally {
    for (const undo of drawn) undo()
    // All drawn, the page can be shorter, and the engine then scrolls up.
    if (window.scrollY !== top) scrollTo({ top, behavior: 'instant' })
  }
}

/** Does not look into what it finds: asked about an element there, the engine lays out the whole part. */
function undrawnIn(elements: readonly Element[]): HTMLElement[] {
  const found: HTMLElement[] = []
  const search = (tree: Element | ShadowRoot) => {
    for (let child = tree.firstElementChild; child; child = child.nextElementSibling) {
      if (isUndrawn(child)) found.push(child)
      else searchAll(child)
    }
  }
  const searchAll = (element: Element) => {
    search(element)
    if (element.shadowRoot) search(element.shadowRoot)
  }
  elements.forEach(searchAll)
  return found
}

function isUndrawn(element: Element): element is HTMLElement {
  const { contentVisibility } = getComputedStyle(element)
  if (contentVisibility !== 'auto' || !(element instanceof HTMLElement)) return false
  const content = [...element.childNodes, ...(element.shadowRoot?.childNodes ?? [])]
  // A picture that is drawn has no text either.
  const isDrawn = (node: Node) =>
    node instanceof Element && node.checkVisibility({ contentVisibilityAuto: true })
  return content.length > 0 && element.innerText === '' && !content.some(isDrawn)
}

/**
 * The part keeps its size, also the one that the engine remembers for it ("auto"), or the page would move. Returns the
 * function that undoes it.
 */
function draw({ part, width, height }: { part: HTMLElement; width: string; height: string }): () => void {
  // In a form, a field named "style" takes the place of `form.style`.
  const style: CSSStyleDeclaration = Reflect.get(HTMLElement.prototype, 'style', part)
  const attribute = part.getAttribute('style')
  const before = style.cssText
  const changes = {
    'content-visibility': 'visible',
    contain: 'strict',
    'contain-intrinsic-size': 'auto none',
    flex: 'none',
    width,
    height,
  }
  for (const [name, value] of Object.entries(changes)) style.setProperty(name, value, 'important')
  return () => {
    style.cssText = before
    // Unlike this, `removeAttribute` leaves an empty one.
    if (attribute === null) part.toggleAttribute('style', false)
    // The page's own rules may ask for its very words.
    else if (attribute !== part.getAttribute('style')) part.setAttribute('style', attribute)
  }
}
