import { replaceFile } from '../../../node/replace-file.ts'
import type { Dialogs } from '../../../platform/contract.ts'
import { type DbHandle, threadForConversation } from '../../db/index.ts'
import { conversationMarkdown } from '../../documents/export/transcript.ts'
import { requireConversation, UNTITLED } from '../tasks/conversation-summary.ts'
import type { Transcripts } from './transcripts.ts'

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
  const items = thread ? await transcripts.items(thread.id, 1000) : []
  const title = task.title?.trim() || UNTITLED
  const path = await dialogs.saveFile({
    title: 'Export conversation',
    button: 'Export',
    name: `${slugFileName(title)}.md`,
  })
  if (path) await replaceFile(path, conversationMarkdown(title, task.createdAt, items))
  return path !== null
}

const slugFileName = (title: string): string =>
  title
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 80) || 'conversation'
