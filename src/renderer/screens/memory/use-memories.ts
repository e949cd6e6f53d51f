import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useDeferredValue } from 'react'
import { hasBridge, mutatePath, procedureQuery } from '../../foundation/link/index.ts'

/** The remembered facts, those among them that match the search text, and the two ways to change them. */
export function useMemories(searchText: string) {
  const cache = useQueryClient()
  const query = useDeferredValue(searchText)
  const searching = query.trim() !== ''
  const list = useQuery(procedureQuery('memories.list'))
  const search = useQuery({
    ...procedureQuery('memories.search', { query }),
    enabled: hasBridge() && searching,
  })

  // A change stays pending until both lists show it.
  const refresh = () =>
    Promise.all([
      cache.invalidateQueries({ queryKey: ['memories.list'] }),
      cache.invalidateQueries({ queryKey: ['memories.search'] }),
    ])
  const remember = useMutation({
    mutationFn: (summary: string) => mutatePath('memories.commit', { summary }),
    onSuccess: refresh,
  })
  const forget = useMutation({
    mutationFn: (path: string) => mutatePath('memories.remove', { path }),
    onSuccess: refresh,
  })

  return {
    count: list.data?.length,
    searching,
    /** Undefined until they are known. */
    shown: list.data && (searching ? search.data : list.data),
    readError: list.error ?? search.error,
    refresh,
    remember,
    forget,
  }
}

export type Memories = ReturnType<typeof useMemories>
