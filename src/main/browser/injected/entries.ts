/**
 * Tells buttons and boxes that read alike, such as the "Delete" of each mail, by their entries: what stands around each of
 * them. Many frameworks draw a changed list into the same elements, so that a button may belong to another mail by the
 * time of the click.
 */
import { isCommand } from './command-words.ts'
import { ancestorsOf, contentOf, matches } from './components.ts'
import { consequentialUses, isLink } from './consequences.ts'
import { captionOf, clean, isWholePage, labelOf, MAX_ATTRIBUTE_CHARS, TYPED } from './element-text.ts'

const LIST_ENTRY =
  'li, tr, article, dialog, [role=listitem], [role=row], [role=article], [role=dialog], [role=alertdialog]'

/** An entry can be as long as the page. Its elements count too, for a grid of icons has thousands and no word. */
const MAX_COMPARED_CHARS = 2000

/** Such as "1003", "#40071" and "report-2.pdf", and not what counts something, as "9m58s" and "1003.50" do. */
const NAME_WITH_NUMBER = /^\D*\p{LC}[-/_.#]?\d|\d\S*\.\p{L}{2}|^[^/]*\d{4}(?!\d*[.,]\d)/u

/** A number begins a word of its own, also in "剩余9m58s", unless it is part of a name. */
const wordsOf = (text: string): string[] =>
  clean(text)
    .split(' ')
    .flatMap(word => (NAME_WITH_NUMBER.test(word) ? word : word.split(/(?=\d)(?<=^\D*\p{L}\D*)/u)))

/** What stands on it. */
export const readingOf = (element: Element): string =>
  [
    element.localName,
    captionOf(element) || element.ariaLabel || labelOf(element) || element.getAttribute('placeholder'),
    (element.textContent ?? '').slice(0, MAX_ATTRIBUTE_CHARS),
    ...['type', 'role', 'title'].map(name => element.getAttribute(name)),
  ].join()

/** The texts in a part of the page, without those of the element that it is about, and what was typed. */
export function textsIn(
  part: Element,
  element?: Element,
  size = MAX_COMPARED_CHARS,
  isLeftOut = (_: Element) => false,
): string[] {
  const texts: string[] = []
  let length = 0
  const read = (part: Element) => {
    const { display, visibility } = getComputedStyle(part)
    // Some fields are measured by a hidden copy of what was typed.
    if (part === element || display === 'none' || visibility === 'hidden') return
    for (const node of contentOf(part)) {
      if (length++ >= size) return
      const text = node instanceof Text ? node.data.trim() : node instanceof HTMLImageElement && node.alt
      if (text) {
        texts.push(text.slice(0, MAX_COMPARED_CHARS))
        length += text.length
      } else if (node instanceof Element && !matches(node, TYPED) && !isLeftOut(node)) {
        read(node)
      }
    }
  }
  if (!isWholePage(part)) read(part)
  return texts
}

interface Entry {
  texts: string[]
  /** What tells it from the others. */
  subject: string
}

/** All parts of the page around these elements, and how to find the largest that holds only one of them. */
function partsAround(alike: Element[]) {
  const parts = new Set<Element>()
  const shared = new Set<Element>()
  for (const part of alike.flatMap(ancestorsOf)) (parts.has(part) ? shared : parts).add(part)
  const ownPartOf = (element: Element) => ancestorsOf(element).findLast(part => !shared.has(part)) ?? element
  return { parts, ownPartOf }
}

/**
 * Finds the entry of each of these elements, which read alike: the largest part of the page that holds no other of them,
 * whatever its tags. Texts that all of these parts have, such as "Reply", tell nothing.
 */
function entriesOf(alike: Element[], isDecisive = isAskedEachTime): Map<Element, Entry> {
  const { parts, ownPartOf } = partsAround(alike)
  const own = alike.map(element => ({ element, texts: textsIn(ownPartOf(element), element) }))
  const counts = new Map<string, number>()
  for (const text of own.flatMap(({ texts }) => [...new Set(texts)]))
    counts.set(text, (counts.get(text) ?? 0) + 1)
  return new Map(
    own.map(({ element, texts }) => {
      const telling = texts.filter(text => counts.get(text) !== alike.length)
      const entry = { texts, subject: asSubject(telling) }
      return [element, telling.length > 0 ? entry : entryAround(element, parts, isDecisive(element))]
    }),
  )
}

/** Days and little else. A calendar that stands open is gone once one is chosen, and with it the name of the month. */
const isCalendar = (part: Element) =>
  /^.{0,100}1234567891011121314.{0,100}$/.test(part.textContent.replace(/\s/g, ''))

/**
 * The entry of an element whose own part of the page tells nothing: that of the list or, if the element is decisive, the
 * nearest part with words. What stands in the entries of the others does not count, nor do other commands, or the card for
 * "Save" would read "Save — Delete". Links are left out only in the element's own form: in a list, "Pay the rent" may be
 * the title of the entry.
 */
function entryAround(element: Element, parts: Set<Element>, isDecisive: boolean): Entry {
  const [, ...around] = ancestorsOf(element)
  const form = element.closest('form')
  const isOtherCommand = (part: Element) =>
    matches(part, 'button, [role=button]') ||
    (matches(part, 'form a') && part.closest('form') === form && isCommand(part.textContent))
  const isLeftOut = (part: Element) =>
    !around.includes(part) && (parts.has(part) || isOtherCommand(part) || isCalendar(part))
  const textsOf = (part: Element) => textsIn(part, element, MAX_ATTRIBUTE_CHARS, isLeftOut)
  const hasWords = (part: Element) => /\p{L}/u.test(textsOf(part).join())
  const part =
    around.find(part => matches(part, LIST_ENTRY)) ?? (isDecisive ? around.find(hasWords) : undefined)
  const texts = part ? textsOf(part) : []
  // The rest of its week tells nothing of a day in a calendar.
  const isAmongDays = /^\s*\d+\s*$/.test(element.textContent) && !/\p{L}/u.test(texts.join())
  return { texts, subject: isAmongDays ? '' : asSubject(texts) }
}

const isAskedEachTime = (element: Element) => consequentialUses(element).includes('click')

const asSubject = (texts: string[]) => clean(texts.join(' '), MAX_ATTRIBUTE_CHARS)

/**
 * What each of these elements is for, as far as the page tells. Most links say so themselves, unless several in a table
 * read alike.
 */
export function subjectsOf(elements: Element[], listed = new Set(elements)): Map<Element, string> {
  const groups = new Map<string, Element[]>()
  for (const element of elements) {
    if (isLink(element) && !element.closest('tr, [role=row]')) continue
    const reading = readingOf(element)
    const group = groups.get(reading)
    if (group) group.push(element)
    else groups.set(reading, [element])
  }
  const subjects = new Map<Element, string>()
  for (const group of groups.values()) {
    const [first] = group
    if (!first || !listed.has(first) || (group.length === 1 && isLink(first))) continue
    for (const [element, { subject }] of entriesOf(group)) subjects.set(element, subject)
  }
  return subjects
}

/**
 * Whether an element still belongs to the entry with these words. Some of them change while the person reads the card, as
 * in "just now" and "Ann is typing". So half of them are enough, unless another entry fits as well. Numbers count for
 * less, since many of them count something, but those that are names must all be left.
 */
export function isStillFor(subject: string, element: Element, alike: Element[]): boolean {
  if (subject === '') return true
  // The last word of a long one is cut short.
  const end = subject.length < MAX_ATTRIBUTE_CHARS ? undefined : -1
  const words = [...new Set(subject.split(' ').slice(0, end).flatMap(wordsOf))]
  const withLetters = words.filter(word => /\p{L}/u.test(word))
  const fitOf = (texts: string[]) => {
    const present = new Set(wordsOf(texts.join(' ')))
    if (words.some(word => NAME_WITH_NUMBER.test(word) && !present.has(word))) return -1
    return [...words, ...withLetters].filter(word => present.has(word)).length
  }
  const allWords = words.length + withLetters.length
  // Mostly nothing has changed, and to read all entries takes a while.
  if (fitOf(textsIn(partsAround(alike).ownPartOf(element), element)) === allWords) return true
  // An element that was one of several may have lost the others.
  const entries = entriesOf(alike, () => true)
  const entry = entries.get(element)
  const fit = fitOf(entry?.texts ?? [])
  const others = [...entries.values()].filter(({ subject }) => subject !== entry?.subject)
  // An element that stands alone beside a mere "59s" may lose it.
  const enough = others.length > 0 || words.some(word => /^\D*\p{L}/u.test(word)) ? withLetters.length : 0
  return fit === allWords || (fit >= enough && others.every(other => fitOf(other.texts) < fit))
}
