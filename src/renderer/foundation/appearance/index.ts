export { ACCENT_PRESETS, accentToHex, RADIANCE_STEP } from './accent.ts'
export { AppearanceProvider } from './appearance-provider.tsx'
export { stampPlatform } from './stamp-platform.ts'
export { TEXTURE_STEP_MAX } from './texture.ts'
