import { randomUUID } from 'node:crypto'
import type { SnapshotElement } from '../../shared/browser.ts'
import { BrowserStaleElementError } from './errors.ts'
import type { ElementLocator, InteractionRefusal, RawElement } from './page-requests.ts'

const MAX_DESCRIPTION_CHARS = 500
/** Snapshots are paid for at each step. */
const MAX_SUBJECT_CHARS = 60

/** The element behind a reference. Its description is what an approval card calls it. */
export interface ReferencedElement extends ElementLocator {
  description: string
  /** As in `RawElement`. */
  consequential: string[]
  /** Why it can be neither clicked nor filled, whatever the person says. */
  refusal?: InteractionRefusal
}

/**
 * The agent never names an element by a selector of its own. A snapshot gives each element an opaque reference, good
 * for one tab until that navigates or is snapshotted again. Behind it lie a path to the element and a signature of what
 * it was, which the page script checks before it acts: so an approved click lands on what the person was shown.
 */
export class ElementReferenceStore {
  readonly #references = new Map<string, { tabId: string; revision: number; element: ReferencedElement }>()

  /** Replaces the tab's references by those of a new snapshot. */
  publish(tabId: string, revision: number, elements: RawElement[]): SnapshotElement[] {
    this.clearTab(tabId)
    const texts = textsWithSubjects(elements)
    return elements.map((raw, index) => {
      const { tag, name, disabled, state } = raw
      const role = state ? `${raw.role ?? tag}, ${state}` : raw.role
      return { ref: this.add(tabId, revision, raw), tag, role, name, text: texts[index] ?? '', disabled }
    })
  }

  /** Returns the reference for one more element. */
  add(tabId: string, revision: number, raw: RawElement): string {
    const ref = `el_${randomUUID()}`
    this.#references.set(ref, { tabId, revision, element: referenced(raw) })
    return ref
  }

  /** A reference that is used on another tab or revision is gone for good. */
  resolve(ref: string, tabId: string, revision: number): ReferencedElement {
    const stored = this.#references.get(ref)
    if (stored?.tabId === tabId && stored.revision === revision) return stored.element
    this.invalidate(ref)
    throw new BrowserStaleElementError()
  }

  invalidate(ref: string): void {
    this.#references.delete(ref)
  }

  clearTab(tabId: string): void {
    for (const [ref, stored] of this.#references) if (stored.tabId === tabId) this.#references.delete(ref)
  }
}

/** The elements' texts, with the subject where the name does not tell an element from the others. */
function textsWithSubjects(elements: RawElement[]): string[] {
  const names = new Set<string>()
  const ambiguous = new Set([''])
  for (const { name } of elements) (names.has(name) ? ambiguous : names).add(name)
  let latest = ''
  return elements.map(({ tag, name, text, subject }) => {
    // What follows with the same subject needs no repetition, and a frame's text is the address to open.
    if (!ambiguous.has(name) || !subject || subject === latest || tag === 'iframe') return text
    latest = subject
    return [text, `in: ${subject.slice(0, MAX_SUBJECT_CHARS)}`].filter(Boolean).join(' — ')
  })
}

/** Their text is no caption, but all that is in them, such as the choices of a list, or the address of a frame. */
const CONTAINERS = 'form select iframe dialog alertdialog grid listbox menu tabpanel tree'.split(' ')

function referenced(raw: RawElement): ReferencedElement {
  const { number, selector, signature, tag, role, name, text, consequential, subject } = raw
  const caption = CONTAINERS.includes(tag) || CONTAINERS.includes(role ?? '') ? '' : text
  const description = [
    role || tag,
    caption,
    // Mostly it is the caption, which may be drawn in capitals, or the beginning of a long one.
    caption.toLowerCase() !== name.toLowerCase() && !caption.startsWith(name) && name,
    // The words beside a choice are often its name.
    subject !== caption && subject !== name && subject,
  ]
    .filter(Boolean)
    .join(' — ')
    .slice(0, MAX_DESCRIPTION_CHARS)
  return { number, selector, signature, subject, description, consequential, refusal: refusalOf(raw) }
}

function refusalOf({ tag, role, text }: RawElement): InteractionRefusal | undefined {
  if (tag === 'input' && role === 'file') return 'only-the-person-can-choose-a-file'
  return tag === 'iframe' && /^https?:/.test(text) ? 'open-the-address-of-this-frame' : undefined
}
