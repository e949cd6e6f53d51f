export const MESSAGE_FIELD_ID = 'message-field'

/** The field in which the person writes to the agent; a screen has one at most. */
export const messageField = (): HTMLElement | null => document.getElementById(MESSAGE_FIELD_ID)

/**
 * Gives the keyboard back to the message field when a control beside it is done with, or about to go. The focus stays
 * where it is if the person is typing elsewhere by now: in another field, a dialog or a page of the task's browser.
 */
export function returnToMessageField(): void {
  if (document.activeElement?.matches('body, button:not([role=dialog] *)')) messageField()?.focus()
}
