import { useMutation, useQueryClient } from '@tanstack/react-query'
import type { SavedTaskSummary } from '../../../../shared/tasks/tasks.ts'
import { toast } from '../../../foundation/kit/feedback/toaster.tsx'
import { invalidateTaskLists, mutatePath } from '../../../foundation/link/index.ts'
import type { SchedulePatch } from './schedule-choices.ts'

/** What can be done to one saved task. Each action stays pending until the list shows its result. */
export function useSavedTaskActions(savedTaskId: string) {
  const cache = useQueryClient()
  const outcome = (failureTitle: string) => ({
    onSuccess: () => cache.invalidateQueries({ queryKey: ['savedTasks.list'] }),
    onError: ({ message }: Error) => void toast.error(failureTitle, { description: message }),
  })

  const run = useMutation({
    mutationFn: () => mutatePath('savedTasks.runNow', { savedTaskId }),
    ...outcome('That task could not be started.'),
    // Also a run that failed to start is in the history, and may have left a task behind.
    onSettled() {
      void cache.invalidateQueries({ queryKey: ['savedTasks.runs', savedTaskId] })
      void invalidateTaskLists(cache)
    },
  })
  const setState = useMutation({
    mutationFn: (state: SavedTaskSummary['state']) => mutatePath('savedTasks.update', { savedTaskId, state }),
    ...outcome('That saved task could not be updated.'),
  })
  const reschedule = useMutation({
    mutationFn: (patch: SchedulePatch) => mutatePath('savedTasks.update', { savedTaskId, ...patch }),
    ...outcome('That schedule could not be set.'),
  })
  const remove = useMutation({
    mutationFn: () => mutatePath('savedTasks.remove', { savedTaskId }),
    ...outcome('That saved task could not be removed.'),
  })

  const busy = [run, setState, reschedule, remove].some(action => action.isPending)
  return { run, setState, reschedule, remove, busy }
}
