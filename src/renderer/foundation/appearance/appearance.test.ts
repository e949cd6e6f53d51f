import { expect, test } from 'vitest'
import { DEFAULT_APPEARANCE } from '../../../shared/settings/default-settings.ts'
import { ACCENT_PRESETS, accentToHex } from './accent.ts'
import { onAccent } from './color.ts'
import { dotsToDataUri, textureFor } from './texture.ts'

test('every preset shows as the colour it was made from, and the default accent is the first', () => {
  expect(ACCENT_PRESETS.map(accentToHex).join(' ')).toBe(
    '#efe7e0 #e695b2 #966991 #e25e62 #f28253 #f3d25b #5de18f #82b1f0 #5b5c7c',
  )
  expect(ACCENT_PRESETS[1]?.hue).toBeCloseTo(338.5, 1)
  expect(accentToHex(DEFAULT_APPEARANCE.accent)).toBe('#efe7e0')
})

test('only a tint above the baseline lightens', () => {
  const tinted = (tint: number) => accentToHex({ ...DEFAULT_APPEARANCE.accent, tint })
  expect([tinted(0), tinted(1)]).toEqual(['#efe7e0', '#fcfaf9'])
})

test('light colours get dark ink, dark ones white', () => {
  expect(['#efe7e0', '#5b5c7c'].map(onAccent)).toEqual(['#172033', '#ffffff'])
})

test('the texture fades as it grows, and step 0 has none', () => {
  expect(textureFor(2)).toEqual({
    opacity: expect.closeTo(0.035737, 6),
    size: 1.875,
    spacing: 9,
    rounding: 93.75,
  })
  expect(textureFor(16).opacity).toBe(0.01)
  expect(dotsToDataUri(textureFor(0), '#000')).toBe('none')
})
