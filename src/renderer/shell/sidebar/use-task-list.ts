import { useQuery } from '@tanstack/react-query'
import { isWorking } from '../../../shared/daemon/threads.ts'
import { procedureQuery } from '../../foundation/link/index.ts'

const BUSY_REFRESH_MS = 2000
const IDLE_REFRESH_MS = 30_000

/** The tasks with the newest activity, without the archived ones. There is an error only while none could be read. */
export function useTaskList() {
  const { data, error, refetch } = useQuery({
    ...procedureQuery('conversations.list', {
      projectId: null,
      includeArchived: false,
      limit: 50,
      cursor: null,
    }),
    // After a night of sleep the next interval may be half a minute away.
    refetchOnWindowFocus: 'always',
    refetchInterval: ({ state }) =>
      state.data?.items.some(task => isWorking(task.status)) ? BUSY_REFRESH_MS : IDLE_REFRESH_MS,
  })
  return { tasks: data?.items, error: data ? null : error, refetch }
}
