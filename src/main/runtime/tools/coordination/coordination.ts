import { uuidv7 } from '../../../../shared/identifiers.ts'
import type { SendReceipt } from '../../../../shared/tasks/tasks.ts'
import { getThread } from '../../../db/index.ts'
import type { ConversationsService } from '../../../ipc/services.ts'
import type { DaemonLink } from '../../daemon/daemon-link.ts'
import type { GrantedFoldersOptions } from '../../delegation/granted-folders.ts'
import type { IsolatedTasks } from '../../delegation/isolated-tasks.ts'
import type { OutcomeSources } from '../../delegation/task-outcome.ts'
import type { MessageSender } from '../../sending/message-sender.ts'
import { assertDelegationTarget } from '../../tasks/delegation-rules.ts'
import { requiredString } from '../tool-arguments.ts'
import type { ToolCall } from '../tool-call.ts'

export const MAX_MESSAGE_LENGTH = 200_000

/** What the coordination tools need. They create, message and stop tasks through the services that the person uses. */
export interface Coordination extends OutcomeSources, Omit<GrantedFoldersOptions, 'worktrees'> {
  link: Pick<DaemonLink, 'request' | 'activeTurnId'>
  conversations: ConversationsService
  sender: MessageSender
  isolatedTasks: IsolatedTasks
}

/** The task that a call names, if the caller may act on it. */
export function targetOf({ db }: Coordination, { conversationId, args }: ToolCall): string {
  const targetId = requiredString(args, 'task_id', 100)
  assertDelegationTarget(db, conversationId, targetId)
  return targetId
}

/**
 * Fails once the turn that called has been stopped or cut short. The daemon has given its call up then, but does not
 * take back what we are still doing for it.
 */
export function assertStillWanted({ link, threads }: Coordination, { threadId, turnId }: ToolCall): void {
  if (link.activeTurnId(threadId) !== turnId || threads.statusOf(threadId) !== 'running')
    throw new Error('The turn that asked for this has ended.')
}

/** A task's message never joins a running turn, as the person's may: it waits for a turn of its own. */
export async function sendAsTask(
  coordination: Coordination,
  call: ToolCall,
  { to, text }: { to: string; text: string },
): Promise<SendReceipt> {
  assertStillWanted(coordination, call)
  const unattended = !getThread(coordination.db, call.threadId)?.attended
  return coordination.sender.send({
    conversationId: to,
    clientMessageId: uuidv7(),
    parts: [{ v: 1, type: 'text', text, origin: 'task', unattended }],
    source: 'manager',
  })
}
