export { ACCENT_PRESETS, accentToHex, RADIANCE_STEP } from './accent.ts'
export { TEXTURE_STEP_MAX } from './texture.ts'
