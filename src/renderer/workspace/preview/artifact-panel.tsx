/*
 * Previews the selected file and, when the task has more than one, puts a row of sub-tabs above
 * it. The selection is the parent's: a click sends out an artifact id, and the answer comes back
 * as a new `selected`. With nothing selected, a pane says whether a file is still being made or
 * was left unfinished.
 */
import { CircleAlert, File } from 'lucide-react'
import { useId } from 'react'
import type { ArtifactCreatedItem } from '../../../shared/daemon/thread-items.ts'
import { EmptyPane } from '../../foundation/kit/feedback/empty-pane.tsx'
import { SubTab, SubTabs } from '../panel/sub-tabs.tsx'
import { FilePreview } from './file-preview.tsx'

interface ArtifactPanelProps {
  artifacts: ArtifactCreatedItem[]
  /**
   * Must be the very object that is in `artifacts`, since the active tab is found by identity; a
   * copy would leave no tab active.
   */
  selected: ArtifactCreatedItem | undefined
  conversationId: string
  cwd: string | undefined
  onSelect: (artifactId: string) => void
}

/** The files that the task made, one at a time. */
export function ArtifactPanel({ artifacts, selected, conversationId, cwd, onSelect }: ArtifactPanelProps) {
  const id = useId()
  if (!selected) return <NoFileYet artifacts={artifacts} />
  // Files that are not completed count too, and appear as disabled tabs. Without the switcher
  // there is no tab to name the panel, so its aria-label does.
  const hasSwitcher = artifacts.length > 1
  return (
    <>
      {hasSwitcher && (
        <SubTabs label="Files in this task">
          {artifacts.map(item => (
            <SubTab
              key={item.id}
              id={`${id}-${item.id}`}
              controls={id}
              title={item.artifact.name}
              active={item === selected}
              disabled={item.status !== 'completed'}
              className="max-w-48"
              onSelect={() => onSelect(item.artifact.id)}
            >
              <span className="truncate">{item.artifact.name}</span>
            </SubTab>
          ))}
        </SubTabs>
      )}
      <div
        id={id}
        role="tabpanel"
        aria-label={selected.artifact.name}
        aria-labelledby={hasSwitcher ? `${id}-${selected.id}` : undefined}
        className="flex min-h-0 flex-1 flex-col border-t"
      >
        <FilePreview
          key={selected.artifact.id}
          artifact={selected.artifact}
          conversationId={conversationId}
          cwd={cwd}
        />
      </div>
    </>
  )
}

function NoFileYet({ artifacts }: { artifacts: ArtifactCreatedItem[] }) {
  // The first failed or interrupted item decides the message, even if another is still running.
  const unfinished = artifacts.find(({ status }) => status === 'failed' || status === 'interrupted')
  if (!unfinished)
    return <EmptyPane icon={File} title="Making the file…" detail="It opens here as soon as it is ready." />
  return (
    <EmptyPane
      icon={CircleAlert}
      title={`${unfinished.artifact.name} was not finished`}
      detail={unfinished.resultSummary || 'The file stopped part way through.'}
      hint="Ask for it again in the message box to start over."
    />
  )
}
