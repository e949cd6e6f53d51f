/**
 * Which uses of an element order, pay, send, publish or delete something, so that the person has to approve each one. A
 * page does not say so. What gives a button away are its words and the form that it submits, whatever else is on the
 * page. Links are mostly no such thing: their addresses can be opened without approval anyway.
 */
import { isCommand, isListing, isMessage, isSearch } from './command-words.ts'
import { ancestorsOf, matches } from './components.ts'
import {
  captionOf,
  clean,
  isEditor,
  isWholePage,
  labelOf,
  MAX_ATTRIBUTE_CHARS,
  textOf,
} from './element-text.ts'

/** The actions "click", "fill" and "type", the names of keys, and "character" for all that are letters or digits. */
export function consequentialUses(element: Element): string[] {
  const uses = isConsequentialClick(element) ? ['click'] : []
  if (uses.length > 0 || hidesFocus(element)) uses.push('Enter', 'Space')
  // A text in a frame can be written only key by key.
  if (element instanceof HTMLIFrameElement) return uses
  if (isField(element) && sendsByEnter(element)) uses.push('Enter')
  if (element instanceof HTMLSelectElement && actsAtOnce(element)) uses.push(...CHOOSING)
  // In a list of mails or files, these delete what is selected. A letter may be a shortcut for that, or for more.
  if (!takesText(element)) uses.push('Delete', 'Backspace')
  if (!takesText(element) && !matches(element, 'select')) uses.push('character')
  return uses
}

/**
 * Whether what has the focus within it is not known: in a frame, and in a web component whose tree is closed. Some
 * frameworks give plain elements such names too, but do not define them.
 */
const hidesFocus = (element: Element): boolean =>
  element instanceof HTMLIFrameElement ||
  (element.localName.includes('-') && matches(element, ':defined') && !element.shadowRoot)

const isField = (element: Element): boolean => matches(element, FIELD) || isEditor(element)

export const takesText = (element: Element): boolean =>
  isField(element) &&
  !matches(element, '[type=checkbox], [type=radio], [type=range], [type=color], [type=file]')

/** In a field, Enter presses the first button of the form; in the larger ones of a chat it sends the message. */
function sendsByEnter(field: Element): boolean {
  const names = namesOf(field)
  const searches = matches(field, '[type=search], [role=searchbox], [role=combobox]') || names.some(isSearch)
  if (!(field instanceof HTMLInputElement)) return !searches
  if (!searches && names.some(isMessage)) return true
  const button = field.form && factsOf(field.form).button
  if (button) return isConsequentialClick(button, searches)
  return field.form ? isConsequentialForm(field.form, null, searches) : names.some(isCommand)
}

const CHOOSING = 'fill type character ArrowDown ArrowUp ArrowLeft ArrowRight Home End PageDown PageUp'.split(
  ' ',
)

/** Such as a list of "Move topic" and "Delete topic" without a button to confirm the choice. */
const actsAtOnce = (list: HTMLSelectElement): boolean =>
  [...list.options].some(({ label }) => isCommand(label)) && !(list.form && factsOf(list.form).button)

const FIELD = 'textarea, input:not([type=button], [type=submit], [type=image], [type=reset])'
const BUTTON = 'a[href], button, [type=submit], [role=button], [role=menuitem]'

/** What is chosen or opened, and changes nothing by itself. A switch does not count, for it may be "Publish to web". */
const CHOICE = [
  `:is(${FIELD}):not([role=switch])`,
  'select, summary, [contenteditable]',
  ':is(h1, h2, h3, h4, h5, h6, [role=heading], nav, [role=navigation]) [aria-expanded]:not([aria-haspopup=dialog])',
  ...['article', 'checkbox', 'gridcell', 'listitem', 'option', 'radio', 'row', 'tab', 'treeitem'].map(
    role => `[role=${role}]`,
  ),
].join()

/** Sites give such a value to what changes something, so that no other site can have it done. */
const holdingSecret = (attribute: string) =>
  ['nonce', 'token', 'csrf', 'sesskey'].map(name => `[${attribute}*=${name} i]`).join()

/** A script or a form answers its click, and not an address; or the address is one that only a click can open. */
const NO_LINK = [
  '[href=""], [href^="#"], [href^="javascript:" i]',
  '[role=button], [onclick], [data-method], [data-turbo-method]',
  holdingSecret('href'),
].join()

/** It only leads somewhere. */
export const isLink = (element: Element): boolean => matches(element, `a[href]:not(${NO_LINK})`)

const isConsequentialClick = (element: Element, searches = false): boolean =>
  pressedBy(element).some(button => isConsequentialButton(button, searches))

