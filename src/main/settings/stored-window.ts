import { readFile } from 'node:fs/promises'

export const DEFAULT_WINDOW = { width: 1200, height: 800, x: null, y: null, maximized: false }

/**
 * Where the person left the window. It is read without `SettingsStore`, because loading the schema library would
 * delay the opening of the window.
 */
export async function readStoredWindow(
  settingsFile: string,
): Promise<{ width: number; height: number; x: number | null; y: number | null }> {
  try {
    const { width, height, x, y } = JSON.parse(await readFile(settingsFile, 'utf8')).window
    const sized = isBetween(width, 400, 20_000) && isBetween(height, 300, 20_000)
    const placed = Number.isInteger(x) && Number.isInteger(y)
    return { ...DEFAULT_WINDOW, ...(sized && { width, height }), ...(placed && { x, y }) }
  } catch {
    // The file is missing or damaged; the settings store repairs it a moment later.
    return DEFAULT_WINDOW
  }
}

const isBetween = (value: unknown, min: number, max: number): boolean =>
  Number.isInteger(value) && Number(value) >= min && Number(value) <= max
