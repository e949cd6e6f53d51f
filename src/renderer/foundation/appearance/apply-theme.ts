import { onAccent, rgbToHex } from './color.ts'

interface Theme {
  scheme: 'light' | 'dark'
  /** As "#rrggbb". */
  accent: string
  /** The multiplier of the ground's tint. */
  radiance: number
}

/** Writes what the stylesheet derives all colours from. */
export function applyTheme(root: HTMLElement, { scheme, accent, radiance }: Theme): void {
  root.toggleAttribute('data-theming', true)
  root.classList.toggle('dark', scheme === 'dark')
  root.style.colorScheme = scheme
  applyAccent(root, accent, { radiance })
  // Reading a style makes the engine take the new colours now, while transitions are off.
  getComputedStyle(root).getPropertyValue('color')
  root.toggleAttribute('data-theming', false)
}

function applyAccent(root: HTMLElement, hex: string, { radiance }: Pick<Theme, 'radiance'>): void {
  root.style.setProperty('--theme-accent', hex)
  root.style.setProperty('--theme-radiance', String(radiance))
  root.style.setProperty('--color-primary-foreground', onAccent(readPrimary(root)))
}

/** The primary colour as the stylesheet computes it from the accent. */
function readPrimary(root: HTMLElement): string {
  const probe = root.appendChild(document.createElement('span'))
  probe.style.cssText = 'position: absolute; visibility: hidden; background-color: var(--color-primary)'
  const computed = getComputedStyle(probe).backgroundColor
  probe.remove()

  // The engine reports a colour in the notation it was written in. A canvas turns any of them into red, green, blue.
  const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
  if (!canvas) return '#000000'
  canvas.fillStyle = computed
  canvas.fillRect(0, 0, 1, 1)
  const [red = 0, green = 0, blue = 0] = canvas.getImageData(0, 0, 1, 1).data
  return rgbToHex([red, green, blue])
}
