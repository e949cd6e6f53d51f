/** "local" outlives the application; "session" lasts as long as the window, also over reloads. */
export type Scope = 'local' | 'session'

/** All that this page wrote. It serves reads while the engine's storage is switched off. */
const memory = new Map<string, string>()
/** Keys whose last write the storage refused, as it does when full. A field that shows one must not lose its text. */
const unsaved = new Set<string>()
const listeners = new Map<string, Set<() => void>>()
const snapshots = new Map<string, { text: string | null; value: unknown }>()
let listensToStorageEvents = false

const storageOf = (scope: Scope) => (scope === 'session' ? window.sessionStorage : window.localStorage)

function read(key: string, scope: Scope): string | null {
  if (unsaved.has(key)) return memory.get(key) ?? null
  try {
    return storageOf(scope).getItem(key)
  } catch {
    return memory.get(key) ?? null
  }
}

function change(key: string, scope: Scope, apply: (storage: Storage) => void): void {
  try {
    apply(storageOf(scope))
    unsaved.delete(key)
  } catch {
    // The storage is full or switched off. Nothing kept here is worth interrupting the person for.
    unsaved.add(key)
  }
  notify(key)
}

function notify(key: string): void {
  for (const listener of [...(listeners.get(key) ?? [])]) listener()
}

export function readString(key: string, fallback: string, scope: Scope = 'local'): string {
  return read(key, scope) ?? fallback
}

export function writeString(key: string, value: string, scope: Scope = 'local'): void {
  memory.set(key, value)
  change(key, scope, storage => storage.setItem(key, value))
}

export function writeJson(key: string, value: unknown, scope: Scope = 'local'): void {
  writeString(key, JSON.stringify(value), scope)
}

export function removeKey(key: string, scope: Scope = 'local'): void {
  memory.delete(key)
  snapshots.delete(key)
  change(key, scope, storage => storage.removeItem(key))
}

/**
 * The parsed value of a key: the same object for as long as the stored text is the same, so that React can compare it.
 * `T` is unchecked: storage may hold anything. A reader that would fail on another shape asks for `unknown` and checks.
 */
export function stableJson<T>(key: string, fallback: T, scope: Scope = 'local'): T {
  const text = read(key, scope)
  let snapshot = snapshots.get(key)
  if (snapshot?.text !== text) {
    snapshot = { text, value: parse(text, fallback) }
    snapshots.set(key, snapshot)
  }
  return snapshot.value as T
}

function parse(text: string | null, fallback: unknown): unknown {
  try {
    return text === null ? fallback : JSON.parse(text)
  } catch {
    return fallback
  }
}

/** Calls back on every change of a key, also by another page. Returns the function that unsubscribes. */
export function subscribeToKey(key: string, onChange: () => void): () => void {
  listenToStorageEvents()
  const ofKey = listeners.get(key) ?? new Set()
  listeners.set(key, ofKey.add(onChange))
  return () => {
    if (ofKey.delete(onChange) && ofKey.size === 0) listeners.delete(key)
  }
}

function listenToStorageEvents(): void {
  if (listensToStorageEvents || typeof window === 'undefined') return
  listensToStorageEvents = true
  window.addEventListener('storage', ({ key }) => {
    // An event without a key says that the storage was cleared.
    for (const changed of key === null ? [...listeners.keys()] : [key]) notify(changed)
  })
}
