/*
 * Shows a task's file edits and its command runs as two sub-tabs that share one tab panel. Both
 * lists arrive as props; the only state held here is the reader's pick, and until there is one the
 * view is worked out from the data on each render. A list that is empty gives way to a pane that
 * says what will appear there.
 */
import { FileCode, Terminal } from 'lucide-react'
import { useId, useState } from 'react'
import { BRAND } from '../../../shared/brand.ts'
import type { CommandExecutionItem, FileChangeItem } from '../../../shared/daemon/thread-items.ts'
import { EmptyPane } from '../../foundation/kit/feedback/empty-pane.tsx'
import { CommandCard } from './command-card.tsx'
import { Count } from './count.tsx'
import { FileChangeCard } from './file-change-card.tsx'
import { SubTab, SubTabs } from './sub-tabs.tsx'

interface ResultsPanelProps {
  fileChanges: FileChangeItem[]
  commands: CommandExecutionItem[]
  threadId: string
}

export function ResultsPanel({ fileChanges, commands, threadId }: ResultsPanelProps) {
  const id = useId()
  const [picked, pick] = useState<'changes' | 'checks'>()
  // Without a pick the view follows the data: a task with runs alone shows them, then moves to the
  // edits when the first one arrives. After a pick it stays put, even if that list is empty.
  const shown = picked ?? (fileChanges.length > 0 ? 'changes' : 'checks')
  // Edits are counted by distinct path, not by item: two items with paths [a, b] and [b] make 2,
  // though two cards are drawn. Runs are counted one by one.
  const views = [
    { view: 'changes', label: 'Edits', count: new Set(fileChanges.flatMap(({ paths }) => paths)).size },
    { view: 'checks', label: 'Runs', count: commands.length },
  ] as const

  return (
    <>
      <SubTabs label="Changes views">
        {views.map(({ view, label, count }) => (
          <SubTab
            key={view}
            id={`${id}-${view}`}
            controls={id}
            active={view === shown}
            onSelect={() => pick(view)}
          >
            {label} {count > 0 && <Count value={count} />}
          </SubTab>
        ))}
      </SubTabs>
      <div
        id={id}
        role="tabpanel"
        aria-labelledby={`${id}-${shown}`}
        className="flex min-h-0 flex-1 flex-col overflow-y-auto border-t"
      >
        {shown === 'changes' ? <Edits items={fileChanges} threadId={threadId} /> : <Runs items={commands} />}
      </div>
    </>
  )
}

function Edits({ items, threadId }: { items: FileChangeItem[]; threadId: string }) {
  if (items.length > 0)
    return items.map(item => <FileChangeCard key={item.id} item={item} threadId={threadId} />)
  return (
    <EmptyPane
      icon={FileCode}
      title="Nothing edited yet"
      detail={`Any file ${BRAND.name} changes while working shows up here, with a way to undo it. What its commands change is not listed.`}
    />
  )
}

function Runs({ items }: { items: CommandExecutionItem[] }) {
  if (items.length > 0) return items.map(item => <CommandCard key={item.id} item={item} />)
  return (
    <EmptyPane
      icon={Terminal}
      title="Nothing run yet"
      detail={`When ${BRAND.name} runs something to check its work, you will see what it was and how it went.`}
    />
  )
}
