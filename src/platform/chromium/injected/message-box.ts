/*
 * Builds a message box from `words` and tells the index of the pressed button as text, or 'cancel'
 * through `onEscape`; both answers go out through `tellLast`.
 */
import type { BoxWords } from '../dialogs/dialog-messages.ts'
import { fill, make, onEscape, tellLast } from './dialog-layout.ts'

declare const words: BoxWords

// What is told is the number of the pressed button; anything else cancels.
const buttons = words.buttons.map((label, index) =>
  make('button', {
    textContent: label,
    className: index === words.defaultId ? 'main' : '',
    onclick: () => tellLast(String(index)),
  }),
)

fill(
  `.detail { flex: 1; overflow: auto; color: var(--quiet); white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
   .buttons { display: flex; flex-direction: column; gap: 8px; }`,
  make('h1', { textContent: words.message }),
  make('p', { className: 'detail', textContent: words.detail }),
  make('div', { className: 'buttons' }, ...buttons),
)
// When `defaultId` matches no button, nothing is focused here.
buttons[words.defaultId]?.focus()
onEscape(() => tellLast('cancel'))
