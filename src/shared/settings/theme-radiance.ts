const RADIANCE_MIN = 0.9
const RADIANCE_MAX = 2.4

/** The radiance setting, 0 to 1, as the multiplier that the theme's styles use. */
export function radianceToCssVar(radiance: number): number {
  return RADIANCE_MIN + Math.min(1, Math.max(0, radiance)) * (RADIANCE_MAX - RADIANCE_MIN)
}
