import { replaceSharedFile } from '../../../node/replace-file.ts'
import type { Dialogs } from '../../../platform/contract.ts'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { type DbHandle, listMessages, type MessageRecord, threadForConversation } from '../../db/index.ts'
import { conversationMarkdown, messagesToItems } from '../../documents/export/transcript.ts'
import { requireConversation, UNTITLED } from '../tasks/conversation-summary.ts'
import type { Transcripts } from './transcripts.ts'

/** The most that the daemon and the database each give at once. */
const PAGE = 1000

export interface TranscriptExport {
  db: DbHandle
  transcripts: Transcripts
  dialogs: Dialogs
}

/** Saves what was said in a task as Markdown, where the person chooses. Returns false when they cancel. */
export async function exportTranscript(
  conversationId: string,
  { db, transcripts, dialogs }: TranscriptExport,
): Promise<boolean> {
  const task = requireConversation(db, conversationId)
  const thread = threadForConversation(db, conversationId)
  const newest = thread ? await transcripts.items(thread.id, PAGE) : []
  const items = [...storedBefore(newest[0], conversationId, db), ...newest]
  const title = task.title?.trim() || UNTITLED
  const path = await dialogs.saveFile({
    title: 'Export conversation',
    button: 'Export',
    name: `${slugFileName(title)}.md`,
  })
  if (path) await replaceSharedFile(path, conversationMarkdown(title, task.createdAt, items))
  return path !== null
}

/** What was said before the daemon's newest items: a long task has more than it gives. */
function storedBefore(first: ThreadItem | undefined, conversationId: string, db: DbHandle): ThreadItem[] {
  const earlier: ThreadItem[] = []
  let page: MessageRecord[] = []
  do {
    page = listMessages(db, conversationId, { beforeSequence: page[0]?.sequence, limit: PAGE })
    const before = page.filter(({ createdAt }) => first && createdAt < first.createdAt)
    earlier.unshift(...messagesToItems(before))
  } while (page.length === PAGE)
  return earlier
}

const slugFileName = (title: string): string =>
  title
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 80) || 'conversation'
