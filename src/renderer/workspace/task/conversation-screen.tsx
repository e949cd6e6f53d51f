/*
 * Shows the task that the route names, or a short notice when it names none. The header and the
 * conversation are siblings, so what the conversation learns from its live stream, namely whether
 * there is output and which mission it has, comes up through callbacks into state held here. From
 * here the output flag goes into the panel layout and the mission into the header. The layout in
 * turn is handed to both siblings, so that the header's buttons and the view act on one state.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useParams } from 'react-router'
import type { MissionSnapshot } from '../../../shared/tasks/missions.ts'
import type { ConversationSummary } from '../../../shared/tasks/tasks.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { ErrorBanner } from '../../foundation/kit/feedback/error-banner.tsx'
import { hasBridge, procedureQuery } from '../../foundation/link/index.ts'
import { AppHeader } from '../../shell/index.ts'
import { useTaskHandoff } from '../chat/task-handoff.ts'
import { ConversationView } from './conversation-view.tsx'
import { TaskHeader } from './task-header.tsx'
import { usePanelLayout } from './use-panel-layout.ts'

/** The screen of one task. It stays while the route moves between tasks, and so does the panel's tab. */
export function ConversationScreen() {
  const { conversationId } = useParams()
  return (
    <div
      data-app-content-cards
      className="flex min-h-0 flex-1 flex-col overflow-hidden rounded-lg bg-background shadow-sm"
    >
      {conversationId ? <Task conversationId={conversationId} /> : <AssistantWithoutTask />}
    </div>
  )
}

/**
 * Rendered without a key, so it stays mounted when the id changes and its state lives on. Only the
 * view below is made anew for each task, and its effects then replace the values that the last one
 * reported.
 */
function Task({ conversationId }: { conversationId: string }) {
  const cache = useQueryClient()
  const record = useQuery({
    ...procedureQuery('conversations.get', { conversationId }),
    // Asked anew on every visit: a mission may have ended meanwhile, and only the record tells.
    staleTime: 0,
    // The sidebar lists most tasks already. Without this, each was called "New task" for a moment when it was opened.
    placeholderData: () =>
      cache
        .getQueriesData<{ items: ConversationSummary[] }>({ queryKey: ['conversations.list'] })
        .flatMap(([, page]) => page?.items ?? [])
        .find(({ id }) => id === conversationId),
  })
  // At first this may be the list's entry, standing in until the record arrives. It is undefined
  // when no cached list holds the task, and again when the first load fails, so the error banner
  // does not stand above a half-known task.
  const conversation = record.data
  const handoff = useTaskHandoff()
  const [hasOutput, setHasOutput] = useState(false)
  const [mission, setMission] = useState<MissionSnapshot | null>(null)
  const panel = usePanelLayout(conversationId, conversation?.threadId ?? undefined, hasOutput)
  // `||` and not `??`, so that an empty title also gets the default. The handoff's title counts
  // only while there is no record at all.
  const title = (conversation ?? handoff)?.title || COPY.conversation.defaultTitle

  // The mission is held back while there is no record, since the state may still hold the previous
  // task's. Without a bridge no record is waited for, and the view is drawn with the bare id.
  return (
    <>
      <TaskHeader
        title={title}
        conversation={conversation}
        mission={conversation ? mission : null}
        panel={panel}
      />
      {record.isLoadingError && (
        <ErrorBanner
          title={COPY.conversation.loadError(record.error.message)}
          onRetry={record.refetch}
          className="mx-auto mt-12 w-full max-w-md"
        />
      )}
      {(conversation || !hasBridge()) && (
        <ConversationView
          key={conversationId}
          conversation={conversation ?? { id: conversationId }}
          paneMode={panel.mode}
          panelTab={panel.tab}
          onPanelTabChange={panel.setTab}
          onPanelOpen={panel.open}
          onOutputAvailabilityChange={setHasOutput}
          onMissionChange={setMission}
        />
      )}
    </>
  )
}

/** Where a link to an assistant leads. */
function AssistantWithoutTask() {
  return (
    <>
      <AppHeader className="pl-6">
        <h1 className="font-semibold">{COPY.conversation.defaultTitle}</h1>
      </AppHeader>
      <p className="m-auto p-6 text-muted-foreground">
        Start this assistant from New Task to create a durable thread.
      </p>
    </>
  )
}
