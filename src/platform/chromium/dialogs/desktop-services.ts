import type { Clipboard, Dialogs, Notices } from '../../contract.ts'
import type { Engines } from '../engines/engine-pool.ts'
import { clipboardAndNotices } from './clipboard-and-notices.ts'
import { fileDialogs } from './file-dialogs.ts'
import { messageBox } from './message-box.ts'

/** Dialogs, clipboard and notifications. A native shell has these built in; here internal pages provide them. */
export function createDesktopServices(engines: Engines): {
  dialogs: Dialogs
  clipboard: Clipboard
  notices: Notices
} {
  return {
    dialogs: { message: messageBox(engines), ...fileDialogs(engines) },
    ...clipboardAndNotices(engines),
  }
}
