/*
 * Draws the bar above a task: its title, its folder, its mission's budget and the buttons for
 * panel and task. It gets everything from its parent and keeps nothing itself. Parts appear as
 * their data does, so before the record is there only the title stands.
 */
import { Folder, Gauge } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { MissionSnapshot } from '../../../shared/tasks/missions.ts'
import type { ConversationSummary } from '../../../shared/tasks/tasks.ts'
import { formatMissionBudget } from '../../conversation/mission/mission-text.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { workspaceLabel } from '../../foundation/format/index.ts'
import { AppHeader, TaskActionsMenu } from '../../shell/index.ts'
import { BrowserToggle, PanelToggle } from './panel-toggles.tsx'
import type { PanelLayout } from './use-panel-layout.ts'

interface TaskHeaderProps {
  title: string
  conversation: ConversationSummary | undefined
  mission: MissionSnapshot | null
  panel: PanelLayout
}

/**
 * Shared by the folder and the budget; each adds its own greatest width.
 */
const CHIP = 'window-no-drag flex items-center gap-1.5 text-muted-foreground text-xs [&_svg]:size-3.5'

export function TaskHeader({ title, conversation, mission, panel }: TaskHeaderProps) {
  const navigate = useNavigate()
  const folder = conversation?.workspacePath
  // Without a record there is no id to act on, hence no actions. The browser's button also waits
  // for a thread, because the view draws no panel without one. The menu gets the title shown here,
  // default included, and not the record's own, which may be empty. Archiving leaves the task's
  // screen for the start route.
  const actions = conversation && (
    <>
      {conversation.threadId && <BrowserToggle {...panel} />}
      <PanelToggle {...panel} />
      <TaskActionsMenu
        task={{ id: conversation.id, title, archived: conversation.archived }}
        onArchived={() => navigate('/')}
      />
    </>
  )
  // The folder and title may be cut short, so their `title` attributes carry the full text. On
  // small windows the folder goes altogether.
  return (
    <AppHeader actions={actions} className="pl-6">
      <div className="flex min-w-0 items-center gap-3">
        <h1 dir="auto" title={title} className="truncate font-semibold">
          {title}
        </h1>
        {folder && (
          <span title={folder} className={`${CHIP} max-w-36 shrink-0 max-sm:hidden`}>
            <Folder />
            <span className="truncate">{workspaceLabel(folder)}</span>
          </span>
        )}
        {mission && <MissionBudgetChip mission={mission} />}
      </div>
    </AppHeader>
  )
}

function MissionBudgetChip({ mission }: { mission: MissionSnapshot }) {
  // A mission may have no budget text to show; then the whole chip is left out, so that no icon
  // stands alone.
  const budget = formatMissionBudget(mission)
  if (!budget) return null
  return (
    <span
      role="note"
      aria-label={COPY.mission.budgetLabel}
      className={`${CHIP} max-w-64 shrink-0 tabular-nums`}
    >
      <Gauge />
      <span className="truncate">{budget}</span>
    </span>
  )
}
