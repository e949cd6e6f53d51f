import { useCallback } from 'react'
import { useMatch, useNavigate } from 'react-router'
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
