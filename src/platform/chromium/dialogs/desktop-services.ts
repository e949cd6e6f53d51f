import type { Clipboard, Dialogs, Notices } from '../../contract.ts'
import type { Engines } from '../engines/engine-pool.ts'
import { clipboardAndNotices } from './clipboard-and-notices.ts'
import { fileDialogs } from './file-dialogs.ts'
import { messageBox } from './message-box.ts'

/** What the desktop's own boxes, clipboard and notifications do elsewhere, done by pages of the layer. */
export function createDesk(engines: Engines): { dialogs: Dialogs; clipboard: Clipboard; notices: Notices } {
  return {
    dialogs: { message: messageBox(engines), ...fileDialogs(engines) },
    ...clipboardAndNotices(engines),
  }
}
