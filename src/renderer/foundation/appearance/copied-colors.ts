/**
 * Copied text keeps its colours, and the dark theme's light letters cannot be read on paper. The engine takes the colours
 * right after this event, and draws no frame before the theme is back.
 */
export function copyInLightTheme(): void {
  const { classList } = document.documentElement
  document.addEventListener('copy', () => {
    if (!classList.contains('dark')) return
    classList.remove('dark')
    requestAnimationFrame(() => classList.add('dark'))
  })
}
