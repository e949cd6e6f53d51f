import { isWorking } from '../../../shared/daemon/threads.ts'
import type { AgentdClient } from '../../agent/agentd-client.ts'
import type { UtilityAgentdSupervisor } from '../../agent/agentd-supervisor.ts'
import { log } from '../logging.ts'

/**
 * Has a daemon that has just started end the turns that were cut short. It is asked which they are: what ended the
 * last daemon may have ended this process too, and then only the daemon's logs know of them.
 */
export async function resumeThreads(
  client: AgentdClient,
  supervisor: UtilityAgentdSupervisor,
  threadIds: Iterable<string>,
): Promise<void> {
  const cutShort = new Set(supervisor.resumableThreadIds())
  await Promise.all(
    Array.from(threadIds, async threadId => {
      if (await isBusy(client, threadId)) cutShort.add(threadId)
    }),
  )
  for (const threadId of cutShort) {
    try {
      await client.request('thread/resume', { threadId })
      supervisor.markResumed(threadId)
    } catch (error) {
      // It is offered again to the next daemon.
      log.warn('agentd.resume_failed', { threadId, message: String(error) })
    }
  }
}

async function isBusy(client: AgentdClient, threadId: string): Promise<boolean> {
  try {
    const { thread } = await client.request('thread/read', { threadId })
    return isWorking(thread.status)
  } catch {
    // A thread that the daemon does not know has no turn.
    return false
  }
}
