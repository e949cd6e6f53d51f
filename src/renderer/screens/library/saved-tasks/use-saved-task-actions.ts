import { useMutation, useQueryClient } from '@tanstack/react-query'
import type { SavedTaskSummary } from '../../../../shared/tasks/tasks.ts'
import { toast } from '../../../foundation/kit/feedback/toaster.tsx'
import { invalidateTaskLists, mutatePath, procedureQuery } from '../../../foundation/link/index.ts'
import type { SchedulePatch } from './schedule-choices.ts'

type SavedTaskPatch = SchedulePatch & Partial<Pick<SavedTaskSummary, 'state'>>

const LIST = { queryKey: procedureQuery('savedTasks.list').queryKey }

/** What can be done to one saved task. Each action stays pending until the list shows its result. */
export function useSavedTaskActions(savedTaskId: string) {
  const cache = useQueryClient()
  const outcome = (failureTitle: string) => ({
    onSettled: () => cache.invalidateQueries(LIST),
    onError: ({ message }: Error) => void toast.error(failureTitle, { description: message }),
  })
  const change = {
    /** Shows the change at once, for the person's next one builds on it. */
    async onMutate(patch: SavedTaskPatch) {
      // A list that is being read just now would lack the change.
      await cache.cancelQueries(LIST)
      cache.setQueryData(LIST.queryKey, tasks =>
        tasks?.map(task => (task.id === savedTaskId ? { ...task, ...patch } : task)),
      )
    },
    mutationFn: (patch: SavedTaskPatch) => mutatePath('savedTasks.update', { savedTaskId, ...patch }),
  }

  const run = useMutation({
    mutationFn: () => mutatePath('savedTasks.runNow', { savedTaskId }),
    ...outcome('That task could not be started.'),
    // Also a run that failed to start is in the history, and may have left a task behind.
    onSettled() {
      void cache.invalidateQueries({ queryKey: ['savedTasks.runs', savedTaskId] })
      void invalidateTaskLists(cache)
      return cache.invalidateQueries(LIST)
    },
  })
  const setState = useMutation({ ...change, ...outcome('That saved task could not be updated.') })
  const reschedule = useMutation({ ...change, ...outcome('That schedule could not be set.') })
  const remove = useMutation({
    mutationFn: () => mutatePath('savedTasks.remove', { savedTaskId }),
    ...outcome('That saved task could not be removed.'),
  })

  return { run, setState, reschedule, remove }
}
