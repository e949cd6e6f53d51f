import { useMutation, useQuery } from '@tanstack/react-query'
import { mutatePath, procedureQuery } from '../../foundation/link/index.ts'
import { ShellBanner } from './shell-banner.tsx'

/** Damage is found only as it is read, at any time. */
const REFRESH_MS = 10_000

/** Shows above every screen while the person's data is damaged, or can only be read. */
export function StorageBanner() {
  const { data: notice } = useQuery({
    ...procedureQuery('system.storageNotice'),
    refetchInterval: REFRESH_MS,
  })
  const readOnly = notice?.remedy === 'open-read-only'
  const restart = useMutation({ mutationFn: () => mutatePath('system.restart', { readOnly }) })

  if (!notice) return null
  return (
    <ShellBanner
      label={readOnly ? 'Open read-only' : 'Try again'}
      busyLabel="Restarting…"
      // The application ends after it has answered.
      busy={restart.isPending || restart.isSuccess}
      onPress={() => restart.mutate()}
    >
      {notice.message}
    </ShellBanner>
  )
}
