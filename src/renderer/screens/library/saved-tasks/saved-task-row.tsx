/*
 * Shows one saved task with its actions: run it, edit its schedule, see its history, pause or
 * remove it. The row holds only what is open on screen; the task itself comes from the list, and
 * changes go through `useSavedTaskActions`, which writes them to the cached list. The new task
 * then comes back down as a prop, to the description and the editor alike.
 */
import { CalendarClock, Pause, Play, Trash2 } from 'lucide-react'
import { memo, type Ref, useState } from 'react'
import { useNavigate } from 'react-router'
import type { SavedTaskSummary } from '../../../../shared/tasks/tasks.ts'
import { BusyButton } from '../../../foundation/kit/buttons/busy-button.tsx'
import { Button } from '../../../foundation/kit/buttons/button.tsx'
import { Spinner } from '../../../foundation/kit/feedback/spinner.tsx'
import { DropdownMenuItem } from '../../../foundation/kit/popups/dropdown-menu.tsx'
import { taskPath } from '../../../shell/index.ts'
import { RowMenu } from '../row-menu.tsx'
import { RemoveDialog } from './remove-dialog.tsx'
import { RunHistory } from './run-history.tsx'
import { ScheduleEditor } from './schedule-editor.tsx'
import { describe } from './schedule-words.ts'
import { useSavedTaskActions } from './use-saved-task-actions.ts'

interface SavedTaskRowProps {
  task: SavedTaskSummary
  /**
   * The list passes this to its last shown row only, to notice when more rows are needed.
   */
  ref?: Ref<HTMLFieldSetElement>
}

/**
 * The list is read again at an interval. Query keeps the objects of unchanged tasks by default, so
 * `memo` lets their rows skip that render, as long as the ref stays the same too.
 */
export const SavedTaskRow = memo(function SavedTaskRow({ task, ref }: SavedTaskRowProps) {
  const navigate = useNavigate()
  const [showsEditor, setShowsEditor] = useState(false)
  // A closed history is not mounted, so its polling ends with it.
  const [showsHistory, setShowsHistory] = useState(false)
  // A successful removal closes the dialog, or it goes away with the row when the refreshed list
  // no longer has the task. After a failure it stays open, so the person can try again.
  const [isAsking, setIsAsking] = useState(false)
  // Each row has its own mutations, so a pending run here does not make the buttons of other rows
  // busy.
  const { run, setState, reschedule, remove } = useSavedTaskActions(task.id)
  // A manual task has no rhythm to pause, so the pause item is left out and the editor button
  // reads "Repeat" instead of "Change".
  const scheduled = task.schedule !== 'manual'
  const paused = task.state === 'paused'
  const description = describe(task)
  // `as const` keeps the literal types, which would otherwise widen to `string`.
  const quiet = { variant: 'ghost', size: 'sm', className: 'text-muted-foreground' } as const

  // This callback runs after the `onSettled` of the hook, so the move to the new task waits for
  // the list to be refreshed. It is dropped if the row is unmounted before then, and nobody is
  // pulled to another screen.
  const runAndOpen = () =>
    run.mutate(undefined, { onSuccess: ({ conversationId }) => navigate(taskPath(conversationId)) })

  return (
    <fieldset ref={ref} aria-label={task.title} className="flex min-w-0 flex-col gap-3 py-3">
      <div className="-mr-1 flex items-center gap-1">
        <div className="mr-2 min-w-0 flex-1">
          <p className="truncate font-medium">{task.title}</p>
          <p title={description} className="wrap-anywhere line-clamp-2 text-muted-foreground text-ui">
            {description}
          </p>
          {task.lastFailure && (
            <p title={task.lastFailure} className="wrap-anywhere line-clamp-2 text-destructive text-ui">
              Last run: {task.lastFailure}
            </p>
          )}
        </div>
        <BusyButton variant="outline" size="sm" className="mr-1" busy={run.isPending} onClick={runAndOpen}>
          {run.isPending ? <Spinner className="size-3.5" /> : <Play className="size-3.5" />} Run
        </BusyButton>
        <Button {...quiet} aria-expanded={showsEditor} onClick={() => setShowsEditor(!showsEditor)}>
          <CalendarClock className="size-3.5" />
          <span className="w-13">{scheduled ? 'Change' : 'Repeat'}</span>
        </Button>
        <Button {...quiet} aria-expanded={showsHistory} onClick={() => setShowsHistory(!showsHistory)}>
          History
        </Button>
        <RowMenu name={task.title}>
          {scheduled && (
            <DropdownMenuItem onClick={() => setState.mutate({ state: paused ? 'enabled' : 'paused' })}>
              {paused ? <Play /> : <Pause />} {paused ? 'Resume schedule' : 'Pause schedule'}
            </DropdownMenuItem>
          )}
          <DropdownMenuItem variant="destructive" onClick={() => setIsAsking(true)}>
            <Trash2 /> Remove saved task
          </DropdownMenuItem>
        </RowMenu>
      </div>
      {showsEditor && <ScheduleEditor task={task} onChange={reschedule.mutate} />}
      {showsHistory && <RunHistory savedTaskId={task.id} />}
      <RemoveDialog
        task={task}
        open={isAsking}
        pending={remove.isPending}
        onOpenChange={setIsAsking}
        onRemove={() => remove.mutate(undefined, { onSuccess: () => setIsAsking(false) })}
      />
    </fieldset>
  )
})
