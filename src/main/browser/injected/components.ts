// biome-ignore-all lint/performance/useDomNodeTextContent: the agent is to read what a person sees
/**
 * Web components keep their content in shadow trees, which selectors and `innerText` leave out. Whole sites are made of
 * them. Closed trees stay out of reach.
 */

/** Stands between the selectors that lead from one tree into the next. It is no CSS. */
export const INTO_SHADOW = ' >>> '

/** All within, a component's own content before what the page puts into it. */
export function* elementsIn(root: Document | ShadowRoot): Generator<Element> {
  for (const element of root.querySelectorAll('*')) {
    yield element
    if (element.shadowRoot) yield* elementsIn(element.shadowRoot)
  }
}

export const treeOf = (element: Element) => element.getRootNode() as Document | ShadowRoot

/** Throws for what is no selector. */
export function find(selector: string): Element | null {
  let tree: Document | ShadowRoot | null | undefined = document
  let element: Element | null = null
  for (const part of selector.split(INTO_SHADOW)) {
    element = tree?.querySelector(part) ?? null
    tree = element?.shadowRoot
  }
  return element
}

/** The text as a person reads it. */
export function renderedText(element: HTMLElement): string {
  const isComponent = ({ shadowRoot, localName }: Element) => shadowRoot !== null || localName === 'slot'
  if (![element, ...element.querySelectorAll('*')].some(isComponent)) return element.innerText
  const texts = Array.from(contentOf(element), node => {
    if (node instanceof Text) return node.data.trim()
    if (!(node instanceof HTMLElement) || getComputedStyle(node).display === 'none') return ''
    // A "noscript" is not drawn either, and would tell the agent to turn scripts on.
    return node.localName === 'noscript' ? '' : renderedText(node).trim()
  })
  return texts.filter(Boolean).join('\n')
}

/** What is drawn in the element: of a component its own tree, and in the place of a slot what the page gave for it. */
function contentOf(element: Element): ArrayLike<Node> {
  const given = element instanceof HTMLSlotElement ? element.assignedNodes() : []
  return given.length > 0 ? given : (element.shadowRoot ?? element).childNodes
}
