import { matches } from './components.ts'
import { takesText } from './consequences.ts'
import { clean } from './element-text.ts'

const MAX_CHOICE_CHARS = 60

/** Of a checkbox that the browser draws, it knows the state itself, whatever the attributes say. */
const CHECKED = ':checked, :not([type=checkbox], [type=radio]):is([aria-checked=true], [aria-pressed=true])'

/** These hold a part of a card's or of a birth date, which are as private as if they were typed. */
const PRIVATE_LIST = '[autocomplete*="cc-" i], [autocomplete*=bday i]'

/** It only shows what was chosen in a calendar, for example, and the form sends another field. */
export const isReadOnly = (field: Element): boolean =>
  field.hasAttribute('readonly') && !field.getAttribute('name')

/** What a person sees at a glance, such as "checked". Of what was typed it says only that there is something. */
export const stateOf = (element: Element): string =>
  [
    matches(element, CHECKED) && 'checked',
    matches(element, '[aria-selected=true]') && 'selected',
    matches(element, 'details[open] > summary, [aria-expanded=true]') && 'open',
    element instanceof HTMLSelectElement ? choiceOf(element) : isFilled(element) && 'filled',
    isReadOnly(element) && 'read-only',
    matches(element, ':user-invalid, [aria-invalid=true]') && (isMissing(element) ? 'required' : 'invalid'),
  ]
    .filter(Boolean)
    .join(', ')

function choiceOf(list: HTMLSelectElement): string {
  if (matches(list, PRIVATE_LIST)) return ''
  return clean(Array.from(list.selectedOptions, ({ label }) => label).join(' + '), MAX_CHOICE_CHARS)
}

const isFilled = (field: Element): boolean =>
  (takesText(field) || matches(field, '[type=file]')) && 'value' in field && field.value !== ''

/** Many pages empty a field once its words are sent. "invalid" would then read as if they had been refused. */
const isMissing = (field: Element): boolean =>
  'validity' in field && (field.validity as ValidityState).valueMissing