/** A click on an icon also presses the button around it, and one on a label its field. */
const pressedBy = (element: Element): Element[] =>
  ancestorsOf(element).flatMap(at => {
    if (at instanceof HTMLLabelElement) return at.control ?? []
    return at === element || matches(at, BUTTON) ? at : []
  })

function isConsequentialButton(button: Element, searches: boolean): boolean {
  const form = submittedBy(button)
  if (form && isConsequentialForm(form, button, searches || namesOf(button).some(isListing))) return true
  if (matches(button, CHOICE) || isLink(button)) return false
  const names = namesOf(button)
  return names.some(isCommand) || (!names.some(name => /\p{L}/u.test(name)) && isIconOfCommand(button))
}

const isSubmitButton = (element: Element): boolean => submittedBy(element) !== null

/** The form that a click on this element submits, if its fields allow it. */
export const formSubmittedBy = (element: Element): HTMLFormElement | undefined =>
  pressedBy(element).flatMap(button => submittedBy(button) ?? [])[0]

function submittedBy(button: Element): HTMLFormElement | null {
  if (button instanceof HTMLButtonElement || button instanceof HTMLInputElement)
    return ['submit', 'image'].includes(button.type) ? button.form : null
  // A web component that plays a submit button.
  return matches(button, '[type=submit]') ? button.closest('form') : null
}

/** It changes something, and is more than a search or the number of a page, or it holds what one pays with. */
function isConsequentialForm(form: HTMLFormElement, button: Element | null, searches: boolean): boolean {
  const method = button?.getAttribute('formmethod') ?? form.getAttribute('method')
  const { holdsSecret, takesPayment } = factsOf(form)
  return ((method?.toLowerCase() === 'post' || holdsSecret) && !searches) || takesPayment
}

const SECRET_FIELD = holdingSecret('name')

interface FormFacts {
  /** The first that submits it. */
  button?: Element
  holdsSecret: boolean
  takesPayment: boolean
}

let known: Map<HTMLFormElement, FormFacts> | undefined

/** Looks through each form once, and not for each of its fields. No script of the page may run meanwhile. */
export function withFormsKnown<Answer>(look: () => Answer): Answer {
  known = new Map()
  try {
    return look()
  } finally {
    known = undefined
  }
}

function factsOf(form: HTMLFormElement): FormFacts {
  const before = known?.get(form)
  if (before) return before
  const controls = controlsOf(form)
  const facts = {
    button: controls.find(isSubmitButton),
    holdsSecret: controls.some(control => matches(control, SECRET_FIELD)),
    takesPayment: controls.some(isForPayment),
  }
  known?.set(form, facts)
  return facts
}

/**
 * By the prototype's property, since a field that is named "elements" hides the form's own. Buttons that are pictures,
 * and frames, are not among them.
 */
const controlsOf = (form: HTMLFormElement): Element[] => [
  ...(Reflect.get(HTMLFormElement.prototype, 'elements', form) as HTMLFormControlsCollection),
  ...form.querySelectorAll('input[type=image], iframe'),
]

const PAYMENT_FIELD = /^cc-(?:number|exp|csc)|card.?num|\b(?:cvc|cvv|iban)\b/i
const PAYMENT_FRAME = /payment|card.?num/i

/** Shops often leave these fields to the frame of a company that handles the payment. */
function isForPayment(control: Element): boolean {
  const sign = control instanceof HTMLIFrameElement ? PAYMENT_FRAME : PAYMENT_FIELD
  return ['autocomplete', 'name', 'id', 'title', 'placeholder'].some(name =>
    sign.test(control.getAttribute(name) ?? ''),
  )
}

/** All that a person, or their screen reader, may know an element by. */
const namesOf = (element: Element): string[] =>
  [
    labelOf(element),
    captionOf(element),
    textOf(element),
    ...['aria-label', 'title', 'placeholder'].map(name => element.getAttribute(name) ?? ''),
  ]
    .map(name => clean(name, MAX_ATTRIBUTE_CHARS))
    .filter(Boolean)

/** What its maker called a picture or a sign that has no words. */
const ICON = /(?<![a-z])(?:buy|pay|checkout|send|paper-?plane|publish|delete|trash)(?![a-z])/i

function isIconOfCommand(button: Element): boolean {
  if (isWholePage(button)) return false
  const names = [button, ...button.querySelectorAll('*')].flatMap(part =>
    ['id', 'name', 'class', 'data-testid', 'src', 'href'].map(name => part.getAttribute(name) ?? ''),
  )
  return names.some(name => !name.startsWith('data:') && ICON.test(name.replace(/([a-z])([A-Z])/g, '$1-$2')))
}
