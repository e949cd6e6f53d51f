import { useEffect, useEffectEvent } from 'react'
import type { BrowserControl } from '../../../shared/browser.ts'
import { subscribePath } from '../../foundation/link/index.ts'

/** Calls back each time the agent begins to wait for the person in the task's browser, as for a sign-in. */
export function useTakeoverRequest(threadId: string | undefined, onRequest: () => void): void {
  const request = useEffectEvent(onRequest)
  useEffect(() => {
    if (!threadId) return
    let previous: BrowserControl | undefined
    function next({ control }: { control: BrowserControl }): void {
      if (control === 'takeover' && previous !== 'takeover') request()
      previous = control
    }
    return subscribePath('browser.events', { threadId }, { next })
  }, [threadId])
}
