import { readFile } from 'node:fs/promises'
import type { Appearance } from '../../shared/settings/settings.ts'

export const DEFAULT_WINDOW = { width: 1200, height: 800, x: null, y: null, maximized: false }

interface StoredWindow {
  bounds: { width: number; height: number; x: number | null; y: number | null }
  scheme: Appearance['scheme']
}

/**
 * Where the person left the window, and whether it is dark. It is read without `SettingsStore`, because loading the
 * schema library would delay the opening of the window.
 */
export async function readStoredWindow(settingsFile: string): Promise<StoredWindow> {
  try {
    const { window, appearance } = JSON.parse(await readFile(settingsFile, 'utf8'))
    const { width, height, x, y } = window ?? {}
    const sized = isBetween(width, 400, 20_000) && isBetween(height, 300, 20_000)
    const placed = Number.isInteger(x) && Number.isInteger(y)
    return {
      bounds: { ...DEFAULT_WINDOW, ...(sized && { width, height }), ...(placed && { x, y }) },
      scheme: ['light', 'dark'].includes(appearance?.scheme) ? appearance.scheme : 'system',
    }
  } catch {
    // The file is missing or damaged; the settings store repairs it a moment later.
    return { bounds: DEFAULT_WINDOW, scheme: 'system' }
  }
}

const isBetween = (value: unknown, min: number, max: number): boolean =>
  Number.isInteger(value) && Number(value) >= min && Number(value) <= max
