export { SESSION_KEYS, STORAGE_KEYS, storageKeyFor } from './keys.ts'
export { readString, removeKey, stableJson, subscribeToKey, writeJson, writeString } from './store.ts'
export { usePersistedState } from './use-persisted-state.ts'
