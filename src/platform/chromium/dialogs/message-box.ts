import type { Dialogs } from '../../contract.ts'
import { log } from '../../log.ts'
import type { Engines } from '../engines/engine-pool.ts'
import script from '../injected/dialogs/message-box.ts?script'
import type { MessageBoxProps } from './dialog-messages.ts'
import { openDialogPage } from './dialog-page.ts'

const WIDTH = 460

export function messageBox(engines: Engines): Dialogs['message'] {
  return async ({ title, message, detail, buttons, defaultId, cancelId }) => {
    let answer = buttons[cancelId] === undefined ? 0 : cancelId
    const props: MessageBoxProps = {
      message,
      detail,
      buttons,
      defaultId: buttons[defaultId] === undefined ? 0 : defaultId,
    }
    try {
      const window = { width: WIDTH, height: estimateHeight(props) }
      const page = await openDialogPage(engines, { title, script, props, window }, (pressed, page) => {
        if (buttons[Number(pressed)] !== undefined) answer = Number(pressed)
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

/** An estimate is enough: a detail text that does not fit scrolls. */
function estimateHeight({ detail, buttons }: MessageBoxProps): number {
  const lines = detail.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / 56)), 0)
  return Math.min(760, 100 + lines * 21 + buttons.length * 47)
}
