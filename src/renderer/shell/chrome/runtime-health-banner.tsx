import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { RuntimeHealth } from '../../../shared/application.ts'
import { BRAND } from '../../../shared/brand.ts'
import { followPath, hasBridge, mutatePath } from '../../foundation/link/index.ts'
import { ShellBanner } from './shell-banner.tsx'

const HEALTH_RESUBSCRIBE_MS = 5000

/** Shows above every screen while the agent runtime is down. */
export function RuntimeHealthBanner() {
  const cache = useQueryClient()
  const [health, setHealth] = useState<RuntimeHealth | null>(null)
  useEffect(() => {
    if (!hasBridge()) return
    return followPath(
      'system.runtimeHealthWatch',
      undefined,
      {
        next(health) {
          setHealth(health)
          // Only now is it known which tasks the last end of the runtime has cut short.
          if (health.state === 'healthy') void cache.invalidateQueries({ queryKey: ['conversations.list'] })
        },
      },
      () => HEALTH_RESUBSCRIBE_MS,
    )
  }, [cache])
  const retry = useMutation({ mutationFn: () => mutatePath('system.runtimeRetry'), onSuccess: setHealth })

  if (health?.state !== 'failed') return null
  return (
    <ShellBanner label="Retry" busyLabel="Retrying…" busy={retry.isPending} onPress={() => retry.mutate()}>
      {BRAND.name} isn’t running. Retry, or relaunch the app.
    </ShellBanner>
  )
}
