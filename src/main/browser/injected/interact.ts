import type { ElementLocator, Interaction, InteractionAnswer, InteractionRefusal } from '../page-requests.ts'
import { elementsIn, matches, treeOf } from './components.ts'
import { formSubmittedBy } from './consequences.ts'
import { isReadOnly } from './element-state.ts'
import { clean, essenceOf, isEditor } from './element-text.ts'
import { frameAddressOf, hasFocus, isDisabled, isVisible, locate } from './elements.ts'
import { paste } from './paste.ts'
import { selectorOf } from './snapshot.ts'

export async function interact(
  interaction: Interaction,
  target: ElementLocator,
  text: string,
): Promise<InteractionAnswer> {
  const element = locate(target)
  if (typeof element === 'string') return { ok: false, reason: element === 'missing' ? 'stale' : element }
  if (isDisabled(element)) return { ok: false, reason: 'disabled' }
  if (element instanceof HTMLInputElement && element.type === 'file')
    return { ok: false, reason: 'only-the-person-can-choose-a-file' }
  if (interaction === 'click' && frameAddressOf(element))
    return { ok: false, reason: 'open-the-address-of-this-frame' }
  // A key that scrolls begins where the page is.
  if (interaction === 'focus' && hasFocus(element)) return { ok: true, selector: selectorOf(element) }
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  if (interaction === 'click') return click(element, target)
  const restoreHints = hintsOf(element)
  if (element instanceof HTMLElement || element instanceof SVGElement) element.focus()
  restoreHints()
  // The key that follows goes wherever the focus is, and the person approved it for this element only.
  if (interaction === 'focus')
    return hasFocus(element)
      ? { ok: true, selector: selectorOf(element) }
      : { ok: false, reason: 'not-focusable' }
  // An editor has taken its place since the snapshot, or does so at the focus, and would not see the text.
  if (!isVisible(element)) return { ok: false, reason: 'stale' }
  const isStale = () => {
    restoreHints()
    return locate(target) !== element
  }
  if (isReadOnly(element)) {
    // Against suggestions of the browser, some pages make a field writable only now that it has the focus.
    await undefined
    if (isStale()) return { ok: false, reason: 'stale' }
    if (isReadOnly(element)) return { ok: false, reason: 'not-editable' }
  }
  return enterText(element, text, interaction === 'type', isStale)
}

/**
 * Many pages take these away as soon as the element is pointed at or has the focus. Where it has no other name, it would
 * pass for another one. Returns the function that puts them back.
 */
function hintsOf(element: Element): () => void {
  const hints = ['title', 'placeholder'].map(name => [name, element.getAttribute(name)] as const)
  const restore = () => {
    for (const [name, hint] of hints)
      if (hint && !element.getAttribute(name)) element.setAttribute(name, hint)
  }
  return () => {
    restore()
    // Frameworks draw what has changed only once this script has ended.
    queueMicrotask(restore)
  }
}

/** Sends what a pointer sends before a click: many menus open on the press, and some on the hover. */
function click(element: Element, target: ElementLocator): InteractionAnswer {
  const { left, top, width, height } = element.getBoundingClientRect()
  const look = {
    bubbles: true,
    cancelable: true,
    composed: true,
    view: window,
    clientX: left + width / 2,
    clientY: top + height / 2,
  }
  const pointer = (name: string, buttons: number) =>
    element.dispatchEvent(
      new PointerEvent(name, { ...look, buttons, pointerId: 1, pointerType: 'mouse', isPrimary: true }),
    )
  const mouse = (name: string, buttons: number) =>
    element.dispatchEvent(new MouseEvent(name, { ...look, buttons, detail: 1 }))

  const restoreHints = hintsOf(element)
  for (const name of ['over', 'enter', 'move']) {
    pointer(`pointer${name}`, 0)
    mouse(`mouse${name}`, 0)
  }
  pointer('pointerdown', 1)
  const mayFocus = mouse('mousedown', 1)
  if (mayFocus && (element instanceof HTMLElement || element instanceof SVGElement)) element.focus()
  pointer('pointerup', 0)
  mouse('mouseup', 0)
  // Many lists take a choice on the press, and are gone before the click.
  if (!element.isConnected) return { ok: true }
  restoreHints()
  // The page may have answered the press by making something else of the element than was approved.
  if (locate(target, element) !== element) return { ok: false, reason: 'stale' }
  const isUnsent = clickIsHeldBack(formSubmittedBy(element), () => {
    if (element instanceof HTMLElement) element.click()
    // An SVG icon with the role of a button has no `click`.
    else mouse('click', 0)
  })
  return isUnsent ? { ok: false, reason: 'fields-are-missing-or-invalid-see-snapshot' } : { ok: true }
}

/**
 * Clicks, and returns whether the form stays unsent since fields are missing or invalid. Of that, the browser and many
 * pages tell only in a bubble that no script can read.
 */
