import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { CloudProviderId } from '../../../../shared/connections.ts'
import { mutatePath, procedureQuery } from '../../../foundation/link/index.ts'

const POLL_INTERVAL_MS = 2000
const CLOUD_CONNECT_POLL_WINDOW_MS = 30 * 60_000

/** One provider's connection. The person consents in their browser, and we learn of it only by asking again. */
export function useCloudConnection(provider: CloudProviderId) {
  const cache = useQueryClient()
  const [waiting, setWaiting] = useState(false)
  const statuses = useQuery(procedureQuery('connectors.statuses'))
  const summary = useQuery({
    ...procedureQuery('connectors.cloud'),
    refetchInterval: waiting && POLL_INTERVAL_MS,
    // The browser may be covering this window.
    refetchIntervalInBackground: true,
  })
  const connection = summary.data?.connections.find(connection => connection.provider === provider)
  const connected = connection !== undefined

  useEffect(() => {
    if (!waiting) return
    if (connected) {
      setWaiting(false)
      void cache.invalidateQueries({ queryKey: ['connectors.statuses'] })
      return
    }
    const timer = setTimeout(() => setWaiting(false), CLOUD_CONNECT_POLL_WINDOW_MS)
    return () => clearTimeout(timer)
  }, [waiting, connected, cache])

  const begin = useMutation({
    mutationFn: () => mutatePath('connectors.beginCloudConnect', { provider }),
    onSuccess: () => setWaiting(true),
  })
  const refresh = async () => {
    await summary.refetch()
    await statuses.refetch()
  }
  const disconnect = useMutation({
    mutationFn: () => mutatePath('connectors.disconnectCloud', { provider }),
    onSuccess: refresh,
  })

  return {
    summary: summary.data,
    connection,
    /** The connector's own view of it, which for GitHub also counts a pasted token. */
    status: statuses.data?.find(({ id }) => id === provider),
    waiting,
    begin,
    disconnect,
    refresh,
    error: summary.error ?? begin.error ?? disconnect.error,
  }
}

export type CloudConnection = ReturnType<typeof useCloudConnection>
