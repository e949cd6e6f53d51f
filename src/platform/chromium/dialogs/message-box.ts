import type { Dialogs } from '../../contract.ts'
import { log } from '../../log.ts'
import type { Engines } from '../engines/engine-pool.ts'
import boxPage from '../injected/message-box.ts?script'
import type { BoxWords } from './dialog-messages.ts'
import { openDeskPage } from './dialog-page.ts'

const width = 460

export function messageBox(engines: Engines): Dialogs['message'] {
  return async ({ title, message, detail, buttons, defaultId, cancelId }) => {
    let answer = buttons[cancelId] === undefined ? 0 : cancelId
    const words: BoxWords = {
      message,
      detail,
      buttons,
      defaultId: buttons[defaultId] === undefined ? 0 : defaultId,
    }
    try {
      const window = { width, height: heightOf(words) }
      const page = await openDeskPage(engines, { title, script: boxPage, words, window }, (told, page) => {
        if (buttons[Number(told)] !== undefined) answer = Number(told)
        page.close()
      })
      await page.closed
    } catch (error) {
      log('warn', 'platform.box_not_shown', { error })
      process.stderr.write(`${[...new Set([title, message, detail])].join('\n\n')}\n`)
    }
    return answer
  }
}

/** Near enough for the detail to fit: what is longer scrolls. */
function heightOf({ detail, buttons }: BoxWords): number {
  const lines = detail.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / 56)), 0)
  return Math.min(760, 100 + lines * 21 + buttons.length * 47)
}
