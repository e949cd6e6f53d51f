import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { RuntimeHealth } from '../../../shared/application.ts'
import { BRAND } from '../../../shared/brand.ts'
import { BusyButton } from '../../foundation/kit/buttons/busy-button.tsx'
import { followPath, hasBridge, mutatePath } from '../../foundation/link/index.ts'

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
    <div
      role="alert"
      className="mb-2 flex shrink-0 items-center justify-center gap-3 rounded-lg bg-destructive/8 px-3 py-2"
    >
      <p className="font-medium text-destructive text-ui">
        {BRAND.name} isn’t running. Retry, or relaunch the app.
      </p>
      <BusyButton
        variant="outline"
        size="sm"
        shape="pill"
        className="text-xs"
        onClick={() => retry.mutate()}
        busy={retry.isPending}
        busyLabel="Retrying…"
      >
        Retry
      </BusyButton>
    </div>
  )
}
