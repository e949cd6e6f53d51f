/*
 * Shows a message box and resolves to the index of the pressed button. A box that is closed
 * without a press, or cannot be shown, still gives an answer: the one set at the start.
 */
import type { Dialogs } from '../../contract.ts'
import { log } from '../../log.ts'
import type { Engines } from '../engines/engine-pool.ts'
import script from '../injected/dialogs/message-box.ts?script'
import type { MessageBoxProps } from './dialog-messages.ts'
import { showDialog } from './dialog-page.ts'

/** Its page then gives it the height that the text needs. */
const WINDOW_SIZE = { width: 460, height: 480 }

export function messageBox(engines: Engines): Dialogs['message'] {
  return async ({ title, message, detail, buttons, defaultId, cancelId }) => {
    // A `cancelId` without a button gives the first one: with two buttons, 5 becomes 0.
    let answer = buttons[cancelId] === undefined ? 0 : cancelId
    const props: MessageBoxProps = { message, detail, buttons, defaultId }
    try {
      await showDialog(
        engines,
        { title, script, props, window: WINDOW_SIZE, fitsText: true },
        (pressed, page) => {
          // The page sends the index as text. One that fits no button closes the box but leaves
          // the answer as it was.
          if (buttons[Number(pressed)] !== undefined) answer = Number(pressed)
          page.close()
        },
      )
    } catch (error) {
      log('warn', 'platform.box_not_shown', { error })
      // The text still reaches the terminal; the set prints equal parts, such as a title that
      // repeats the message, once.
      process.stderr.write(`${[...new Set([title, message, detail])].join('\n\n')}\n`)
    }
    return answer
  }
}
