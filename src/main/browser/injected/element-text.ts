import { contentOf, matches, renderedText, treeOf } from './components.ts'

export const MAX_ATTRIBUTE_CHARS = 200

/** Holds what may have been typed, or no text for a person. */
export const TYPED = 'select, textarea, [contenteditable], script, style, noscript'

/** What stands beside a field: often all that tells one choice from another. */
export function labelOf(element: Element): string {
  const ids = (element.getAttribute('aria-labelledby') ?? '').split(/\s+/)
  const named = ids.flatMap(id => treeOf(element).getElementById(id) ?? [])
  // To find them, the engine looks through the whole page.
  const mayHaveLabels = element.closest('label') || element.hasAttribute('id')
  const labels = mayHaveLabels && (element as HTMLInputElement).labels
  const [label] = labels instanceof NodeList ? labels : []
  const shown = (named.length > 0 ? named : label ? [label] : []).filter(label => !label.closest(TYPED))
  return clean(shown.map(wordsOf).join(' '), MAX_ATTRIBUTE_CHARS)
}

/** Without those of fields within, which may have been typed. */
function wordsOf(element: Element): string {
  let words = ''
  const read = (part: Element) => {
    for (const node of contentOf(part)) {
      if (node instanceof Text) words += node.data
      else if (node instanceof Element && !matches(node, TYPED)) read(node)
    }
  }
  read(element)
  return words
}

/** What a person reads on a button that is an input. */
export function captionOf(element: Element): string {
  if (!(element instanceof HTMLInputElement)) return ''
  const { type, value } = element
  if (type === 'submit') return value || 'Submit'
  if (type === 'reset') return value || 'Reset'
  return type === 'button' ? value : ''
}

/** What stands for the words on a button that is a picture. */
function pictureOf(button: Element): string {
  const words = Array.from(
    button.querySelectorAll('[alt], [aria-label], [title], svg > title'),
    part => part.getAttribute('alt') || part.ariaLabel || part.getAttribute('title') || part.textContent,
  )
  return [button.getAttribute('alt'), ...words].filter(Boolean).join(' ')
}

export function textOf(element: Element): string {
  if (element instanceof HTMLTextAreaElement || isEditor(element) || isWholePage(element)) return ''
  const text = (element instanceof HTMLElement && renderedText(element)) || wordsOf(element)
  return text.trim() ? text : pictureOf(element)
}

/** Where a long word may be broken, as in "be-stellen": a mark that mostly nobody sees. */
const BREAKS = /[\u00ad\u200b]/g

export const clean = (text: string, size?: number) =>
  text.replace(BREAKS, '').replace(/\s+/g, ' ').trim().slice(0, size)

/** For comparing texts: fields of one line drop line breaks, and fields for an address the spaces around it. */
export const essenceOf = (text: unknown) => String(text).replace(/\s/g, '').toLowerCase()

/** The outermost element of a text that can be edited in place. */
export const isEditor = (element: Element): boolean =>
  element instanceof HTMLElement && element.isContentEditable && !element.parentElement?.isContentEditable

/** Has the focus when nothing else does. */
export const isWholePage = (element: Element): boolean => matches(element, 'html, body')
