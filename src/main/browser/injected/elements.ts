import type { ElementLocator, RawElement } from '../page-requests.ts'
import { ancestorsOf, elementsIn, find, holds, matches, treeOf } from './components.ts'
import { consequentialUses, isLink } from './consequences.ts'
import { captionOf, clean, isWholePage, labelOf, MAX_ATTRIBUTE_CHARS, textOf } from './element-text.ts'
import { isStillFor, readingOf } from './entries.ts'
import { isKnown, knownElement } from './known-elements.ts'
import { type Predicate, plainLabelOf } from './plain-label.ts'

/**
 * What an element is, as far as a person can tell. What was typed into a field or an editor is never part of it. The
 * signature also names the document: while a navigation is under way, the engine holds a script back and may run it in
 * the next one, where an element in the same place can read alike.
 * @param hasControl Given where the name counts, and not only the signature: to find the words beside a field takes a while.
 */
export function describe(
  element: Element,
  hasControl?: Predicate,
): Omit<RawElement, 'number' | 'selector' | 'state' | 'subject'> {
  // Attributes and not properties: in a form, a field named "id" takes the place of `form.id`.
  const attribute = (name: string) => (element.getAttribute(name) ?? '').slice(0, MAX_ATTRIBUTE_CHARS)
  const tag = element.tagName.toLowerCase()
  const text = clean(captionOf(element) || textOf(element), 240)
  // Not all the choices in a list, nor what a browser without frames would show. A mere "×" may be named "remove".
  const isCaption =
    /\p{L}/u.test(text) && !matches(element, 'form, select, iframe, [role=combobox], [role=listbox]')
  const label = [
    attribute('aria-label'),
    captionOf(element),
    labelOf(element),
    ...['placeholder', 'title'].map(attribute),
    isCaption && text,
  ].find(Boolean)
  const name = clean(label || attribute('name') || text, 160)
  const consequential = consequentialUses(element)
  // As in "Ends in 9:58".
  const mayCountDown = /\d/.test(name) && !consequential.includes('click') && isLink(element)
  const signature = JSON.stringify([
    performance.timeOrigin,
    location.origin,
    tag,
    ...['role', 'id', 'name', 'type'].map(attribute),
    mayCountDown ? name.replace(/\d/g, '') : name,
    // Of other buttons it may count something, as in "Like 203".
    consequential.includes('click') && text,
    consequential,
  ])
  const role = isWholePage(element) ? 'current page' : attribute('role') || fieldTypeOf(element)
  return {
    signature,
    tag,
    role,
    // Not part of the signature: the words beside a field may change with what is entered.
    name: (!label && hasControl && plainLabelOf(element, hasControl)) || name,
    text: frameAddressOf(element) || text,
    disabled: isDisabled(element),
    consequential,
  }
}

const INTERACTIVE =
  'a[href], button, input, textarea, select, summary, [role], [contenteditable="true"], [tabindex]:not([tabindex="-1"])'

export const isUsable = (element: Element): boolean =>
  isPressable(element) && (isMarked(element) || !holds(element, isPressable))

const isMarked = (element: Element): boolean =>
  matches(element, INTERACTIVE) || frameAddressOf(element) !== ''

const isPressable = (element: Element): boolean =>
  (isMarked(element) || isPlainButton(element)) && isVisible(element)

/**
 * The days of many calendars, and the choices of many lists, are plain elements with a script behind them. Only the hand
 * that the pointer becomes over them gives them away. All within inherits it, so the outermost one is meant, unless it
 * holds what can be pressed itself. On a button it may begin at the icon.
 */
function isPlainButton(element: Element): boolean {
  if (!hasHand(element)) return false
  const parts = ancestorsOf(element)
  const isOutermost = !parts[1] || !hasHand(parts[1])
  return isOutermost && !parts.some(part => matches(part, 'a[href], button, label, select'))
}

const hasHand = (element: Element): boolean => getComputedStyle(element).cursor === 'pointer'

/** Longer ones cannot be opened. */
const MAX_ADDRESS_CHARS = 4096
const MIN_FRAME_SIDE = 320

/**
 * The address of a frame that may hold what the page is about, such as a booking form; else empty. Advertisements and
 * trackers are mostly smaller, and films may fill the screen.
 */
export function frameAddressOf(element: Element): string {
  if (!(element instanceof HTMLIFrameElement) || element.allowFullscreen) return ''
  // For an empty one the engine gives the address of the page itself.
  if (!element.getAttribute('src')) return ''
  const { src, offsetWidth, offsetHeight } = element
  const isLarge = Math.min(offsetWidth, offsetHeight) > MIN_FRAME_SIDE
  return isLarge && /^https?:/.test(src) && src.length <= MAX_ADDRESS_CHARS ? src : ''
}

/** All that read like this element, which is among them. */
export function alikeTo(element: Element): Element[] {
  const reading = readingOf(element)
  const isAlike = (other: Element) =>
    other.localName === element.localName && readingOf(other) === reading && isUsable(other)
  return [...elementsIn(document)].filter(other => other === element || isAlike(other))
}

/** Tells a choice from a text, and in which form a date is wanted. */
const fieldTypeOf = (element: Element): string | null =>
  element instanceof HTMLInputElement && element.type !== 'text' ? element.type : null

/**
 * Whether a key would reach it: also by something within it, such as the field in a list of choices, but not by a button
 * that orders or sends, which the person was not asked about.
 */
export function hasFocus(element: Element): boolean {
  const active = activeElement()
  if (active === element) return true
  const isWithin = !isWholePage(element) && element.contains(treeOf(element).activeElement)
  return isWithin && !consequentialUses(active).includes('Enter')
}

/** What has the focus, in whichever tree. */
export function activeElement(): Element {
  let element = document.activeElement ?? document.documentElement
  while (element.shadowRoot?.activeElement) element = element.shadowRoot.activeElement
  return element
}

/** Also by its fieldset. */
export const isDisabled = (element: Element): boolean =>
  matches(element, ':disabled') || element.getAttribute('aria-disabled') === 'true'

export function isVisible(element: Element): boolean {
  // An element with `display: none` has no box either.
  const { width, height } = element.getBoundingClientRect()
  if (width > 0 && height > 0 && getComputedStyle(element).visibility !== 'hidden') return true
  return matches(element, '[type=checkbox], [type=radio]') && placesOfBox(element).some(isVisible)
}

/** Where a site shows a box that it draws itself, and hides the true one. */
function placesOfBox(box: Element): Element[] {
  const next = box.nextElementSibling
  const [place] = box.getClientRects()
  const places = [
    box.closest('label'),
    next instanceof HTMLLabelElement && next.control === box && next,
    place && place.width * place.height === 0 && box.parentElement,
  ]
  return places.filter(place => place instanceof Element)
}

/**
 * Finds an element again; "stale" when another has taken its place, or it no longer reads the same.
 * @param known Given to look at an element that was found before.
 */
export function locate(
  { number, selector, signature, subject }: ElementLocator,
  known = number === undefined ? undefined : knownElement(number),
): Element | 'invalid-selector' | 'missing' | 'stale' {
  let element: Element | null
  try {
    element = known ?? find(selector)
  } catch {
    return 'invalid-selector'
  }
  if (!element) return 'missing'
  if (signature === null) return element
  // Where an entry is gone, the next one has moved up to its place.
  if (number !== undefined && !known && isKnown(element)) return 'stale'
  if (describe(element).signature !== signature) return 'stale'
  return subject === undefined || isLink(element) || isStillFor(subject, element, alikeTo(element))
    ? element
    : 'stale'
}
