/*
 * Sorts the thread's items into files, edits and runs, then draws a tab list and the one pane that
 * is shown. The held tab and the chosen file belong to the parent: this component derives from
 * them what to show, and reports clicks through the callbacks. Panes that are not shown are
 * unmounted, so state kept inside them is lost on a change of tab.
 */
import { FileCode, FileText, Globe } from 'lucide-react'
import { useId } from 'react'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { moveSegmentFocus, SEGMENTED_TRACK, Segment } from '../../foundation/kit/choices/segment.tsx'
import { BrowserPane } from '../browser/browser-pane.tsx'
import { ArtifactPanel } from '../preview/artifact-panel.tsx'
import { Count } from './count.tsx'
import { ResultsPanel } from './results-panel.tsx'
import { type ChosenFile, outputOf, type PanelTab, previewedFile, shownTab, tabsOf } from './task-output.ts'

/**
 * Looked up by PanelTab, so a new tab needs an entry here as well as a branch in the tab panel
 * below.
 */
const TAB_COPY = {
  artifacts: { label: COPY.conversation.panelFiles, Icon: FileText },
  browser: { label: 'Browser', Icon: Globe },
  results: { label: COPY.conversation.panelWork, Icon: FileCode },
}

interface WorkspacePanelProps {
  items: readonly ThreadItem[]
  threadId: string
  conversationId: string
  cwd: string | undefined
  /**
   * The tab asked for, which may differ from the one shown: with 'artifacts' held and only edits
   * in the thread, 'results' is shown.
   */
  activeTab: PanelTab
  chosenFile: ChosenFile | undefined
  onActiveTabChange: (tab: PanelTab) => void
  onFileChosen: (artifactId: string) => void
}

/** The card beside the chat: the task's files, its browser, and what it changed and ran. */
export function WorkspacePanel(props: WorkspacePanelProps) {
  const id = useId()
  const output = outputOf(props.items)
  // A fallback is not reported to the parent, so the held tab comes back by itself once it has
  // something to show.
  const shown = shownTab(props.activeTab, output)
  return (
    <section
      aria-label="Task panel"
      className="flex min-w-0 flex-1 flex-col overflow-hidden rounded-lg bg-card shadow-sm"
    >
      <div
        role="tablist"
        aria-label="Task panel views"
        onKeyDown={moveSegmentFocus}
        className={`${SEGMENTED_TRACK} m-2`}
      >
        {tabsOf(output).map(({ tab, count }) => {
          // A listed tab other than the browser holds at least one thing, so the number is drawn
          // only from 2 up. The browser's count is 0 and draws none.
          const { label, Icon } = TAB_COPY[tab]
          return (
            <Segment
              key={tab}
              id={`${id}-${tab}`}
              controls={id}
              active={tab === shown}
              className="px-2.5"
              onSelect={() => props.onActiveTabChange(tab)}
            >
              <Icon />
              {label} {count > 1 && <Count value={count} />}
            </Segment>
          )
        })}
      </div>
      <div
        id={id}
        role="tabpanel"
        aria-labelledby={`${id}-${shown}`}
        className="flex min-h-0 flex-1 flex-col"
      >
        {shown === 'artifacts' && (
          <ArtifactPanel
            artifacts={output.files}
            selected={previewedFile(output, props.chosenFile)}
            conversationId={props.conversationId}
            cwd={props.cwd}
            onSelect={props.onFileChosen}
          />
        )}
        {shown === 'browser' && <BrowserPane threadId={props.threadId} />}
        {shown === 'results' && (
          <ResultsPanel fileChanges={output.edits} commands={output.runs} threadId={props.threadId} />
        )}
      </div>
    </section>
  )
}
