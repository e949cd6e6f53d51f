// biome-ignore-all lint/performance/useDomNodeTextContent: the agent is to read what a person sees
import type { ElementLocator, RawElement } from '../page-requests.ts'

const LABEL_ATTRIBUTES = ['aria-label', 'placeholder', 'title', 'name']

/** What an element is, as far as a person can tell. The value of a form field is never part of it. */
export function describe(element: Element): Omit<RawElement, 'selector'> {
  // Attributes and not properties: in a form, a field named "id" takes the place of `form.id`.
  const attribute = (name: string) => element.getAttribute(name) ?? ''
  const tag = element.tagName.toLowerCase()
  const text = clean(textOf(element), 240)
  const name = clean(LABEL_ATTRIBUTES.map(attribute).find(Boolean) ?? text, 160)
  const signature = JSON.stringify([tag, ...['role', 'id', 'name', 'type'].map(attribute), name.slice(0, 80)])
  return { signature, tag, role: element.getAttribute('role'), name, text, disabled: isDisabled(element) }
}

function textOf(element: Element): string {
  if (element instanceof HTMLTextAreaElement) return ''
  const rendered = element instanceof HTMLElement ? element.innerText : ''
  // The text content of a text area is its value, or was when the page loaded.
  return rendered || (element.querySelector('textarea') ? '' : (element.textContent ?? ''))
}

const clean = (text: string, size: number) => text.replace(/\s+/g, ' ').trim().slice(0, size)

export const isDisabled = (element: Element): boolean =>
  ('disabled' in element && element.disabled === true) || element.getAttribute('aria-disabled') === 'true'

export function isVisible(element: Element): boolean {
  // An element with `display: none` has no box either.
  const { width, height } = element.getBoundingClientRect()
  return width > 0 && height > 0 && getComputedStyle(element).visibility !== 'hidden'
}

/** Finds an element again; "stale" when another has taken its place, or it no longer reads the same. */
export function locate({
  selector,
  signature,
}: ElementLocator): Element | 'invalid-selector' | 'missing' | 'stale' {
  let element: Element | null
  try {
    element = document.querySelector(selector)
  } catch {
    return 'invalid-selector'
  }
  if (!element) return 'missing'
  return signature === null || describe(element).signature === signature ? element : 'stale'
}
