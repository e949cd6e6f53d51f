/** What the kit tells the main process, since no event of the engine does. */
export type Note =
  /** The page wanted to load what the network interception never sees. */
  | { kind: 'refused'; url: string; top: boolean }
  | { kind: 'new-window'; url: string }
  | { kind: 'title'; title: string }
  | { kind: 'icons'; urls: string[] }
  | { kind: 'focus'; on: boolean }
  | { kind: 'key'; wish: 'close' | 'quit' }
