import { TRPCError } from '@trpc/server'
import { BRAND } from '../../shared/brand.ts'
import type { IpcSettings, SettingsPatch } from '../../shared/settings/settings.ts'
import { revertChange } from './settings-change.ts'
import type { SettingsStore } from './settings-store.ts'
import { toStoredChange, toView } from './settings-view.ts'

export interface SettingsAdapter {
  get(): IpcSettings
  /** Resolves once the change is on disk; a change that cannot be saved is rolled back. */
  update(patch: SettingsPatch): Promise<IpcSettings>
  onChange(listener: (settings: IpcSettings) => void): () => void
}

/** The settings as the interface reads and changes them. `onCommitted` hears of every change that was written. */
export function createSettingsAdapter(
  { settings: store }: { settings: SettingsStore },
  onCommitted?: (previous: IpcSettings, committed: IpcSettings) => unknown,
): SettingsAdapter {
  return {
    get: () => toView(store.current),
    onChange: listener => store.subscribe(document => listener(toView(document))),

    async update(patch) {
      const change = toStoredChange(patch)
      let before = store.current
      const after = store.update(change)
      try {
        try {
          await store.flush()
        } catch (error) {
          // What stood before may itself have been a change that never reached the disk.
          before = store.saved
          throw error
        }
        const committed = toView(store.current)
        await onCommitted?.(toView(before), committed)
        return committed
      } catch (cause) {
        store.update(revertChange(change, before, after, store.current))
        await store.flush().catch(() => {}) // the person hears of the first failure
        throw new TRPCError({
          code: 'CONFLICT',
          message: `${BRAND.name} could not save that setting. Your previous setting was restored.`,
          cause,
        })
      }
    },
  }
}
