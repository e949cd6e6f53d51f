import type { ElementLocator, Interaction, InteractionAnswer } from '../page-requests.ts'
import { isDisabled, locate } from './elements.ts'

export function interact(interaction: Interaction, target: ElementLocator, text: string): InteractionAnswer {
  const element = locate(target)
  if (typeof element === 'string') return { ok: false, reason: element === 'missing' ? 'stale' : element }
  if (isDisabled(element)) return { ok: false, reason: 'disabled' }
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  if (element instanceof HTMLElement || element instanceof SVGElement) element.focus()
  if (interaction === 'click') click(element)
  else if (interaction !== 'focus') return enterText(element, text, interaction === 'type')
  // The key that follows goes wherever the focus is, and the person approved it for this element only.
  else if (!element.contains(document.activeElement)) return { ok: false, reason: 'not-focusable' }
  return { ok: true }
}

function click(element: Element): void {
  if (element instanceof HTMLElement) element.click()
  // An SVG icon with the role of a button has no `click`.
  else element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, composed: true }))
}

function enterText(element: Element, text: string, append: boolean): InteractionAnswer {
  if ('value' in element) setValue(element, append ? `${element.value}${text}` : text)
  else if (element instanceof HTMLElement && element.isContentEditable) {
    element.textContent = append ? `${element.textContent}${text}` : text
  } else return { ok: false, reason: 'not-editable' }
  element.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertText', data: text }))
  element.dispatchEvent(new Event('change', { bubbles: true }))
  return { ok: true }
}

/**
 * Uses the setter of the field's class. Frameworks wrap the element's own `value` to remember what they last set, and
 * ignore an input event unless the value differs from that. It throws for what is no field, a button for example.
 */
function setValue(element: Element, value: string): void {
  const fieldClass =
    [HTMLTextAreaElement, HTMLSelectElement].find(kind => element instanceof kind) ?? HTMLInputElement
  Reflect.set(fieldClass.prototype, 'value', value, element)
}
