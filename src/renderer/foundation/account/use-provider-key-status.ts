import { useQuery } from '@tanstack/react-query'
import { procedureQuery } from '../link/index.ts'

/** Whether some key or account can pay for a turn. It counts as ready until the main process says otherwise. */
export function useProviderKeyStatus() {
  const { data, refetch } = useQuery(procedureQuery('auth.byoKey.status'))
  return { providerReady: data?.canRunTurns ?? true, refetch }
}
