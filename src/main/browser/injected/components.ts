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

/** For what may be a form: a field named "matches" takes the place of its method. */
export const matches = (element: Element, selector: string): boolean =>
  Element.prototype.matches.call(element, selector)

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

const holdsComponent = (element: Element): boolean =>
  [element, ...element.querySelectorAll('*')].some(
    ({ shadowRoot, localName }) => shadowRoot !== null || localName === 'slot',
  )

/** The values of `display` that leave an element within its line. */
export const INLINE = /^(inline|contents)/

/** The text as a person reads it. A sentence stays in one line, whatever elements it is made of. */
export function renderedText(element: HTMLElement): string {
  if (!holdsComponent(element)) return element.innerText
  const lines: string[] = []
  let line = ''
  const endLine = () => {
    // A tab ends each cell of a table, and an empty one is a column too.
    lines.push(line.replace(/^[^\S\t]+/, '').trimEnd())
    line = ''
  }
  const read = (element: HTMLElement) => {
    if (!holdsComponent(element)) {
      line += element.innerText
      return
    }
    const { whiteSpace, visibility } = getComputedStyle(element)
    const keepsSpaces = whiteSpace.startsWith('pre')
    for (const node of contentOf(element)) {
      if (node instanceof Text && visibility === 'visible') {
        const text = keepsSpaces ? node.data : node.data.replace(/\s+/g, ' ')
        line += /\s/.test(line.slice(-1)) && !keepsSpaces ? text.trimStart() : text
      }
      // A "noscript" is not drawn either, and would tell the agent to turn scripts on.
      if (!(node instanceof HTMLElement) || node.localName === 'noscript') continue
      const { display } = getComputedStyle(node)
      // Hidden, such as what a closed "details" holds. `checkVisibility` says so of all that has no box of its own, too.
      if (display !== 'contents' && !node.checkVisibility()) continue
      if (display === 'table-cell') {
        const cell = renderedText(node)
        line += cell.includes('\n') ? `\n${cell}\n\t` : `${cell}\t`
        continue
      }
      const isInline = INLINE.test(display) && node.localName !== 'br'
      if (!isInline) endLine()
      read(node)
      if (!isInline) endLine()
    }
  }
  read(element)
  endLine()
  return lines.filter(Boolean).join('\n')
}

/** The element first, and then all that it is drawn in. */
export function ancestorsOf(element: Element): Element[] {
  const ancestors: Element[] = []
  let at: Element | undefined = element
  while (at) {
    ancestors.push(at)
    at = at.assignedSlot ?? at.parentElement ?? (treeOf(at) as ShadowRoot).host
  }
  return ancestors
}

/** What is drawn in the element: of a component its own tree, and in the place of a slot what the page gave for it. */
export function contentOf(element: Element): Iterable<Node> {
  const given = element instanceof HTMLSlotElement ? element.assignedNodes() : []
  return given.length > 0 ? given : (element.shadowRoot ?? element).childNodes
}

/** Whether such an element is drawn in this one. */
export const holds = (element: Element, isWanted: (part: Element) => boolean): boolean =>
  [...contentOf(element)].some(node => node instanceof Element && (isWanted(node) || holds(node, isWanted)))
