/** What the layer's own pages and the main process tell each other. */

export interface BoxWords {
  message: string
  detail: string
  buttons: string[]
  defaultId: number
}

export type FileTask = 'folder' | 'files' | 'save'

export interface FileWords {
  task: FileTask
  title: string
  /** The text of the button that takes what is chosen. */
  button: string
  /** The proposed name of a file to save. */
  name: string
}

/** What the file dialog shows of one folder. */
export interface Listing {
  path: string
  /** Null at the top. */
  parent: string | null
  entries: { name: string; folder: boolean }[]
}

/** What the person does in a file dialog. */
export type FileWish =
  | { wish: 'list'; path: string }
  | { wish: 'make'; path: string }
  | { wish: 'take'; paths: string[]; replace: boolean }
  | { wish: 'cancel' }

/** What a file dialog answers. */
export type FileReply =
  | { reply: 'listing'; listing: Listing }
  | { reply: 'refused'; reason: string }
  /** The file is there already. */
  | { reply: 'replace?'; path: string }
