import { useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { procedureQuery, queryClient, subscribePath } from '../../foundation/link/index.ts'

/** The task's browser, or null while it has none. It is asked anew by whoever begins to show it, and then kept current. */
export function useLiveBrowserState(threadId: string | undefined) {
  const query = procedureQuery('browser.state', { threadId: threadId ?? '' })
  useEffect(() => {
    if (!threadId) return
    const { queryKey } = procedureQuery('browser.state', { threadId })
    return subscribePath(
      'browser.events',
      { threadId },
      { next: state => queryClient.setQueryData(queryKey, state) },
    )
  }, [threadId])
  return useQuery({ ...query, enabled: threadId !== undefined, staleTime: 0 })
}
