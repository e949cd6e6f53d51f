import { useMutation } from '@tanstack/react-query'
import { useNavigate } from 'react-router'
import type { AssistantProfile } from '../../../shared/tasks/assistant-profiles.ts'
import { hasBridge, mutatePath } from '../../foundation/link/index.ts'
import { useOnboardingComplete } from '../../foundation/settings/index.ts'
import type { HomeStartRequest } from '../home/use-start-request.ts'

/** Records that the first run is over, and leads on to the first task. */
export function useFinishOnboarding(profile: AssistantProfile) {
  const navigate = useNavigate()
  const [, setDone] = useOnboardingComplete()

  function enterFirstTask(): void {
    const state: HomeStartRequest = { assistantProfile: profile.id, prompt: profile.starterPrompt }
    void navigate('/', { replace: true, state })
  }

  const finish = useMutation({
    async mutationFn() {
      // First, so that the person is let in even when the settings cannot be written.
      setDone(true)
      if (hasBridge()) await mutatePath('settings.update', { onboardingCompletedAt: Date.now() })
    },
    onSuccess: enterFirstTask,
  })

  return { finish, enterFirstTask }
}
