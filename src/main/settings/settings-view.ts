/*
 * Translates settings between the stored document and the shape that the interface uses. `toView`
 * turns a whole document into a view, and `toStoredChange` turns a partial patch into a partial
 * change. They are not exact inverses: a stored tier `custom` is shown as `auto`, so writing the
 * shown value back does not restore it.
 */
import type { Appearance, IpcSettings, SettingsPatch } from '../../shared/settings/settings.ts'
import { feedChannel } from '../paths/index.ts'
import type { SettingsChange } from './settings-change.ts'
import type { SettingsDocument } from './settings-document.ts'

type StoredAppearance = SettingsDocument['appearance']

/** The stored settings as the interface knows them. Choices that are no longer offered read as their successors. */
export function toView(document: SettingsDocument): IpcSettings {
  const { privacy, model, updates } = document
  // `agent` and `notifications` are shallow copies, so replacing one of their members in the view
  // leaves the document in the store as it was.
  return {
    version: 1,
    appearance: mainAppearanceToIpc(document.appearance),
    privacy: {
      mode: privacy.mode === 'standard' ? 'shared' : 'private',
      crashReports: privacy.crashReports,
      usageMetrics: privacy.telemetry,
    },
    model: {
      tier: model.tier === 'custom' ? 'auto' : model.tier,
      effort: model.effort === 'max' ? 'xhigh' : model.effort,
    },
    agent: { ...document.agent },
    updates: {
      ring: feedChannel(updates.channel),
      autoInstall: updates.autoCheck,
    },
    notifications: { ...document.notifications },
    onboardingCompletedAt: document.onboardingCompletedAt,
  }
}

/** What a change that the interface asks for means for the stored document. */
export function toStoredChange(patch: SettingsPatch): SettingsChange {
  const { appearance, privacy, updates } = patch
  // The guards keep absent things undefined. Without the one on `mode`, a patch that only turns
  // off crash reports would also set the mode to `private`.
  return {
    appearance: appearance && ipcAppearanceToMain(appearance),
    privacy: privacy && {
      mode: privacy.mode && (privacy.mode === 'shared' ? 'standard' : 'private'),
      crashReports: privacy.crashReports,
      telemetry: privacy.usageMetrics,
    },
    model: patch.model,
    agent: patch.agent,
    updates: updates && { channel: updates.ring, autoCheck: updates.autoInstall },
    notifications: patch.notifications,
    onboardingCompletedAt: patch.onboardingCompletedAt,
  }
}

function mainAppearanceToIpc({ scheme, accent, radiance, texture }: StoredAppearance): Appearance {
  // Stored saturation 50 reads as 0.5, and stored radiance 2 as 1.
  return {
    scheme,
    accent: { hue: accent.h, saturation: accent.s / 100, lightness: accent.l / 100, tint: accent.tint },
    radiance: radiance / 2,
    texture: { ...texture },
  }
}

function ipcAppearanceToMain({ scheme, accent, radiance, texture }: Appearance): StoredAppearance {
  // The interface has no member for `reduceTransparency`, so a change of appearance sets it to
  // false even where true was stored.
  return {
    scheme,
    accent: { h: accent.hue, s: accent.saturation * 100, l: accent.lightness * 100, tint: accent.tint },
    radiance: radiance * 2,
    texture: { ...texture },
    reduceTransparency: false,
  }
}
