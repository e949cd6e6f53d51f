/*
 * Draws a message box from `words`: heading, detail and a column of buttons. A press tells the
 * button's index as text, and Escape tells `cancel`.
 */
import { fill, make, onEscape } from './desk-page.ts'
import type { BoxWords } from './desk-words.ts'

declare const words: BoxWords
/** Tells the number of the pressed button; anything else cancels. */
declare const tell: (answer: string) => void

const buttons = words.buttons.map((label, index) =>
  make('button', {
    textContent: label,
    className: index === words.defaultId ? 'main' : '',
    onclick: () => tell(String(index)),
  }),
)

fill(
  `.detail { flex: 1; overflow: auto; color: var(--quiet); white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
   .buttons { display: flex; flex-direction: column; gap: 8px; }`,
  make('h1', { textContent: words.message }),
  make('p', { className: 'detail', textContent: words.detail }),
  make('div', { className: 'buttons' }, ...buttons),
)
// With the focus here, Enter presses the default button. An index outside the list focuses
// nothing.
buttons[words.defaultId]?.focus()
onEscape(() => tell('cancel'))
