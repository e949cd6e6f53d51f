/*
 * Gives each call on the task's browser its own mutation, so that each has its own pending and
 * error state, and offers their failures as one.
 */
import { useMutation } from '@tanstack/react-query'
import type { PersonBrowserAction } from '../../../shared/browser.ts'
import { mutatePath } from '../../foundation/link/index.ts'

/** What the person can do with a task's browser. `refetch` reads its state again after each call that changes it. */
export function useBrowserActions(threadId: string, refetch: () => unknown) {
  const task = { threadId }
  const onSuccess = () => void refetch()
  const act = useMutation({
    mutationFn: (action: PersonBrowserAction) => mutatePath('browser.act', { threadId, action }),
    onSuccess,
  })
  const grant = useMutation({ mutationFn: () => mutatePath('browser.grant', task), onSuccess })
  const release = useMutation({ mutationFn: () => mutatePath('browser.release', task), onSuccess })
  const stop = useMutation({ mutationFn: () => mutatePath('browser.stop', task), onSuccess })
  // Passes no `onSuccess`, so the state is not read again after it.
  const openExternal = useMutation({ mutationFn: () => mutatePath('browser.openExternal', task) })

  // Worked out on every render. `error` is the first failure in this fixed order, not the latest
  // in time, and `dismissErrors` resets all that failed, so that no second error appears from
  // behind the first.
  const failed = [act, grant, release, stop, openExternal].filter(({ error }) => error)
  function dismissErrors(): void {
    for (const call of failed) call.reset()
  }
  return { act, grant, release, stop, openExternal, error: failed[0]?.error, dismissErrors }
}

export type BrowserActions = ReturnType<typeof useBrowserActions>
