/** What the main process asks of the script in `injected/`, and what that answers. */

/** How to find an element again. Without a signature, whatever matches the selector will do. */
export interface ElementLocator {
  /** The element's own, wherever it has moved to. Where it is gone or not known, the selector counts. */
  number?: number
  selector: string
  signature: string | null
  /** As in `RawElement`. */
  subject?: string
}

export type Interaction = 'focus' | 'click' | 'fill' | 'type'

export type ProbeCondition =
  | { kind: 'text'; text: string }
  | { kind: 'element'; target: ElementLocator; state: 'attached' | 'visible' | 'focused' }

export type PageRequest =
  | { kind: 'read'; maxChars: number }
  | { kind: 'snapshot'; limit: number }
  | { kind: 'focused' }
  | { kind: 'interact'; interaction: Interaction; target: ElementLocator; value: string }
  | { kind: 'probe'; condition: ProbeCondition }

export interface RawElement {
  /** As in `ElementLocator`. */
  number: number
  /** The element's structural path. */
  selector: string
  signature: string
  tag: string
  role: string | null
  name: string
  text: string
  disabled: boolean
  /** Such as "checked", or empty. */
  state: string
  /** What the person has to approve each time, as `consequentialUses` names it. */
  consequential: string[]
  /** The words of the list entry, or of another part of the page, that tell it from what reads alike; else empty. */
  subject: string
}

export type InteractionAnswer =
  /** After a focus, the selector leads to where the element is now. */
  { ok: true; selector?: string } | { ok: false; reason: 'invalid-selector' | 'stale' | InteractionRefusal }

/** The agent reads these words. */
export type InteractionRefusal =
  | 'disabled'
  | 'not-editable'
  | 'not-focusable'
  | 'no-such-option'
  /** Such as "31.12." in a date field. */
  | 'value-not-accepted'
  | 'may-not-be-as-asked-look-before-repeating'
  | 'only-the-person-can-choose-a-file'
  | 'fields-are-missing-or-invalid-see-snapshot'
  | 'open-the-address-of-this-frame'

/** False means "not yet". */
export type ProbeAnswer = boolean | 'invalid-selector' | 'stale'
