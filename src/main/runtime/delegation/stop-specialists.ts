import { errMessage } from '../../../shared/err-message.ts'
import { descendantsOf } from '../../db/index.ts'
import type { TaskEvents } from '../events/task-events.ts'
import { log } from '../logging.ts'
import type { MessageSender } from '../sending/message-sender.ts'
import { type ExecutionSources, taskExecutionState } from './execution-state.ts'

export interface SpecialistsOptions extends ExecutionSources {
  events: TaskEvents
  sender: Pick<MessageSender, 'interrupt'>
}

/** Work that a task has handed on ends with it: else it would go on costing money after Stop, for nobody. */
export function stopSpecialistsWithTheirLeader({ events, sender, ...sources }: SpecialistsOptions): void {
  events.on('taskStopped', ({ conversationId }) => stopSpecialists(conversationId))
  events.on('missionEnded', ({ conversationId, state }) => {
    if (state === 'partial_spend' || state === 'partial_time') stopSpecialists(conversationId)
  })

  function stopSpecialists(leaderId: string): void {
    for (const id of descendantsOf(sources.db, leaderId)) {
      if (taskExecutionState(sources, id).idle) continue
      sender
        .interrupt(id)
        .catch(error => log.warn('task.stop_failed', { conversationId: id, message: errMessage(error) }))
    }
  }
}
