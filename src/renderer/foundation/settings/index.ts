export { type AppSettings, effortForTier, PUBLIC_TIERS, type PublicTier, publicTier } from './app-settings.ts'
export { AppSettingsProvider, useAppSettings } from './app-settings-provider.tsx'
export {
  MISSION_SPEND_CHOICES_MICRO_USD,
  MISSION_SUGGESTED_SPEND_MICRO_USD,
  MISSION_SUGGESTED_TIME_MS,
  MISSION_TIME_CHOICES_MS,
} from './mission-limits.ts'
export { requestUpdateInstall, useUpdateReadyToast, useUpdateState } from './updates.ts'
export { useOnboardingComplete } from './use-onboarding-complete.ts'
