export const TEXTURE_STEP_MAX = 16

/** One dot in its square tile. Sizes are pixels; `rounding` is 100 for a circle and 0 for a square. */
interface Texture {
  opacity: number
  size: number
  spacing: number
  rounding: number
}

/** Higher steps give larger and squarer dots on a wider grid, and fade them so that the ground stays as calm. */
export function textureFor(step: number): Texture {
  const t = step / TEXTURE_STEP_MAX
  const fade = (Math.exp(-8 * t) - Math.exp(-8)) / (1 - Math.exp(-8))
  return {
    opacity: step === 0 ? 0 : (1 + 7 * fade) / 100,
    size: 1 + 7 * t,
    spacing: 8 + 8 * t,
    rounding: 100 - 50 * t,
  }
}

/** The tile as a value of `background-image`. */
export function dotsToDataUri({ opacity, size, spacing, rounding }: Texture, color: string): string {
  if (opacity === 0) return 'none'
  const inset = (spacing - size) / 2
  const dot = `<rect x="${inset}" y="${inset}" width="${size}" height="${size}" rx="${(size * rounding) / 200}" fill="${color}" fill-opacity="${opacity}"/>`
  const tile = `<svg xmlns="http://www.w3.org/2000/svg" width="${spacing}" height="${spacing}" viewBox="0 0 ${spacing} ${spacing}">${dot}</svg>`
  return `url("data:image/svg+xml,${encodeURIComponent(tile)}")`
}
