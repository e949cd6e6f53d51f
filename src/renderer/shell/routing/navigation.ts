import { useCallback, useEffect, useEffectEvent } from 'react'
import { useLocation, useMatch, useNavigate } from 'react-router'
import { STORAGE_KEYS, writeString } from '../../foundation/storage/index.ts'

export const taskPath = (conversationId: string): string => `/conversation/${conversationId}`

/** The task that the screen shows, if it shows one. */
export const useOpenTaskId = (): string | undefined => useMatch('/conversation/:id/*')?.params.id

/** Returns the action "New task": the home screen as it was left, or from there an empty one. */
export function useStartFreshTask(): () => void {
  const navigate = useNavigate()
  const isHome = useMatch('/') !== null
  return useCallback(() => {
    if (isHome) writeString(STORAGE_KEYS.composerDraftNewTask, '')
    void navigate('/', { state: { fresh: Date.now() } })
  }, [navigate, isHome])
}

/** Closes a dialog when the person goes elsewhere: by a shortcut, a link from outside or a click on a notification. */
export function useCloseOnNavigation(close: () => void): void {
  const { key } = useLocation()
  const onNavigation = useEffectEvent(close)
  // biome-ignore lint/correctness/useExhaustiveDependencies: every navigation has a key of its own.
  useEffect(() => onNavigation(), [key])
}
