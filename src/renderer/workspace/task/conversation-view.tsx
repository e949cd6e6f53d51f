/*
 * Joins one task's event stream to the chat and to the panel beside it. The source made for the
 * task's id feeds the stream hook, whose snapshot supplies the items and the mission. Effects
 * report the mission and the presence of output to the parent, which answers with the pane mode
 * and the tab. A file opened from the chat takes the same way round: it is noted here, and the
 * parent is asked to open the panel.
 */
import { lazy, Suspense, useEffect, useMemo, useState } from 'react'
import { useLocation } from 'react-router'
import type { MissionSnapshot } from '../../../shared/tasks/missions.ts'
import { makeConversationSource } from '../../conversation/stream/conversation-source.ts'
import { useThreadStream } from '../../conversation/stream/use-thread-stream.ts'
import { ChatColumn } from '../chat/chat-column.tsx'
import type { ShownTask } from '../chat/task-state.ts'
import { type ChosenFile, isOutput, type PanelTab } from '../panel/task-output.ts'
import { useStableActions } from '../use-stable-actions.ts'
import { BrowserSplit } from './browser-split.tsx'
import type { PaneMode } from './use-panel-layout.ts'

/**
 * `lazy` needs a module with a default export, so the named one is wrapped. The panel's code is
 * loaded only when it is first drawn.
 */
const WorkspacePanel = lazy(async () => ({
  default: (await import('../panel/workspace-panel.tsx')).WorkspacePanel,
}))

interface ConversationViewProps {
  conversation: ShownTask
  paneMode: PaneMode
  panelTab: PanelTab
  onPanelTabChange: (tab: PanelTab) => void
  onPanelOpen: (tab: PanelTab) => void
  onOutputAvailabilityChange: (available: boolean) => void
  onMissionChange: (mission: MissionSnapshot | null) => void
}

/** One task, live: it follows the task's events for the chat and the panel beside it. Give it the task's id as key. */
export function ConversationView(props: ConversationViewProps) {
  const { conversation, panelTab, onOutputAvailabilityChange, onMissionChange } = props
  const conversationId = conversation.id
  const [reconnecting, setReconnecting] = useState(false)
  // Kept for as long as the id stays the same; otherwise each render would hand the stream hook a
  // new source.
  const source = useMemo(() => makeConversationSource(conversationId, setReconnecting), [conversationId])
  const stream = useThreadStream(source, conversationId)
  // The Library names the file that was chosen there.
  const [chosenFile, setChosenFile] = useState<ChosenFile | undefined>(useLocation().state?.chosenFile)
  // The time makes each choice a new value, so choosing the same file twice still counts as a
  // change.
  const chooseFile = (artifactId: string) => setChosenFile({ artifactId, chosenAt: Date.now() })

  const { items } = stream.snapshot
  const hasOutput = items.some(isOutput)
  // The stream's mission wins. While it has none, the one in the record is shown.
  const mission = stream.snapshot.mission ?? conversation.mission ?? null
  useEffect(() => onOutputAvailabilityChange(hasOutput), [onOutputAvailabilityChange, hasOutput])
  useEffect(() => onMissionChange(mission), [onMissionChange, mission])

  // The parent's `onPanelOpen` is a new function on each of its renders. These keep their
  // identity, so that the chat's props do not change with it.
  const { openResults, openArtifact } = useStableActions({
    openResults: () => props.onPanelOpen('artifacts'),
    openArtifact(artifactId: string) {
      chooseFile(artifactId)
      props.onPanelOpen('artifacts')
    },
  })

  // Split mode alone is not enough: on the "artifacts" tab without output the chat stands alone,
  // while the "browser" tab needs no output. The next line also asks for a thread, without which
  // there is no panel on either tab.
  const wantsPanel = props.paneMode === 'split' && (panelTab === 'browser' || hasOutput)
  const panel = wantsPanel && conversation.threadId && (
    <Suspense>
      <WorkspacePanel
        items={items}
        threadId={conversation.threadId}
        conversationId={conversationId}
        cwd={conversation.workspacePath ?? undefined}
        activeTab={panelTab}
        chosenFile={chosenFile}
        onActiveTabChange={props.onPanelTabChange}
        onFileChosen={chooseFile}
      />
    </Suspense>
  )

  return (
    <BrowserSplit
      separatorLabel={panelTab === 'browser' ? 'Resize browser and chat' : 'Resize task panel and chat'}
      panel={panel}
      chat={
        <ChatColumn
          conversation={conversation}
          stream={stream}
          mission={mission}
          reconnecting={reconnecting}
          onOpenArtifact={openArtifact}
          onOpenResults={hasOutput ? openResults : undefined}
        />
      }
    />
  )
}
