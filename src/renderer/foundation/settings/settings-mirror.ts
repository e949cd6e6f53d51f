import type { IpcSettings, SettingsPatch } from '../../../shared/settings/settings.ts'
import { followPath, hasBridge, mutatePath, queryPath } from '../link/index.ts'
import { type AppSettings, normalizeSettings, withPatch } from './app-settings.ts'
import { cacheSettings, readCachedSettings } from './cached-settings.ts'

export interface MirrorState {
  readonly settings: AppSettings
  /** False until the main process has first answered or failed. */
  readonly hydrated: boolean
  /** True while any write is unanswered. */
  readonly saving: boolean
  /** The last failure of a read, of the watch or of a write. */
  readonly error: Error | null
  /** Shows the change at once and saves it. Returns what was saved, or rejects and takes the change back. */
  readonly update: (patch: SettingsPatch) => Promise<AppSettings>
}

/** The page's copy of the settings. Writes may overlap; only the newest one's outcome changes what is shown. */
export function createSettingsMirror() {
  const listeners = new Set<() => void>()
  /** The last record from the main process. A failed write goes back to it, since what was shown may be unsaved too. */
  let confirmed = readCachedSettings()
  let state: MirrorState = { settings: confirmed, hydrated: !hasBridge(), saving: false, error: null, update }
  let newestWrite = 0
  let confirmedWrite = 0
  let unanswered = 0

  function set(change: Partial<MirrorState>): void {
    state = { ...state, ...change }
    if (change.settings) cacheSettings(change.settings)
    for (const listener of listeners) listener()
  }

  async function update(patch: SettingsPatch): Promise<AppSettings> {
    const write = ++newestWrite
    unanswered++
    set({ settings: withPatch(state.settings, patch), saving: true, error: null })
    try {
      const saved = normalizeSettings(await mutatePath('settings.update', patch))
      if (write > confirmedWrite) {
        confirmedWrite = write
        confirmed = saved
      }
      if (write === newestWrite) set({ settings: saved })
      return saved
    } catch (error) {
      set({ error: error as Error, ...(write === newestWrite && { settings: confirmed }) })
      throw error
    } finally {
      set({ saving: --unanswered > 0 })
    }
  }

  /** Reads the settings and follows their changes; returns the function that stops it. */
  function follow(): () => void {
    if (!hasBridge()) return () => {}
    let following = true
    const next = (view: IpcSettings) => {
      if (!following) return
      confirmed = normalizeSettings(view)
      set({ settings: confirmed, hydrated: true, error: null })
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
