import { useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { procedureQuery, queryClient, subscribePath } from '../../foundation/link/index.ts'

const stateQuery = (threadId: string) => procedureQuery('browser.state', { threadId })

/** The task's browser, or null while it has none. Asked anew by whoever begins to show it. */
export const useBrowserState = (threadId: string | undefined) =>
  useQuery({ ...stateQuery(threadId ?? ''), enabled: threadId !== undefined, staleTime: 0 })

/** The same, kept current by the browser's events. */
export function useLiveBrowserState(threadId: string) {
  useEffect(() => {
    const { queryKey } = stateQuery(threadId)
    return subscribePath(
      'browser.events',
      { threadId },
      { next: state => queryClient.setQueryData(queryKey, state) },
    )
  }, [threadId])
  return useBrowserState(threadId)
}
