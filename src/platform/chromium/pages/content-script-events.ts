import type { ViewInput } from '../views/view-input.ts'

/** What the content script reports to the main process, because DevTools has no event for it. */
export type ContentScriptEvent =
  /** The page tried to go to an address that makes no request (`mailto:`, `about:blank`), and was stopped. */
  | { kind: 'refused'; url: string; top: boolean }
  | { kind: 'new-window'; url: string }
  | { kind: 'title'; title: string }
  | { kind: 'icons'; urls: string[] }
  | { kind: 'focus'; on: boolean }
  | { kind: 'resize' }
  /** The window was minimised or covered by others, or shows again. */
  | { kind: 'visibility'; hidden: boolean }
  /** The pointer was pressed in the window, a view's surface included. */
  | { kind: 'press' }
  | { kind: 'key'; command: 'close' | 'quit' }
  /** From the window's page: input on the surface of the view whose page has this id. */
  | { kind: 'view-input'; view: number; input: ViewInput }
  /** A caller's key came to a document that expected none: a frame of another origin, or the next page. */
  | { kind: 'key-refused'; top: boolean }
  /** From a view's page. */
  | { kind: 'copied'; text: string }
