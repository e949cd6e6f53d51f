import type { Appearance } from '../../../shared/settings/settings.ts'
import { hexToHsl, hslToRgb, rgbToHex } from './color.ts'

type Accent = Appearance['accent']

/** Up to this tint an accent shows as it is. */
const TINT_BASELINE = 0.3

const DEFAULT_ACCENT_HEX = '#efe7e0'

export const RADIANCE_STEP = 0.001

const hexToAccent = (hex: string): Accent => ({ ...hexToHsl(hex), tint: TINT_BASELINE })

export const ACCENT_PRESETS: readonly Accent[] = [
  DEFAULT_ACCENT_HEX,
  '#e695b2',
  '#966991',
  '#e25e62',
  '#f28253',
  '#f3d25b',
  '#5de18f',
  '#82b1f0',
  '#5b5c7c',
].map(hexToAccent)

/** The accent as it shows: a tint above the baseline lifts it towards white, slowly at first. */
export function accentToHex({ hue, saturation, lightness, tint }: Accent): string {
  const lift = Math.max(0, (tint - TINT_BASELINE) / (1 - TINT_BASELINE)) ** 1.6 * 0.8
  return rgbToHex(hslToRgb(hue, saturation, lightness + (1 - lightness) * lift))
}
