import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useMemo, useSyncExternalStore } from 'react'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import type { MissionState } from '../../../shared/tasks/missions.ts'
import { invalidateTasks } from '../../foundation/link/index.ts'
import type { ConversationSource } from './conversation-source.ts'
import type { StreamEvent } from './stream-event.ts'
import { ThreadStreamStore } from './thread-stream-store.ts'

/** Feeds a store from the source for as long as the view shows this thread. The source must keep its identity. */
export function useThreadStream(source: ConversationSource, threadKey: string) {
  const cache = useQueryClient()
  const stream = useMemo(() => withOperations(new ThreadStreamStore(threadKey)), [threadKey])
  const { store } = stream

  useEffect(() => {
    const changesTaskRecords = taskRecordWatcher()
    return source.subscribe(threadKey, event => {
      store.apply(event)
      if (changesTaskRecords(event)) void invalidateTasks(cache, threadKey)
      // A message that the agent has taken up no longer waits.
      if (event.type === 'itemCompleted' && event.item.type === 'userMessage')
        void cache.invalidateQueries({ queryKey: ['threads.queue'] })
    })
  }, [source, threadKey, store, cache])
  useEffect(() => () => store.dispose(), [store])

  return { snapshot: useSyncExternalStore(store.subscribe, store.getSnapshot), ...stream }
}

export type ThreadStream = ReturnType<typeof useThreadStream>

const withOperations = (store: ThreadStreamStore) => ({
  store,
  pushOptimistic(clientMessageId: string, parts: MessagePart[]): string {
    store.addOptimisticUserMessage(clientMessageId, parts, Date.now())
    return clientMessageId
  },
  markOptimisticFailed: (clientMessageId: string, failure: string) =>
    store.failOptimisticUserMessage(clientMessageId, failure),
  dropOptimistic: (clientMessageId: string) => store.dropOptimisticUserMessage(clientMessageId),
})

/** Tells for each event of one subscription whether the sidebar or the header now shows something out of date. */
function taskRecordWatcher(): (event: StreamEvent) => boolean {
  let missionState: MissionState | undefined
  return event => {
    switch (event.type) {
      case 'snapshot':
        return event.status !== 'idle'
      // It comes last when a turn starts or ends; before it, the list would be read with the old status.
      case 'threadStatus':
        return true
      case 'itemStarted':
      case 'itemCompleted':
        return event.item.type === 'subAgentActivity'
      case 'mission': {
        const changed = event.mission.state !== missionState
        missionState = event.mission.state
        return changed
      }
      default:
        return false
    }
  }
}
