/**
 * Puts slider positions into words: a radiance of 0.34 is already 'Balanced', and 0.67 'Vivid'.
 */
export function radianceValueLabel(radiance: number): string {
  if (radiance < 0.34) return 'Soft'
  return radiance < 0.67 ? 'Balanced' : 'Vivid'
}

/**
 * Both bounds belong to the lower word: 5 is 'Fine', 11 is 'Medium'.
 */
export function textureValueLabel(step: number): string {
  if (step === 0) return 'Off'
  if (step <= 5) return 'Fine'
  return step <= 11 ? 'Medium' : 'Coarse'
}
