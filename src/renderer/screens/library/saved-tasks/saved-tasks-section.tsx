/*
 * Loads the saved tasks, reads them again every ten seconds and shows them as rows. The tasks pass
 * through `useKeptPlaces`, which holds their order steady, and then through `useIncrementalList`,
 * which decides how many are rendered.
 */
import { useQuery } from '@tanstack/react-query'
import { Repeat } from 'lucide-react'
import { ErrorBanner } from '../../../foundation/kit/feedback/error-banner.tsx'
import { Card } from '../../../foundation/kit/sections/card.tsx'
import { useIncrementalList } from '../../../foundation/kit/sections/use-incremental-list.ts'
import { procedureQuery } from '../../../foundation/link/index.ts'
import { PlaceholderRows } from '../placeholder-rows.tsx'
import { SavedTaskRow } from './saved-task-row.tsx'
import { useKeptPlaces } from './use-kept-places.ts'

/** Their schedules begin runs while the list is on screen. */
const REFRESH_MS = 10_000

export function SavedTasksSection() {
  return (
    <section aria-label="Saved tasks">
      <SavedTaskList />
    </section>
  )
}

function SavedTaskList() {
  const {
    data: tasks,
    error,
    refetch,
  } = useQuery({
    ...procedureQuery('savedTasks.list'),
    refetchInterval: REFRESH_MS,
  })
  // Both hooks stand above the early returns, because hooks must run in the same order on each
  // render. Until the tasks arrive the first gives undefined, hence the empty list.
  const { shown, moreRef } = useIncrementalList(useKeptPlaces(tasks) ?? [])

  if (error)
    return <ErrorBanner title="Saved tasks could not be loaded." detail={error.message} onRetry={refetch} />
  if (!tasks) return <PlaceholderRows label="Loading saved tasks" count={2} />
  if (tasks.length === 0) {
    return (
      <p className="mx-auto flex min-h-72 max-w-80 flex-col items-center justify-center gap-3 text-balance text-center text-muted-foreground text-ui">
        <Repeat className="size-6" />
        Save any task from its ··· menu to run it again — hourly, daily, on weekdays, or weekly if you want it
        on a schedule.
      </p>
    )
  }

  // Only the last shown row carries `moreRef`. As more rows are shown, the ref moves on to the new
  // last one.
  return (
    <Card>
      {shown.map(task => (
        <SavedTaskRow key={task.id} ref={task === shown.at(-1) ? moreRef : undefined} task={task} />
      ))}
    </Card>
  )
}
