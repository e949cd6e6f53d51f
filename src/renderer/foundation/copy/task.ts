/*
 * Holds the wording for a task's conversation, its attachments and its browser as three constant
 * objects. Sentences that never vary are plain strings, with the brand name put in once, when the
 * module loads. Wording that depends on a count, a limit or an error is a function, called with
 * the value at hand, and formatCount picks singular or plural where a noun is counted.
 */
import { BRAND } from '../../../shared/brand.ts'
import { formatCount } from '../format/index.ts'

export const conversation = {
  queuedLabel: 'Waiting to be sent',
  // The verb has to agree with the noun that formatCount builds, so both test for exactly 1: (1,
  // true) gives "1 message waiting — it runs next", and (2, false) gives "2 messages waiting —
  // they run once you go on".
  queuedCount: (count: number, running: boolean) =>
    `${formatCount(count, 'message')} waiting — ${count === 1 ? 'it runs' : 'they run'} ${running ? 'next' : 'once you go on'}`,
  queuedUntitled: 'A queued follow-up',
  defaultTitle: 'New task',
  loadError: (message: string) => `This task could not be opened: ${message}`,
  composerPlaceholderNew: 'Send a message…',
  composerPlaceholderExisting: 'Send another message…',
  composerPlaceholderStreaming: `Add direction while ${BRAND.shortName} works…`,
  ended: `${BRAND.shortName} is done for now.`,
  scrollToLatest: 'Scroll to latest message',
  panelFiles: 'Files',
  panelWork: 'Changes',
  panelEmptyHint: `Nothing to show yet — files appear here as ${BRAND.shortName} works.`,
  panelNarrowHint: 'Widen the window to show the panel beside the chat.',
  starterListLabel: 'Starters',
  followUpsLabel: 'Follow-up suggestions',
  editLastMessage: 'Edit & retry',
  editingNotice:
    'Editing your last message — the previous answer will be replaced, and its file edits undone where possible.',
  editingCancel: 'Cancel',
  noAnswer: `${BRAND.shortName} ended here without an answer. Write "Go on" to get one.`,
  reconnecting: 'Reconnecting…',
  sendErrorTitle: 'That message could not be sent.',
  // The locale is fixed to English to match the sentence, so 20000 reads "20,000" whatever the
  // system's language.
  tooLong: (limit: number) =>
    `A message can have up to ${limit.toLocaleString('en')} characters. Shorten it, or attach the text as a file.`,
} as const

export const attachments = {
  dropTitle: 'Drop files to attach',
  dropHint: 'PDF, images, Office documents, text and code · 10 MB each, 25 MB total',
  adding: (count: number) => `Adding ${formatCount(count, 'file')}…`,
  unavailable: 'Files cannot be added right now.',
  onlyText: 'Only text can be pasted. Save a picture as a file, then drop it here.',
  tooMany: (limit: number) => `This message can carry up to ${limit} files. Remove some to send it.`,
} as const

export const browser = {
  emptyTitle: 'Task browser',
  emptyBody:
    'This task gets its own browser, with its own cookies and sign-ins. Type an address above to start.',
  addressPlaceholder: 'Enter an address',
  drive: `Let ${BRAND.shortName} drive`,
  takeOver: 'Take over',
  handBack: `Hand back to ${BRAND.shortName}`,
  waiting: `${BRAND.shortName} is waiting for you to finish here`,
  openExternal: 'Open in your browser',
  refusedDownload: 'This browser keeps no downloads. To save the file, open the page in your usual browser.',
} as const
