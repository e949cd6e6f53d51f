/** Red, green and blue, each from 0 to 255. */
export type Rgb = readonly [red: number, green: number, blue: number]

const PRIMARY_INK = '#172033'
const PRIMARY_INK_ALT = '#ffffff'

export const rgbToHex = (rgb: Rgb): string =>
  `#${rgb.map(value => value.toString(16).padStart(2, '0')).join('')}`

/** The three channels of "#rrggbb", each from 0 to 1. */
function channelsOf(hex: string) {
  const at = (start: number) => Number.parseInt(hex.slice(start, start + 2), 16) / 255
  return { red: at(1), green: at(3), blue: at(5) }
}

export function hexToHsl(hex: string) {
  const { red, green, blue } = channelsOf(hex)
  const max = Math.max(red, green, blue)
  const min = Math.min(red, green, blue)
  const chroma = max - min
  const lightness = (max + min) / 2
  if (chroma === 0) return { hue: 0, saturation: 0, lightness }

  let sector = (red - green) / chroma + 4
  if (max === red) sector = (green - blue) / chroma
  else if (max === green) sector = (blue - red) / chroma + 2
  const hue = 60 * (sector < 0 ? sector + 6 : sector)
  // Rounding can leave a pure colour a hair above 1, which the settings would refuse.
  return { hue, saturation: Math.min(1, chroma / (1 - Math.abs(2 * lightness - 1))), lightness }
}

export function hslToRgb(hue: number, saturation: number, lightness: number): Rgb {
  const reach = saturation * Math.min(lightness, 1 - lightness)
  const channel = (offset: number) => {
    const k = (offset + hue / 30) % 12
    return Math.round(255 * (lightness - reach * Math.max(-1, Math.min(k - 3, 9 - k, 1))))
  }
  return [channel(0), channel(8), channel(4)]
}

/** The text colour that reads best on a colour, by the contrast ratio of WCAG 2. */
export function onAccent(hex: string): string {
  return contrast(hex, PRIMARY_INK) >= contrast(hex, PRIMARY_INK_ALT) ? PRIMARY_INK : PRIMARY_INK_ALT
}

function contrast(one: string, other: string): number {
  const ratio = (luminance(one) + 0.05) / (luminance(other) + 0.05)
  return Math.max(ratio, 1 / ratio)
}

function luminance(hex: string): number {
  const linear = (value: number) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4)
  const { red, green, blue } = channelsOf(hex)
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue)
}
