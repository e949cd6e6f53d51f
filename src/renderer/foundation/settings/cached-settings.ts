/*
 * Carries the appearance and the tier from one launch to the next through the page's storage.
 * Nothing else is written, so on reading the agent settings are the defaults and onboarding counts
 * as not completed. The effort follows from the tier.
 */
import { isRecord } from '../../../shared/is-record.ts'
import { DEFAULT_APPEARANCE } from '../../../shared/settings/default-settings.ts'
import type { Appearance } from '../../../shared/settings/settings.ts'
import { STORAGE_KEYS, stableJson, writeJson } from '../storage/index.ts'
import { type AppSettings, normalizeSettings } from './app-settings.ts'

/** What the last launch knew: the first frame is drawn with it, before the main process has answered. */
export function readCachedSettings(): AppSettings {
  // Missing or unreadable text comes back as null, which fails the check below.
  const appearance = stableJson<unknown>(STORAGE_KEYS.appearance, null)
  return normalizeSettings({
    appearance: isAppearance(appearance) ? appearance : DEFAULT_APPEARANCE,
    model: { tier: stableJson<unknown>(STORAGE_KEYS.modelTier, null) },
  })
}

export function cacheSettings({ appearance, model }: AppSettings): void {
  writeJson(STORAGE_KEYS.appearance, appearance)
  writeJson(STORAGE_KEYS.modelTier, model.tier)
}

function isAppearance(value: unknown): value is Appearance {
  if (!isRecord(value) || !isRecord(value.accent) || !isRecord(value.texture)) return false
  const { scheme, accent, radiance, texture } = value
  const numbers = [accent.hue, accent.saturation, accent.lightness, accent.tint, radiance, texture.step]
  // Number.isFinite converts nothing, so a missing field, null or a text such as "12" fails.
  return (scheme === 'light' || scheme === 'dark' || scheme === 'system') && numbers.every(Number.isFinite)
}
