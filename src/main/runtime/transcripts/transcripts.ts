import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { type DisplayTurn, type ExecutionThread, isWorking } from '../../../shared/daemon/threads.ts'
import type { ConversationSnapshot } from '../../../shared/ipc/execution-events.ts'
import { messageText } from '../../../shared/tasks/message-parts.ts'
import type { ThreadDetail } from '../../../shared/tasks/tasks.ts'
import { EMPTY_USAGE } from '../../../shared/usage.ts'
import {
  deleteMessagesForTurns,
  getMessage,
  messageIdsSince,
  type ThreadRecord,
  threadForConversation,
} from '../../db/index.ts'
import { restoreThread, type ThreadRestoration } from '../tasks/restore-thread.ts'
import { displayTurn } from '../threads/display-turn.ts'
import { attempt } from '../threads/logging.ts'
import { messagesAsItems, syntheticTurns } from '../threads/stored-messages.ts'
import { requireThread, toSharedThread, toThreadSummary, usageForThread } from '../threads/thread-records.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'

/** How many of the newest items and turns a screen gets. */
const NEWEST = 500

export interface TranscriptsOptions extends ThreadRestoration {
  threads: ThreadRegistry
}

/**
 * Reads what has happened in a thread. The daemon knows best; whenever it cannot answer, for whatever reason, the
 * stored messages take its place, so that a task stays readable.
 */
export class Transcripts {
  readonly #options: TranscriptsOptions

  constructor(options: TranscriptsOptions) {
    this.#options = options
  }

  items(threadId: string, limit: number): Promise<ThreadItem[]> {
    return this.#options.link.request('thread/items/list', { threadId, limit }).then(
      ({ items }) => items,
      () => this.#storedItems(threadId),
    )
  }

  async snapshot(conversationId: string): Promise<ConversationSnapshot> {
    const { db, threads } = this.#options
    const row = threadForConversation(db, conversationId)
    const task = { kind: 'snapshot', conversationId } as const
    if (!row) return { ...task, threadId: null, status: 'idle', items: [], turns: [], usage: EMPTY_USAGE }
    const threadId = row.id
    const content = await this.#wholeSnapshot(row, conversationId).catch(() => {
      const items = this.#storedItems(threadId)
      const turns = syntheticTurns(items, threadId)
      return { status: threads.statusOf(threadId), items, turns, usage: usageForThread(row) }
    })
    return { ...task, threadId, ...content, costMicroUsd: row.totalCostMicroUsd }
  }

  async threadDetail(threadId: string): Promise<ThreadDetail> {
    const { db, threads } = this.#options
    const row = requireThread(db, threadId)
    const { thread, turns } = await this.#daemonDetail(threadId).catch(() => ({
      thread: toSharedThread(row, threads),
      turns: syntheticTurns(this.#storedItems(threadId), threadId),
    }))
    const summary = toThreadSummary(row, threads)
    return { ...summary, status: thread.status, thread, cwd: row.cwd, developerInstructions: null, turns }
  }

  /** A log can lose its end with the power, or to a full disk. The database then knows more than the daemon. */
  async #wholeSnapshot(row: ThreadRecord, conversationId: string) {
    const snapshot = await this.#daemonSnapshot(row.id)
    if (isWorking(snapshot.status)) return snapshot
    // Stored messages that are damaged themselves must not hide what the daemon knows.
    const lacksMessages = attempt('message.compare_failed', () =>
      this.#lacksMessages(snapshot, conversationId),
    )
    if (!lacksMessages) return snapshot
    await restoreThread(conversationId, row, this.#options)
    return this.#daemonSnapshot(row.id)
  }

  #lacksMessages(
    { items, turns }: Pick<ConversationSnapshot, 'items' | 'turns'>,
    conversationId: string,
  ): boolean {
    const completed = new Set(turns.flatMap(({ id, status }) => (status === 'completed' ? id : [])))
    const isWhole = (item: ThreadItem) => completed.has(item.turnId) || this.#isWhole(item)
    const known = new Set(items.flatMap(item => (isWhole(item) ? item.id : [])))
    const stored = messageIdsSince(this.#options.db, conversationId, items[0]?.createdAt ?? 0)
    return stored.some(id => !known.has(id))
  }

  /** A log that breaks off in an answer has only its beginning. */
  #isWhole(item: ThreadItem): boolean {
    if (item.type !== 'agentMessage') return true
    const stored = getMessage(this.#options.db, item.id)
    return !stored || messageText(stored.parts).length <= item.text.length
  }

  async #daemonSnapshot(threadId: string) {
    const { db, link } = this.#options
    const { thread, items, turns, discardedTurnIds } = await link.request('thread/snapshot', {
      threadId,
      itemLimit: NEWEST,
      turnLimit: NEWEST,
    })
    // We may have died before we heard of a retry. A turn that is merely missing keeps its stored messages: its log
    // was damaged, and they are the only good copy.
    if (discardedTurnIds.length > 0 && !db.readOnly)
      attempt('message.prune_failed', () => deleteMessagesForTurns(db, threadId, discardedTurnIds), {
        threadId,
      })
    return { status: thread.status, items, turns: turns.map(displayTurn), usage: thread.usage }
  }

  async #daemonDetail(threadId: string): Promise<{ thread: ExecutionThread; turns: DisplayTurn[] }> {
    const { link } = this.#options
    const [{ thread }, { turns }] = await Promise.all([
      link.request('thread/read', { threadId }),
      link.request('thread/turns/list', { threadId, limit: NEWEST }),
    ])
    return { thread, turns: turns.map(displayTurn) }
  }

  #storedItems(threadId: string): ThreadItem[] {
    const conversationId = this.#options.threads.conversationForThread(threadId)
    return conversationId ? messagesAsItems(this.#options.db, conversationId) : []
  }
}
