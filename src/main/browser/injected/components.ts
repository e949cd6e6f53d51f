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

/**
 * What has `content-visibility: auto` is drawn only near the view, as is usual for the chapters of long pages. Until then
 * its `innerText` is empty.
 */
const isUndrawn = (part: Element): boolean =>
  getComputedStyle(part).contentVisibility === 'auto' && (part as HTMLElement).innerText === ''

/** The undrawn parts in an element, and all that is around them. It does not look into them, which would take long. */
function findUndrawn(root: Element) {
  const parts = new Set<Element>()
  const around = new Set<Element>()
  const look = (element: Element): boolean => {
    let isAround = isUndrawn(element)
    if (isAround) parts.add(element)
    else
      for (const tree of [element, element.shadowRoot])
        for (let child = tree?.firstElementChild; child; child = child.nextElementSibling)
          if (look(child)) isAround = true
    if (isAround) around.add(element)
    return isAround
  }
  look(root)
  return { parts, around }
}

/** What stands in these was typed, or is for browsers that do not know them. */
const WITHOUT_TEXT = 'textarea, noscript, canvas, iframe, audio, video'

/**
 * The text as a person reads it. A sentence stays in one line, whatever elements it is made of.
 * @param undrawnChars About how much to read of the undrawn parts, which a person sees after scrolling.
 */
export function renderedText(element: HTMLElement, undrawnChars = 0): string {
  const undrawn = undrawnChars > 0 ? findUndrawn(element) : undefined
  const isWhole = (part: Element) => !undrawn?.around.has(part) && !holdsComponent(part)
  if (isWhole(element)) return element.innerText
  let charsLeft = undrawnChars
  const lines: string[] = []
  let line = ''
  const laidOut = new Set<Element>()
  /** Has the engine lay out a part with those after it: one by one takes seconds where each line of a page is a part. */
  const layOut = (part: Element) => {
    const range = document.createRange()
    range.setStartBefore(part)
    let chars = 0
    for (let next: Element | null = part; next && chars < charsLeft; next = next.nextElementSibling) {
      laidOut.add(next)
      range.setEndAfter(next)
      chars += next.textContent.length
    }
    range.getBoundingClientRect()
  }
  const endLine = () => {
    // Each cell of a row ends with a tab, which tells nothing after the last one.
    lines.push(line.replace(/^[^\S\t]+|\t?[^\S\t]*$/g, ''))
    line = ''
  }
  const read = (element: HTMLElement, isWithinUndrawn: boolean) => {
    const { display } = getComputedStyle(element)
    if (display === 'none') return
    if (display === 'table-cell') {
      // It is read apart, so that a single line stays in the row.
      const [above, row] = [lines.length, line]
      line = ''
      readContent(element, isWithinUndrawn)
      endLine()
      const cell = lines.splice(above).filter(Boolean).join('\n')
      line = `${row}${cell.includes('\n') ? `\n${cell}\n` : cell}\t`
      return
    }
    const isInline = /^(inline|contents)/.test(display) && element.localName !== 'br'
    if (!isInline) endLine()
    readContent(element, isWithinUndrawn)
    if (!isInline) endLine()
  }
  const readContent = (element: HTMLElement, isWithinUndrawn: boolean) => {
    if (matches(element, WITHOUT_TEXT)) return
    const isUndrawn = isWithinUndrawn || undrawn?.parts.has(element) === true
    if (isUndrawn && charsLeft <= 0) return
    // Asked only for its style, what is not drawn would have no size the next time.
    if (isUndrawn && !isWithinUndrawn && !laidOut.has(element)) layOut(element)
    if (!isUndrawn && isWhole(element)) {
      line += element.innerText
      return
    }
    const { whiteSpace, visibility, contentVisibility } = getComputedStyle(element)
    if (contentVisibility === 'hidden') return
    const keepsSpaces = whiteSpace.startsWith('pre')
    const isClosed = matches(element, 'details:not([open])')
    for (const node of contentOf(element)) {
      if (isClosed && node.nodeName !== 'SUMMARY') continue
      if (node instanceof HTMLElement) read(node, isUndrawn)
      if (!(node instanceof Text) || (isUndrawn && visibility !== 'visible')) continue
      const text = keepsSpaces ? node.data : node.data.replace(/\s+/g, ' ')
      line += !keepsSpaces && ' \t'.includes(line.slice(-1)) ? text.trimStart() : text
      if (isUndrawn) charsLeft -= text.trim().length
    }
  }
  readContent(element, false)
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
