import { useEffect } from 'react'
import { useLocation, useNavigate } from 'react-router'
import type { AssistantProfileId } from '../../../shared/tasks/tasks.ts'
import { STORAGE_KEYS, writeJson, writeString } from '../../foundation/storage/index.ts'
import { readDraft } from '../../workspace/composer/draft.ts'
import { withPrompt } from '../../workspace/composer/draft-text.ts'

/** The navigation state with which another screen opens the home screen. */
export interface HomeStartRequest {
  prompt?: string
  assistantProfile?: AssistantProfileId
}

/**
 * Takes over the request's starting point, and its prompt in front of what the person has written. It then drops the
 * request, so that it acts once, and leaves the place where the person writes on.
 */
export function useStartRequest(): void {
  const { prompt, assistantProfile }: HomeStartRequest = useLocation().state ?? {}
  const navigate = useNavigate()
  useEffect(() => {
    if (!prompt && !assistantProfile) return
    if (assistantProfile && assistantProfile !== 'general') {
      writeJson(STORAGE_KEYS.newTaskSelectedAgentId, assistantProfile)
    }
    if (prompt) {
      const draftKey = STORAGE_KEYS.composerDraftNewTask
      writeString(draftKey, withPrompt(readDraft(draftKey), prompt))
    }
    navigate('/', { replace: true, state: { caret: prompt?.length } })
  }, [prompt, assistantProfile, navigate])
}
