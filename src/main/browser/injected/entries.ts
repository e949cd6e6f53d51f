/**
 * Tells buttons and boxes that read alike, such as the "Delete" of each mail, by their entries: what stands around each of
 * them. Many frameworks draw a changed list into the same elements, so that a button may belong to another mail by the
 * time of the click.
 */
import { ancestorsOf, contentOf, matches } from './components.ts'
import { isLink } from './consequences.ts'
import { captionOf, clean, isWholePage, MAX_ATTRIBUTE_CHARS, TYPED } from './element-text.ts'

const LIST_ENTRY =
  'li, tr, article, dialog, [role=listitem], [role=row], [role=article], [role=dialog], [role=alertdialog]'

/** An entry can be as long as the page: that of the last button of its kind is all of it. */
const MAX_COMPARED_CHARS = 5000

/** What stands on it. Digits are left out, since a price may differ. */
export const readingOf = (element: Element): string =>
  [
    element.localName,
    captionOf(element),
    (element.textContent ?? '').slice(0, MAX_ATTRIBUTE_CHARS),
    ...['type', 'role', 'aria-label', 'title'].map(name => element.getAttribute(name)),
  ]
    .join()
    .replace(/\d+/g, '')

/**
 * Returns the function that finds the entry of each of these elements: the largest part of the page that holds no other of
 * them, whatever its tags. Where that says nothing, it is the list entry.
 */
function entriesOf(alike: Element[]): (element: Element) => Element {
  const parts = new Set<Element>()
  const shared = new Set<Element>()
  for (const part of alike.flatMap(ancestorsOf)) (parts.has(part) ? shared : parts).add(part)
  return element => {
    const around = ancestorsOf(element)
    const largest = around.findLast(part => !shared.has(part)) ?? element
    if (!isWholePage(largest) && wordsAround(element, largest, 1)) return largest
    return around.find(part => matches(part, LIST_ENTRY)) ?? largest
  }
}

/** Without what was typed. */
function wordsAround(element: Element, entry: Element, size: number): string {
  const texts: string[] = []
  let length = 0
  const read = (part: Element) => {
    for (const node of contentOf(part)) {
      if (length >= size) return
      const text = node instanceof Text ? node.data : node instanceof HTMLImageElement && node.alt
      if (text) {
        texts.push(text)
        length += text.trim().length
      } else if (node instanceof Element && node !== element && !matches(node, TYPED)) {
        if (getComputedStyle(node).display !== 'none') read(node)
      }
    }
  }
  read(entry)
  return clean(texts.join(' '), size)
}

/** What each of these elements is for, as far as the page tells. What only leads somewhere is left out. */
export function subjectsOf(elements: Element[]): Map<Element, string> {
  const groups = new Map<string, Element[]>()
  for (const element of elements) {
    if (isLink(element)) continue
    const reading = readingOf(element)
    const group = groups.get(reading)
    if (group) group.push(element)
    else groups.set(reading, [element])
  }
  return new Map(
    [...groups.values()].flatMap(group => {
      const entryOf = entriesOf(group)
      return group.map(element => [element, wordsOf(element, entryOf(element))] as const)
    }),
  )
}

/** Of the whole page they say nothing. */
const wordsOf = (element: Element, entry: Element) =>
  isWholePage(entry) ? '' : wordsAround(element, entry, MAX_ATTRIBUTE_CHARS)

/**
 * Whether an element still belongs to the entry with these words. Some of them change while the person reads the card, as
 * in "just now" and "Ann is typing". So half of them are enough, unless another entry fits as well. Numbers count for
 * less, since many of them count something.
 */
export function isStillFor(subject: string, element: Element, alike: Element[]): boolean {
  const entryOf = entriesOf(alike)
  const entry = entryOf(element)
  if (wordsOf(element, entry) === subject) return true
  const words = [...new Set(subject.split(' '))]
  const withLetters = words.filter(word => /\p{L}/u.test(word))
  const fitOf = (one: Element, entry: Element) => {
    const present = new Set(wordsAround(one, entry, MAX_COMPARED_CHARS).split(' '))
    return [...words, ...withLetters].filter(word => present.has(word)).length
  }
  const fit = fitOf(element, entry)
  const others = alike.filter(other => entryOf(other) !== entry)
  return (
    subject !== '' && fit >= withLetters.length && others.every(other => fitOf(other, entryOf(other)) < fit)
  )
}
