import type { InteractionRefusal } from '../page-requests.ts'
import { essenceOf } from './element-text.ts'
import { activeElement } from './elements.ts'
import { pause } from './pause.ts'

/**
 * Pastes the text as a person would, or cuts what is there if none is to be left. Most editors keep a document of their own:
 * what is merely written into the page they overlook, or take without its lines.
 */
export async function paste(
  editor: HTMLElement,
  text: string,
  append: boolean,
  isStale: () => boolean,
): Promise<InteractionRefusal | 'stale' | undefined> {
  // With nothing selected, a code editor would cut the whole line.
  if (append && !text) return undefined
  // Each part of a date field, such as the day, takes what is typed, but little of what is pasted.
  const isDatePart = editor.role === 'spinbutton'
  const entered = isDatePart && !append ? inTwoDigits(text) : text
  const select = () => {
    getSelection()?.selectAllChildren(editor)
    if (!append) return
    getSelection()?.collapseToEnd()
    // Into the last line: at a caret behind it, some editors replace everything. The last element of a code editor is empty,
    // and stands for lines that are not drawn yet.
    if (editor.lastChild?.hasChildNodes()) getSelection()?.modify('move', 'forward', 'lineboundary')
  }
  select()
  // Some editors look at the selection only every 100 ms.
  await pause(150)
  // By now the page may use it for another message, or have opened a dialog that keeps the focus.
  if (isStale()) return 'stale'
  select()
  // The browser tells of this only later. Until then, an editor that was drawn anew would go by its own selection.
  document.dispatchEvent(new Event('selectionchange'))
  if (!activeElement().contains(editor)) return 'not-focusable'
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  const options = { bubbles: true, cancelable: true, composed: true }
  const event = isDatePart
    ? new InputEvent('beforeinput', { ...options, inputType: 'insertText', data: entered })
    : new ClipboardEvent(text ? 'paste' : 'cut', { ...options, clipboardData })
  const { innerHTML: markup, ariaValueNow: value } = editor
  const old = shownIn(editor)
  // Some editors have by now selected a hidden element instead, and take from there what the browser inserts.
  if (editor.dispatchEvent(event)) document.execCommand(text ? 'insertText' : 'delete', false, entered)
  // Many editors show only a moment later what they took. A page that forbids pasting takes nothing, while others turn
  // the text into a tag or a file beside the editor.
  await pause(50)
  const isTaken = isDatePart
    ? editor.ariaValueNow !== value ||
      [old, value].some(part => inTwoDigits(part ?? '') === inTwoDigits(essenceOf(text)))
    : append
      ? editor.innerHTML !== markup
      : isReplaced(old, essenceOf(text), shownIn(editor))
  return isTaken || !editor.isConnected ? undefined : 'may-not-be-as-asked-look-before-repeating'
}

/**
 * Whether a new text took the place of the old one. An address that is pasted over a text may only make a link of it, and
 * beside a part that cannot be edited the old text can stay. The new one need not stand there to the letter: some editors
 * make lists and headings of Markdown, and leave out its signs.
 */
const isReplaced = (old: string, wanted: string, now: string): boolean =>
  now === wanted ||
  (now !== '' && now !== old && (isWithin(now, wanted) || timesIn(now, old) <= timesIn(wanted, old)))

/** How often a part stands in a text: never, if it is empty. */
const timesIn = (text: string, part: string) => (part ? text.split(part).length - 1 : 0)

/** Whether all letters of a text stand in another one in their order, whatever stands between them. */
function isWithin(text: string, other: string): boolean {
  let at = 0
  for (const letter of other) if (text.startsWith(letter, at)) at += letter.length
  return at === text.length
}

/** The text, or else a picture that says something: many chats draw an emoji as one. */
const shownIn = (editor: HTMLElement) =>
  essenceOf(editor.textContent) || (editor.querySelector('img:not([alt=""])')?.outerHTML ?? '')

/** For the parts of a date: a 5 that is typed after a 1 would make 15. */
const inTwoDigits = (part: string) => part.replace(/^\d$/, '0$&')
