import { useEffect } from 'react'
import { useLocation, useNavigate } from 'react-router'
import type { AssistantProfileId } from '../../../shared/tasks/tasks.ts'
import { STORAGE_KEYS, writeJson, writeString } from '../../foundation/storage/index.ts'

/** The navigation state with which another screen opens the home screen. */
export interface HomeStartRequest {
  prompt?: string
  assistantProfile?: AssistantProfileId
}

/** Takes over the request's prompt and starting point, then drops the request so that it acts once. */
export function useStartRequest(): void {
  const { prompt, assistantProfile }: HomeStartRequest = useLocation().state ?? {}
  const navigate = useNavigate()
  useEffect(() => {
    if (!prompt && !assistantProfile) return
    if (assistantProfile && assistantProfile !== 'general') {
      writeJson(STORAGE_KEYS.newTaskSelectedAgentId, assistantProfile)
    }
    if (prompt) writeString(STORAGE_KEYS.composerDraftNewTask, prompt)
    navigate('/', { replace: true })
  }, [prompt, assistantProfile, navigate])
}