function clickIsHeldBack(form: HTMLFormElement | undefined, click: () => void): boolean {
  let isInvalid = false
  let submission: Event | undefined
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const onInvalid = () => {
    isInvalid = true
  }
  const onSubmit = (event: Event) => {
    submission = event
    isInvalid = false
    // The page may send the form, empty it, and then look whether it can be sent again.
    if (form && matches(form, ':valid')) listening.abort()
  }
  // These events do not leave a shadow tree.
  const tree = form && treeOf(form)
  tree?.addEventListener('invalid', onInvalid, options)
  tree?.addEventListener('submit', onSubmit, options)
  click()
  listening.abort()
  // Some pages look at the fields, and send the form whatever they find.
  return isInvalid && submission?.defaultPrevented !== false
}

async function enterText(
  element: Element,
  text: string,
  append: boolean,
  isStale: () => boolean,
): Promise<InteractionAnswer> {
  const isRich = isRichText(element)
  const place = element.parentElement
  const refusal =
    element instanceof HTMLSelectElement
      ? choose(element, text)
      : isRich
        ? await paste(element, text, append, isStale)
        : 'value' in element
          ? setValue(element, append ? `${element.value}${text}` : text)
          : setPlainText(element, text, append)
  if (refusal) return { ok: false, reason: refusal }
  // Some editors would insert the text of this event as well.
  if (!isRich) {
    element.dispatchEvent(
      new InputEvent('input', { bubbles: true, composed: true, inputType: 'insertText', data: text }),
    )
    // Some date pickers read what was typed when a key is released, and otherwise put back the date that they had.
    element.dispatchEvent(new KeyboardEvent('keyup', { key: 'Unidentified', bubbles: true, composed: true }))
  }
  element.dispatchEvent(new Event('change', { bubbles: true }))
  // Frameworks draw what has changed as soon as this script waits. It must not wait any earlier: they may also turn this
  // field into another one.
  await undefined
  return gaveWayToEditor(element, place, text)
    ? { ok: false, reason: 'may-not-be-as-asked-look-before-repeating' }
    : { ok: true }
}

/** Some fields, such as for a comment, become an editor once they have the focus, and what was entered is lost. */
function gaveWayToEditor(field: Element, place: Element | null, text: string): boolean {
  if (field.isConnected || !matches(field, 'input, textarea')) return false
  const elements = [...elementsIn(document)]
  const entered = essenceOf(text)
  // A field that was only drawn anew holds the text, and the cell of a table shows it and nothing else. That the text stands
  // somewhere near says little: others may have written the same short comment.
  const isThere =
    essenceOf(place?.textContent ?? '') === entered ||
    elements.some(other => 'value' in other && essenceOf(other.value).includes(entered))
  return !isThere && elements.some(isEditor)
}

/**
 * Takes an option by its text, which is all that the agent and the person know of it, and else by its value, such as "en".
 * But "38" may be the value of size 40: so a text without letters has to be the number with which the option begins.
 */
function choose(list: HTMLSelectElement, text: string): InteractionRefusal | undefined {
  const options = [...list.options].filter(option => !option.matches(':disabled'))
  const wanted =
    options.find(({ label }) => clean(label) === clean(text)) ??
    options.find(({ label, value }) => value === text && (/\p{L}/u.test(text) || beginsWith(label, text)))
  if (!wanted) return 'no-such-option'
  list.selectedIndex = wanted.index
  return undefined
}

/** "09:00" and "9 (€ 240)" begin with the number 9, and "90 kg", "9.5 kg", "9 000 km" and "9/10" do not. */
function beginsWith(label: string, number: string): boolean {
  const withoutZeros = (text: string) => text.trim().replace(/^0+(?=\d)/, '')
  const start = withoutZeros(number)
  const text = withoutZeros(label)
  return text.startsWith(start) && !/^[^\p{L}:]?\p{N}/u.test(text.slice(start.length))
}

/**
 * Leaves out elements for plain text only: a pasted line would become an element there, and a page that reads the text
 * content would find all lines run together.
 */
const isRichText = (element: Element): element is HTMLElement =>
  element instanceof HTMLElement &&
  element.isContentEditable &&
  element.contentEditable !== 'plaintext-only' &&
  !matches(element, 'input, textarea, select, button')

function setPlainText(element: Element, text: string, append: boolean): InteractionRefusal | undefined {
  if (!(element instanceof HTMLElement && element.isContentEditable)) return 'not-editable'
  element.textContent = append ? `${element.textContent}${text}` : text
  return undefined
}

/** Inputs whose value is no text that a person enters. */
const NO_TEXT_FIELDS = ['button', 'checkbox', 'file', 'hidden', 'image', 'radio', 'reset', 'submit']

/**
 * Uses the setter of the field's class. Frameworks wrap the element's own `value` to remember what they last set, and
 * ignore an input event unless the value differs from that. It throws for what is no field, a button for example.
 * A date, a number or a colour that the field does not understand leaves it empty or changed: it then gets back what
 * it had.
 */
function setValue(element: Element & { value: unknown }, value: string): InteractionRefusal | undefined {
  if (element instanceof HTMLInputElement && NO_TEXT_FIELDS.includes(element.type)) return 'not-editable'
  const { prototype } = element instanceof HTMLTextAreaElement ? HTMLTextAreaElement : HTMLInputElement
  const before = element.value
  Reflect.set(prototype, 'value', value, element)
  if (essenceOf(element.value) === essenceOf(value)) return undefined
  Reflect.set(prototype, 'value', before, element)
  return 'value-not-accepted'
}
