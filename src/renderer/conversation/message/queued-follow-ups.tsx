import { useQuery } from '@tanstack/react-query'
import { Clock } from 'lucide-react'
import { isWorking, type ThreadStatus } from '../../../shared/daemon/threads.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import { messageText } from '../../../shared/tasks/message-parts.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { ScrollBox } from '../../foundation/kit/sections/scroll-box.tsx'
import { procedureQuery } from '../../foundation/link/index.ts'

const POLL_MS = 4000
const IDLE_POLL_MS = 30_000

/** The messages that wait for a turn of their own: because the agent is busy, or because it was stopped or failed. */
export function QueuedFollowUps({ threadId, status }: { threadId?: string | null; status: ThreadStatus }) {
  return threadId ? <Queue threadId={threadId} status={status} /> : null
}

function Queue({ threadId, status }: { threadId: string; status: ThreadStatus }) {
  const queue = useQuery({
    ...procedureQuery('threads.queue', { threadId, limit: 50 }),
    // A message to an idle thread starts at once, but for those that other tasks send to one that was stopped.
    refetchInterval: ({ state }) =>
      status === 'idle' && state.data?.items.length === 0 ? IDLE_POLL_MS : POLL_MS,
  })
  const items = queue.data?.items ?? []
  if (items.length === 0) return null

  return (
    <section aria-label={COPY.conversation.queuedLabel} className="rounded-lg bg-muted px-4 py-2.5 text-ui">
      <div className="flex items-center gap-2 font-medium text-muted-foreground text-xs leading-5">
        <Clock className="size-3.5" />
        {COPY.conversation.queuedCount(items.length, isWorking(status))}
      </div>
      <ScrollBox className="max-h-24 pl-5.5">
        {items.map(({ id, parts }) => (
          <p key={id} className="truncate">
            {lineOf(parts)}
          </p>
        ))}
      </ScrollBox>
    </section>
  )
}

function lineOf(parts: MessagePart[]): string {
  return messageText(parts).replace(/\s+/g, ' ').trim() || COPY.conversation.queuedUntitled
}
