/*
 * Keeps one settings mirror for the provider's lifetime, follows the main process while mounted
 * and hands the mirror's state down through a context.
 */
import { createContext, type ReactNode, use, useEffect, useState, useSyncExternalStore } from 'react'
import { createSettingsMirror, type MirrorState } from './settings-mirror.ts'

const AppSettingsContext = createContext<MirrorState | null>(null)

export function AppSettingsProvider({ children }: { children: ReactNode }) {
  const [mirror] = useState(createSettingsMirror)
  // The effect returns the mirror's own stop function, which React runs on unmount.
  useEffect(() => mirror.follow(), [mirror])
  const state = useSyncExternalStore(mirror.subscribe, mirror.getState)
  return <AppSettingsContext value={state}>{children}</AppSettingsContext>
}

export function useAppSettings(): MirrorState {
  const state = use(AppSettingsContext)
  if (!state) throw new Error('useAppSettings must be used inside AppSettingsProvider')
  return state
}
