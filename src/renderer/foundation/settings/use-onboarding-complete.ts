import { useEffect } from 'react'
import { STORAGE_KEYS, usePersistedState } from '../storage/index.ts'
import { useAppSettings } from './app-settings-provider.tsx'

/** Whether the first run is over, by the page's own flag or by the settings, and the setter of that flag. */
export function useOnboardingComplete(): [done: boolean, setDone: (done: boolean) => void] {
  const [flag, setFlag] = usePersistedState<unknown>(STORAGE_KEYS.onboardingDone, false)
  const recorded = useAppSettings().settings.onboardingCompletedAt !== null
  useEffect(() => {
    // With the flag, the next start need not wait for the settings.
    if (recorded && flag !== true) setFlag(true)
  }, [recorded, flag, setFlag])
  return [flag === true || recorded, setFlag]
}
