/*
 * Declares the function that makes dialogs, clipboard and notices from `Engines`.
 */
import type { Clipboard, Dialogs, Notices } from '../contract.ts'
import type { Engines } from './engine.ts'

export declare function createDesk(engines: Engines): {
  dialogs: Dialogs
  clipboard: Clipboard
  notices: Notices
}
