/** The messages between the main process and the pages of message boxes and file dialogs. */

export interface MessageBoxProps {
  message: string
  detail: string
  buttons: string[]
  /** Without it the heading has the focus, and a screen reader begins there. */
  defaultId?: number
}

export type FileDialogMode = 'folder' | 'files' | 'save'

export interface FileDialogProps {
  mode: FileDialogMode
  title: string
  /** The label of the confirming button. */
  button: string
  /** The proposed name of a file to save. */
  name: string
  /** It was lost behind the main window, in which the person may be typing: no field takes the focus. */
  reopened?: true
}

/** What the file dialog shows of one folder. */
export interface Listing {
  path: string
  /** Null at the top. */
  parent: string | null
  entries: { name: string; folder: boolean }[]
}

/** What the person does in a file dialog. */
export type FileDialogRequest =
  | { type: 'list'; path: string }
  | { type: 'make'; path: string }
  | { type: 'take'; paths: string[]; replace: boolean }
  | { type: 'cancel' }

/** What a file dialog answers. */
export type FileDialogReply =
  | { type: 'listing'; listing: Listing }
  | { type: 'refused'; reason: string }
  /** The file is there already. */
  | { type: 'replace?'; path: string }
