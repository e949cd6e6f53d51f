/*
 * Picks the artifacts out of a turn's items and draws a card for each that still counts.
 * ActivityCards does the choosing, and ArtifactCard shows the name, the format and what became of
 * it. A card can be clicked only when its artifact is completed and there is a conversation to
 * open it in.
 */
import { FileText } from 'lucide-react'
import { stepOutcome } from '../../../shared/daemon/step-outcome.ts'
import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { CardButton } from '../../foundation/kit/buttons/card-button.tsx'
import { cn } from '../../foundation/kit/cn.ts'
import { TurnFrame } from '../turn/turn-frame.tsx'
import { ArtifactBadge } from './artifact-badge.tsx'
import { isBusy } from './item-result.ts'
import { outcomeWord } from './outcome-mark.tsx'

interface ActivityCardsProps {
  items: readonly ThreadItem[]
  /**
   * Without it the cards still show, but none gets a handler to open with.
   */
  conversationId?: string
  onOpenArtifact?: (artifactId: string) => void
}

/** A card for every file that the turn made, but not for drafts that it replaced. */
export function ActivityCards({ items, conversationId, onOpenArtifact }: ActivityCardsProps) {
  const all = items.filter(item => item.type === 'artifactCreated')
  // Only a later completed item of the same name replaces an earlier one. Two completed "a.docx"
  // leave the second; a completed one followed by a failed one leaves both, so a failed retry does
  // not hide the file.
  const made = all.filter(({ artifact: { name } }, index) =>
    all.slice(index + 1).every(later => later.status !== 'completed' || later.artifact.name !== name),
  )
  if (made.length === 0) return null
  return (
    <TurnFrame className="flex flex-col gap-2">
      {made.map(item => (
        <ArtifactCard key={item.id} item={item} onOpen={conversationId ? onOpenArtifact : undefined} />
      ))}
    </TurnFrame>
  )
}

function ArtifactCard({ item, onOpen }: { item: ItemOf<'artifactCreated'>; onOpen?: (id: string) => void }) {
  const { artifact } = item
  const outcome = stepOutcome(item)
  return (
    <div className="relative flex h-11 items-center gap-2 rounded-lg bg-card px-3 shadow-sm">
      {onOpen && outcome === 'completed' && (
        <CardButton label={`Open ${artifact.name}`} onClick={() => onOpen(artifact.id)} />
      )}
      <FileText className="size-4 text-muted-foreground" />
      <span className="truncate font-medium">{artifact.name}</span>
      <ArtifactBadge format={artifact.format} />
      <span
        className={cn(
          'ml-auto shrink-0 pl-2 text-xs',
          outcome === 'failed' ? 'text-destructive' : 'text-muted-foreground',
          isBusy(outcome) && 'shimmer',
        )}
      >
        {outcome === 'completed' ? 'Ready' : outcome === 'running' ? 'Making…' : outcomeWord(outcome)}
      </span>
    </div>
  )
}
