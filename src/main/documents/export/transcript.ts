import { BRAND } from '../../../shared/brand.ts'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { turnAnswers } from '../../../shared/daemon/turn-answers.ts'
import { LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import { isFromTask, messageText } from '../../../shared/tasks/message-parts.ts'
import type { MessageRecord } from '../../db/index.ts'

/** What was said in a task, for a person to read; the agent's working steps are left out. */
export function conversationMarkdown(title: string, createdAt: number, items: readonly ThreadItem[]): string {
  const answers = turnAnswers(items)
  const said = items.filter(item => item.type !== 'agentMessage' || answers.has(item))
  return [...markdownPieces(title, createdAt, said)].join('')
}

/** The same text piece by piece, for a caller that yields to the event loop in between. */
export function* markdownPieces(
  title: string,
  createdAt: number,
  items: Iterable<ThreadItem>,
): Generator<string> {
  yield tidy(`# ${title}\n\n${new Date(createdAt).toLocaleString()}`)
  let previous: ThreadItem['type'] = 'userMessage'
  for (const item of items) {
    const [speaker, ...paragraphs] = saidIn(item)
    if (paragraphs.length === 0) continue
    // An answer shares its heading with the files that were made for it, which may also come after it.
    const pair = [previous, item.type]
    if (pair.includes('userMessage') || !pair.includes('artifactCreated')) yield `\n\n## ${speaker}`
    for (const paragraph of paragraphs) yield `\n\n${tidy(paragraph)}`
    previous = item.type
  }
  yield '\n'
}

const tidy = (text: string): string => text.replace(/\n{3,}/g, '\n\n')

/** Who speaks, and the paragraphs of what they say. */
function saidIn(item: ThreadItem): string[] {
  if (item.type === 'userMessage') {
    // The other origins are notes that have the agent go on.
    const parts = item.parts.filter(part => part.type !== 'text' || !part.origin || part.origin === 'task')
    const files = parts.flatMap(part =>
      part.type === 'artifact' ? `- File attached: ${part.artifact.name}` : [],
    )
    const text = messageText(parts).trim()
    return [isFromTask(parts) ? 'Another task' : 'You', ...(text ? [text] : []), ...files]
  }
  if (item.type === 'agentMessage' && item.text.trim()) {
    const links = (item.citations ?? []).map(({ title, url }) => `- [${title || url}](${url})`)
    return [BRAND.name, item.text.trim(), ...(links.length > 0 ? [['Sources:', ...links].join('\n')] : [])]
  }
  if (item.type === 'artifactCreated' && item.status === 'completed')
    return [BRAND.name, `- File created: ${item.artifact.name}`]
  return []
}

/** A timeline made of the stored messages alone, for when the daemon's own is not to be had. */
export function messagesToItems(messages: readonly MessageRecord[]): ThreadItem[] {
  return messages.map(({ id, turnId, createdAt, authorId, parts }) => {
    const item = { id, turnId: turnId ?? `persisted:${id}`, createdAt }
    if (authorId === LOCAL_USER_ID) return { ...item, type: 'userMessage', parts }
    const citations = parts.flatMap(part => (part.type === 'citation' ? [part.citation] : []))
    return { ...item, type: 'agentMessage', phase: 'final', text: messageText(parts), citations }
  })
}
