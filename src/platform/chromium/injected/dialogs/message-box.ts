/*
 * Builds a message box from `props`, with one button per label, and posts back the pressed
 * button's index as text, or 'cancel' through `onEscape`.
 */
import type { MessageBoxProps } from '../../dialogs/dialog-messages.ts'
import { fill, make, onEscape, postAfterKeyUp } from './dialog-layout.ts'

declare const props: MessageBoxProps

// The message is the index of the pressed button; anything else cancels.
const buttons = props.buttons.map((label, index) =>
  make('button', {
    textContent: label,
    className: index === props.defaultId ? 'main' : '',
    onclick: () => postAfterKeyUp(String(index)),
  }),
)
const heading = make('h1', { textContent: props.message, tabIndex: -1 })

fill(
  `body { height: auto; max-height: 760px; }
   .detail { overflow: auto; color: var(--quiet); white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
   .buttons { display: flex; flex-direction: column; gap: 8px; margin-top: 8px; }`,
  heading,
  make('p', { className: 'detail', textContent: props.detail }),
  make('div', { className: 'buttons' }, ...buttons),
)
/**
 * Without a `defaultId` the lookup at -1 finds nothing, so the heading takes the focus, which its
 * `tabIndex` of -1 makes possible.
 */
const first = buttons[props.defaultId ?? -1] ?? heading
first.focus()
onEscape(() => postAfterKeyUp('cancel'))
