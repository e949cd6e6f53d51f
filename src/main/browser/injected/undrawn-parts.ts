// biome-ignore-all lint/performance/useDomNodeTextContent: only the rendered text tells what is drawn
/**
 * What has `content-visibility: auto`, as the chapters of long pages do, is drawn only near the view, and `innerText` leaves
 * out what is not drawn. So for the moment in which a page is read, all of it is drawn.
 */

/** The page gets no chance to show it: `work` is done within one turn of its event loop. */
export function withAllDrawn<T>(page: Element, work: () => T): T {
  const drawn: (() => void)[] = []
  try {
    // What is drawn can hold further such parts.
    for (let parts = undrawnIn([page]); parts.length > 0; parts = undrawnIn(parts)) {
      const heights = parts.map(part => getComputedStyle(part).height)
      for (const [at, part] of parts.entries()) drawn.push(draw(part, heights[at] ?? ''))
    }
    return work()
  } finally {
    for (const undo of drawn) undo()
  }
}

/** Does not look into what it finds: asked about an element there, the engine lays out the whole part. */
function undrawnIn(elements: readonly Element[]): HTMLElement[] {
  const found: HTMLElement[] = []
  const search = (tree: Node | null) =>
    tree && document.createTreeWalker(tree, NodeFilter.SHOW_ELEMENT, look).nextNode()
  const look = (node: Node) => {
    if (isUndrawn(node as Element)) {
      found.push(node as HTMLElement)
      return NodeFilter.FILTER_REJECT
    }
    search((node as Element).shadowRoot)
    return NodeFilter.FILTER_SKIP
  }
  for (const element of elements) {
    search(element)
    search(element.shadowRoot)
  }
  return found
}

const isUndrawn = (element: Element): boolean =>
  getComputedStyle(element).contentVisibility === 'auto' &&
  element instanceof HTMLElement &&
  element.hasChildNodes() &&
  element.innerText === ''

/** Keeps the part's height, or the page would jump. Returns the function that undoes it. */
function draw({ style }: HTMLElement, height: string): () => void {
  const changes = Object.entries({ 'content-visibility': 'visible', contain: 'strict', height })
  const before = changes.map(
    ([name]) => [name, style.getPropertyValue(name), style.getPropertyPriority(name)] as const,
  )
  for (const [name, value] of changes) style.setProperty(name, value, 'important')
  return () => {
    for (const property of before) style.setProperty(...property)
  }
}
