/** Selected text of an answer and where it stands, in pixels of the window. */
export interface SelectionAnchor {
  quote: string
  centre: number
  top: number
  bottom: number
  messageLeft: number
  messageRight: number
}

export interface Size {
  width: number
  height: number
}

const MAX_QUOTE = 2000
const INSET = 8

/** Nothing unless a few characters are selected, and all of them within one answer. */
export function readSelection(selection: Selection | null): SelectionAnchor | undefined {
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return undefined
  const range = selection.getRangeAt(0)
  const ancestor = range.commonAncestorContainer
  const message = (ancestor instanceof Element ? ancestor : ancestor.parentElement)?.closest(
    '[data-message-selection]',
  )
  if (!message) return undefined
  const text = selection.toString().trim()
  const { left, width, height, top, bottom } = range.getBoundingClientRect()
  if (text.length < 2 || (width === 0 && height === 0)) return undefined

  const bounds = message.getBoundingClientRect()
  const quote = text.length > MAX_QUOTE ? `${text.slice(0, MAX_QUOTE)}…` : text
  return {
    quote,
    centre: left + width / 2,
    top,
    bottom,
    messageLeft: bounds.left,
    messageRight: bounds.right,
  }
}

/** Above the selection if there is room, else below it, and never beyond the sides of its message. */
export function placeToolbar(anchor: SelectionAnchor, toolbar: Size, window: Size) {
  const from = Math.max(0, anchor.messageLeft) + INSET
  const to = Math.min(window.width, anchor.messageRight) - INSET
  const half = toolbar.width / 2
  const centre = from + half > to - half ? (from + to) / 2 : clamp(anchor.centre, from + half, to - half)
  const above = anchor.top - INSET - toolbar.height
  const below = clamp(anchor.bottom + INSET, INSET, window.height - toolbar.height - INSET)
  return { left: centre - half, top: above >= INSET ? above : below, maxWidth: Math.max(0, to - from) }
}

const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(max, value))
