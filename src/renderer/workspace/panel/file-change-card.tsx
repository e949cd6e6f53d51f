/*
 * Shows one file edit as a collapsible card with its patch, a sentence on how it stands and, where
 * possible, an undo button. `stepOutcome` turns the item into the outcome that picks the summary,
 * the mark and the sentence. Undo goes through the bridge and changes nothing here: the card
 * follows when a new item arrives.
 */
import { useMutation } from '@tanstack/react-query'
import { FileCode, Undo2 } from 'lucide-react'
import { memo } from 'react'
import { type StepOutcome, stepOutcome } from '../../../shared/daemon/step-outcome.ts'
import type { FileChangeItem } from '../../../shared/daemon/thread-items.ts'
import { LineCounts } from '../../conversation/activity/line-counts.tsx'
import { OutcomeMark } from '../../conversation/activity/outcome-mark.tsx'
import { PatchTable } from '../../conversation/patch/patch-table.tsx'
import { COPY } from '../../foundation/copy/index.ts'
import { basename } from '../../foundation/format/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { toast } from '../../foundation/kit/feedback/toaster.tsx'
import { mutatePath } from '../../foundation/link/index.ts'
import { ResultDisclosure } from './result-disclosure.tsx'

export const FileChangeCard = memo(function FileChangeCard(props: {
  item: FileChangeItem
  threadId: string
}) {
  const { paths, diffStat, patchPreview, changeSetId, undoStatus } = props.item
  const outcome = stepOutcome(props.item)
  // Only file names are shown, with full paths in the title: `src/a.ts` and `lib/b.ts` read as
  // "a.ts, b.ts".
  const summary = (
    <>
      <span title={paths.join('\n')} className="flex-1 truncate font-medium">
        {paths.map(basename).join(', ')}
      </span>
      {/* With its line counts, an edit that waits, or was undone, refused or stopped, would pass for an applied one. */}
      {outcome === 'undone' ? (
        <span className="text-muted-foreground text-xs">Undone</span>
      ) : outcome === 'completed' ? (
        <LineCounts {...diffStat} />
      ) : (
        <OutcomeMark outcome={outcome} />
      )}
    </>
  )
  // Undo needs both a change set to name and a completed edit, so a waiting, refused or already
  // undone one offers no button.
  return (
    <ResultDisclosure icon={FileCode} summary={summary}>
      {patchPreview ? (
        <PatchTable patch={patchPreview} />
      ) : (
        <p className="px-3 py-1 text-muted-foreground text-xs">Working out what changed…</p>
      )}
      <div className="flex min-h-10 items-center gap-2 py-2 pr-2 pl-3">
        {/* After a refused undo the line tells of the refusal, no longer of the edit. */}
        <OutcomeMark outcome={undoStatus === 'conflict' ? 'failed' : outcome} />
        <p role="status" className="wrap-anywhere flex-1 select-text text-muted-foreground text-xs">
          {sentenceFor(props.item, outcome)}
        </p>
        {changeSetId && outcome === 'completed' && (
          <UndoButton threadId={props.threadId} changeSetId={changeSetId} />
        )}
      </div>
    </ResultDisclosure>
  )
})

/**
 * The order matters: undone and held are settled before `resultSummary` is looked at, since a
 * summary left on the item would otherwise hide them. An empty summary falls through to the
 * default wording.
 */
function sentenceFor({ resultSummary }: FileChangeItem, outcome: StepOutcome): string {
  if (outcome === 'undone') return 'Change undone'
  if (outcome === 'held') return COPY.approvals.nothingRan
  return resultSummary || (outcome === 'completed' ? 'File edited' : 'Not applied yet.')
}

/**
 * Shared by both ways an undo can fail, so the title is the same and only the description differs.
 */
const reportFailure = (description: string) =>
  toast.error('That change could not be undone.', { description })

/** A success needs no word here: the edit's item arrives anew and says that it is undone. */
function UndoButton(change: { threadId: string; changeSetId: string }) {
  // The button is disabled only while the request runs. After a failure it can be pressed again.
  const undo = useMutation({
    mutationFn: () => mutatePath('threads.undoChange', change),
    // A call that succeeds can still carry a refusal: `ok` is false then and `message` gives the
    // reason. `onError` covers the call itself failing.
    onSuccess: ({ ok, message }) => ok || reportFailure(message),
    onError: ({ message }) => reportFailure(message),
  })
  return (
    <Button
      variant="ghost"
      size="xs"
      aria-label="Undo change"
      disabled={undo.isPending}
      onClick={() => undo.mutate()}
    >
      <Undo2 />
      Undo
    </Button>
  )
}
