/*
 * Reduces the settings to what drawing needs and fills the gaps. Cached copies, answers of the
 * main process and patched states all pass through normalizeSettings. So the tier is a public one,
 * whatever came in.
 */
import { TIER_ROUTES } from '../../../shared/model-routes.ts'
import { DEFAULT_AGENT } from '../../../shared/settings/default-settings.ts'
import type { AgentSettings, Appearance, SettingsPatch } from '../../../shared/settings/settings.ts'

/** The tiers that the person is offered. */
export const PUBLIC_TIERS = ['lite', 'auto', 'pro'] as const
export type PublicTier = (typeof PUBLIC_TIERS)[number]

export const publicTier = (value: unknown): PublicTier => PUBLIC_TIERS.find(tier => tier === value) ?? 'auto'
export const effortForTier = (tier: PublicTier) => TIER_ROUTES[tier].effort

/** The part of the settings that drawing depends on. */
export interface AppSettings {
  readonly appearance: Appearance
  readonly model: { readonly tier: PublicTier; readonly effort: ReturnType<typeof effortForTier> }
  readonly agent: AgentSettings
  readonly onboardingCompletedAt: number | null
}

export function normalizeSettings(view: {
  appearance: Appearance
  model?: { tier?: unknown }
  agent?: Partial<AgentSettings>
  onboardingCompletedAt?: number | null
}): AppSettings {
  // The effort is looked up from the tier, not copied. withPatch spreads the old effort into the
  // model, but it is dropped here, so a patch from "lite" to "pro" also brings the effort of
  // "pro".
  const tier = publicTier(view.model?.tier)
  return {
    appearance: view.appearance,
    model: { tier, effort: effortForTier(tier) },
    agent: { ...DEFAULT_AGENT, ...view.agent },
    onboardingCompletedAt: view.onboardingCompletedAt ?? null,
  }
}

/** What the settings will be once the main process has saved the patch. */
export function withPatch(settings: AppSettings, patch: SettingsPatch): AppSettings {
  // An appearance in the patch replaces the old one whole; model and agent keep the fields that
  // the patch does not name.
  return normalizeSettings({
    ...settings,
    appearance: patch.appearance ?? settings.appearance,
    model: { ...settings.model, ...patch.model },
    agent: { ...settings.agent, ...patch.agent },
  })
}
