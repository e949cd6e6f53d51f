import { useEffect, useEffectEvent } from 'react'
import type { SignInHandle, SignInPollResult } from '../../../shared/accounts.ts'
import { mutatePath } from '../link/index.ts'

const POLL_INTERVAL_MS = 2000

interface Handlers {
  onApproved: (account: { email: string }) => void
  onExpired: () => void
}

/** While there is a handle, asks whether its link was opened. The main process decides when it has expired. */
export function usePollForApproval(
  handle: SignInHandle | undefined,
  { onApproved, onExpired }: Handlers,
): void {
  const onAnswer = useEffectEvent((answer: SignInPollResult) => {
    if (answer.state === 'approved') onApproved(answer)
    if (answer.state === 'expired') onExpired()
  })

  useEffect(() => {
    if (!handle) return
    let wanted = true
    let inFlight = false
    const poll = async () => {
      if (inFlight) return
      inFlight = true
      // After a failed poll the next tick asks again.
      const answer = await mutatePath('account.pollSignIn', handle).catch(() => null)
      inFlight = false
      if (answer && wanted) onAnswer(answer)
    }
    void poll()
    const timer = setInterval(poll, POLL_INTERVAL_MS)
    return () => {
      wanted = false
      clearInterval(timer)
    }
  }, [handle])
}
