import type { AgentdClient } from '../../agent/agentd-client.ts'
import type { UtilityAgentdSupervisor } from '../../agent/agentd-supervisor.ts'
import { log } from '../threads/logging.ts'

/**
 * Has a daemon that has just started end the turns that were cut short. It is asked which they are: what ended the
 * last daemon may have ended this process too, and then only the daemon's logs know of them.
 */
export async function resumeThreads(
  client: AgentdClient,
  supervisor: UtilityAgentdSupervisor,
): Promise<void> {
  const cutShort = new Set([...supervisor.resumableThreadIds(), ...(await unfinishedThreads(client))])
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

async function unfinishedThreads(client: AgentdClient): Promise<string[]> {
  try {
    return (await client.request('thread/unfinished', {})).threadIds
  } catch (error) {
    // Their turns look busy until their next one, which is no reason to run no others.
    log.warn('agentd.unfinished_unknown', { message: String(error) })
    return []
  }
}
