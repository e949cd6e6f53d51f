import { useCallback, useSyncExternalStore } from 'react'
import { type Scope, stableJson, subscribeToKey, writeJson } from './store.ts'

/** Like `useState`, but kept as JSON under a key and shared by all who name that key. */
export function usePersistedState<T>(key: string, fallback: T, scope: Scope = 'local') {
  const subscribe = useCallback((onChange: () => void) => subscribeToKey(key, onChange), [key])
  const value = useSyncExternalStore(subscribe, () => stableJson(key, fallback, scope))
  const setValue = useCallback((next: T) => writeJson(key, next, scope), [key, scope])
  return [value, setValue] as const
}
