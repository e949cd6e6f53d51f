import { errMessage } from '../../../shared/err-message.ts'
import { type DbHandle, descendantsOf } from '../../db/index.ts'
import { PAST_DEADLINE } from '../missions/decision-table.ts'
import type { MessageSender } from '../sending/message-sender.ts'
import { log } from '../threads/logging.ts'
import type { TaskEvents } from '../threads/task-events.ts'

export interface SpecialistsOptions {
  db: DbHandle
  events: TaskEvents
  sender: Pick<MessageSender, 'interrupt'>
}

/**
 * Work that a task has handed on ends with it: else it would go on costing money after Stop, for nobody. That includes
 * what an idle specialist still asks the person for, since the answer would set it to work again.
 */
export function stopSpecialistsWithTheirLeader({ db, events, sender }: SpecialistsOptions): void {
  events.on('taskStopped', ({ conversationId, archivedWith }) =>
    stopSpecialists(conversationId, archivedWith),
  )
  events.on('missionEnded', ({ conversationId, state, endedReason }) => {
    // Its age is no reason: the person may only now have answered what a specialist has asked them since last night.
    if (endedReason === PAST_DEADLINE.reason) return
    if (state === 'partial_spend' || state === 'partial_time') stopSpecialists(conversationId)
  })

  function stopSpecialists(leaderId: string, archivedWith?: string): void {
    for (const id of descendantsOf(db, leaderId)) {
      sender
        .interrupt(id, { archivedWith, withLeader: true })
        .catch(error => log.warn('task.stop_failed', { conversationId: id, message: errMessage(error) }))
    }
  }
}
