import { notifyManager, QueryClient, queryOptions } from '@tanstack/react-query'
import { hasBridge } from './bridge.ts'
import { NO_BRIDGE_MESSAGE, queryPath } from './calls.ts'
import type { InputArguments, Path } from './procedure-types.ts'

const FRESH_MS = 30_000
const MAX_RETRIES = 2

// By default the components hear of a mutation only after a timeout, so the second click of a double click found its
// button still enabled.
notifyManager.setScheduler(queueMicrotask)

// "always": the main process is on this machine, but by default the cache pauses while the network is down.
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: {
      networkMode: 'always',
      staleTime: FRESH_MS,
      refetchOnWindowFocus: false,
      retry: (failures, error) => failures < MAX_RETRIES && error.message !== NO_BRIDGE_MESSAGE,
    },
    mutations: { networkMode: 'always', retry: false },
  },
})

/** What tasks change while they work: asked for anew on every visit, or the Library would lack the file just made. */
const CHANGED_BY_TASKS: Path<'query'>[] = [
  'artifacts.list',
  'savedTasks.list',
  'savedTasks.runs',
  'memories.list',
  'memories.search',
  'usage.window',
  'account.status',
  'data.purgePreview',
  'threads.queue',
]
for (const path of CHANGED_BY_TASKS) queryClient.setQueryDefaults([path], { staleTime: 0 })

/**
 * The options with which the cache asks a procedure: `useQuery(procedureQuery('conversations.get', input))`.
 * The key is the path followed by the input's values, so invalidating `[path]` reaches every input.
 */
export function procedureQuery<P extends Path<'query'>>(path: P, ...input: InputArguments<P>) {
  return queryOptions({
    queryKey: [path, ...Object.values(input[0] ?? {})],
    queryFn: () => queryPath(path, ...input),
    enabled: hasBridge(),
  })
}

export async function invalidateTaskLists(cache: QueryClient): Promise<void> {
  await Promise.all([
    cache.invalidateQueries({ queryKey: ['conversations.list'] }),
    cache.invalidateQueries({ queryKey: ['conversations.search'] }),
  ])
}

/** The lists, and the record of the one task that changed. */
export async function invalidateTasks(cache: QueryClient, conversationId: string): Promise<void> {
  await Promise.all([
    invalidateTaskLists(cache),
    cache.invalidateQueries({ queryKey: ['conversations.get', conversationId] }),
  ])
}
