import { isWorking } from '../../../shared/daemon/threads.ts'
import { errMessage } from '../../../shared/err-message.ts'
import { uuidv7 } from '../../../shared/identifiers.ts'
import type { DaemonLink } from '../daemon/daemon-link.ts'
import { log } from '../threads/logging.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'
import type { MessageSender } from './message-sender.ts'

export interface HandBackOptions {
  link: DaemonLink
  events: TaskEvents
  threads: ThreadRegistry
  sender: MessageSender
}

/**
 * Lets a task go on once the person has handed its browser back. The agent ends its turn after it has asked for them, but
 * they may be quicker.
 */
export function continueAfterHandBack({ link, events, threads, sender }: HandBackOptions): void {
  const handedBackEarly = new Set<string>()
  events.on('browserHandedBack', ({ threadId }) => {
    if (threads.isBusy(threadId)) handedBackEarly.add(threadId)
    else void goOn(threadId)
  })
  events.on('taskStopped', ({ threadId }) => handedBackEarly.delete(threadId))
  events.on('statusChanged', ({ threadId, status }) => {
    // After a failure the person decides: "Try again" is there.
    if (!isWorking(status) && handedBackEarly.delete(threadId) && status === 'idle') void goOn(threadId)
  })

  async function goOn(threadId: string): Promise<void> {
    const conversationId = threads.conversationForThread(threadId)
    if (!conversationId) return
    try {
      const { turns } = await link.request('thread/turns/list', { threadId, limit: 1 })
      // That is the only button there, also for whoever does not want to sign in.
      const news =
        'The person has handed the browser back to you. They may have decided against what is still undone there.'
      for (const { id: turnId } of turns)
        await sender.continue({ conversationId, clientMessageId: uuidv7(), turnId, news })
    } catch (error) {
      // The person can still write. Mostly the task is at work already, on a message that had waited.
      log.warn('browser.continue_failed', { threadId, message: errMessage(error) })
    }
  }
}
