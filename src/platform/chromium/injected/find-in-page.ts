/**
 * Searches the page's text afresh on each call and paints the matches with the CSS highlight API,
 * which leaves the page's elements untouched. Only the position in `current` and the style sheet
 * last between calls, so stepping on follows the page even when its text has changed.
 */
const ALL = 'orvo-found'
const CURRENT = 'orvo-found-current'

let style: CSSStyleSheet | undefined
/**
 * Counted from 0 here, but from 1 in what `find` returns.
 */
let current = 0

/** Marks every place of a text and shows one of them. Texts that run across elements are not found. */
export function find(
  text: string,
  { forward, begin }: { forward: boolean; begin: boolean },
): { matches: number; current: number } {
  const places = text === '' ? [] : placesOf(text)
  if (places.length === 0) {
    endFind()
    return { matches: 0, current: 0 }
  }
  // Adding the length keeps a step back from 0 positive: with 3 places, (0 - 1 + 3) % 3 is 2, the
  // last one. The remainder also brings an old position back into range when fewer places are
  // left.
  if (begin) current = forward ? 0 : places.length - 1
  else current = (current + (forward ? 1 : -1) + places.length) % places.length
  if (!style) {
    style = new CSSStyleSheet()
    style.replaceSync(
      `::highlight(${ALL}) { background: #ffe066; color: #000 } ::highlight(${CURRENT}) { background: #ff922b; color: #000 }`,
    )
    document.adoptedStyleSheets.push(style)
  }
  const here = places[current] as Range
  CSS.highlights.set(ALL, new Highlight(...places))
  CSS.highlights.set(CURRENT, new Highlight(here))
  here.startContainer.parentElement?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  return { matches: places.length, current: current + 1 }
}

export function endFind(): void {
  CSS.highlights.delete(ALL)
  CSS.highlights.delete(CURRENT)
  getSelection()?.removeAllRanges()
}

function placesOf(text: string): Range[] {
  // The expression's own rule ignores case without moving any position, which lower-casing the page would.
  const pattern = new RegExp(text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'), 'giu')
  const places: Range[] = []
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) {
    const node = walker.currentNode as Text
    for (const match of node.data.matchAll(pattern)) {
      // Checked only once a text node has a match, and a hidden parent rules out the whole node,
      // hence `break`.
      if (!node.parentElement?.checkVisibility({ visibilityProperty: true })) break
      const range = new Range()
      range.setStart(node, match.index)
      range.setEnd(node, match.index + match[0].length)
      places.push(range)
    }
  }
  return places
}
