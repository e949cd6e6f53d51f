import { RpcCallError, RpcError } from '../../../shared/daemon/rpc.ts'
import type { TurnRecord } from '../../../shared/daemon/threads.ts'
import { isFromTask } from '../../../shared/tasks/message-parts.ts'
import { isMissionTerminal } from '../../../shared/tasks/missions.ts'
import { missionRunForConversation, renderRememberedFacts, type ThreadRecord } from '../../db/index.ts'
import type { Continuation, OutgoingMessage } from '../../ipc/services.ts'
import { restoreThread, type ThreadRestoration } from '../tasks/restore-thread.ts'
import { attempt } from '../threads/logging.ts'
import { persistItem } from '../threads/stored-messages.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'
import { savedRunNote } from './saved-run-note.ts'
import { turnContext } from './turn-context.ts'

/** What a turn is there for: a message, or the request of the turn before it. */
export type TurnRequest =
  | Pick<OutgoingMessage, 'conversationId' | 'clientMessageId' | 'parts' | 'replaceFromTurnId' | 'source'>
  | Continuation

export interface TurnStarterOptions extends ThreadRestoration {
  threads: ThreadRegistry
  events: TaskEvents
  /** Where tasks without a folder are stored to work. */
  defaultWorkspace: string
}

/** Asks the daemon for a turn. A message that the daemon already has starts nothing: its own turn is the answer. */
export class TurnStarter {
  readonly #options: TurnStarterOptions

  constructor(options: TurnStarterOptions) {
    this.#options = options
  }

  /** The thread is busy, and the request on its way, before this returns its promise. */
  async start(thread: ThreadRecord, request: TurnRequest): Promise<TurnRecord> {
    const { threads } = this.#options
    threads.setStarting(thread.id, true)
    threads.setRelaying(thread.id, 'parts' in request && isFromTask(request.parts))
    try {
      return await this.#request(thread, request)
    } catch (error) {
      if (!(error instanceof RpcCallError && error.code === RpcError.ThreadNotFound)) throw error
      await restoreThread(request.conversationId, thread, this.#options)
      return await this.#request(thread, request)
    } finally {
      threads.setStarting(thread.id, false)
    }
  }

  async #request({ id: threadId, cwd }: ThreadRecord, request: TurnRequest): Promise<TurnRecord> {
    const { db, link, events, defaultWorkspace } = this.#options
    const { client } = link
    const isContinuation = 'turnId' in request
    if (!isContinuation) {
      // Whoever wrote a message is there for its turn. A saved task's run is nobody, so edits for its message wait.
      const isUnattended = request.parts.some(part => part.type === 'text' && part.unattended)
      if (isUnattended || request.source !== 'manager')
        events.raise('attendanceChanged', { threadId, attended: !isUnattended })
    }
    const memories = attempt('memory.context_failed', () => renderRememberedFacts(db))
    const workspace = cwd === defaultWorkspace ? null : cwd
    const { clientMessageId } = request
    const news = isContinuation ? request.news : undefined
    const notes = [savedRunNote(db, request.conversationId), news].filter(note => note !== undefined)
    const additionalContext = turnContext(workspace, memories, notes)
    const mission = missionRunForConversation(db, request.conversationId)
    const missionHasEnded = mission && isMissionTerminal(mission.state)
    const common = { threadId, clientMessageId, additionalContext, missionHasEnded }
    const { turn } = isContinuation
      ? await client.request('turn/continue', { ...common, turnId: request.turnId })
      : await client.request('turn/start', {
          ...common,
          input: request.parts,
          replaceFromTurnId: request.replaceFromTurnId,
        })
    if (turn.status !== 'running') await this.#storeMessagesOf(turn, request.conversationId)
    return turn
  }

  /** The daemon tells nothing of a turn that it had already, and we may have died before we heard of it. */
  async #storeMessagesOf({ id, threadId }: TurnRecord, conversationId: string): Promise<void> {
    const { db, link } = this.#options
    const { items } = await link.client.request('thread/items/list', { threadId, limit: 1000 })
    for (const item of items) if (item.turnId === id) persistItem(db, conversationId, threadId, item)
  }
}
