import type { IpcSettings, SettingsPatch } from '../../../shared/settings/settings.ts'
import { followPath, hasBridge, mutatePath, queryPath } from '../link/index.ts'
import { type AppSettings, normalizeSettings, withPatch } from './app-settings.ts'
import { cacheSettings, readCachedSettings } from './cached-settings.ts'

export interface MirrorState {
  readonly settings: AppSettings
  /** False until the main process has first answered or failed. */
  readonly hydrated: boolean
  /** The last failure of a read, of the watch or of a write. */
  readonly error: Error | null
  /** Shows the change at once and saves it. Returns what was saved, or rejects and takes the change back. */
  readonly update: (patch: SettingsPatch) => Promise<AppSettings>
}

/**
 * The page's copy of the settings. Writes may overlap: until the last is answered, what is shown is ahead of what the
 * main process has confirmed.
 */
export function createSettingsMirror() {
  const listeners = new Set<() => void>()
  /** The last record from the main process. */
  let confirmed = readCachedSettings()
  let state: MirrorState = { settings: confirmed, hydrated: !hasBridge(), error: null, update }
  let writes = 0
  let confirmedWrite = 0
  let unanswered = 0

  function set(change: Partial<MirrorState>): void {
    state = { ...state, ...change }
    if (change.settings) cacheSettings(change.settings)
    for (const listener of listeners) listener()
  }

  async function update(patch: SettingsPatch): Promise<AppSettings> {
    const write = ++writes
    unanswered++
    set({ settings: withPatch(state.settings, patch), error: null })
    try {
      const saved = normalizeSettings(await mutatePath('settings.update', patch))
      if (write > confirmedWrite) {
        confirmedWrite = write
        confirmed = saved
      }
      return saved
    } catch (error) {
      set({ error: error as Error })
      throw error
    } finally {
      if (--unanswered === 0) set({ settings: confirmed })
    }
  }

  /** Reads the settings and follows their changes; returns the function that stops it. */
  function follow(): () => void {
    if (!hasBridge()) return () => {}
    let following = true
    const next = (view: IpcSettings) => {
      if (!following) return
      confirmed = normalizeSettings(view)
      set({ ...(unanswered === 0 && { settings: confirmed }), hydrated: true, error: null })
    }
    const error = (error: Error) => {
      if (following) set({ hydrated: true, error })
    }
    queryPath('settings.get').then(next, error)
    const unsubscribe = followPath('settings.watch', undefined, { next, error })
    return () => {
      following = false
      unsubscribe()
    }
  }

  function subscribe(listener: () => void): () => void {
    listeners.add(listener)
    return () => listeners.delete(listener)
  }

  return { follow, subscribe, getState: () => state }
}
