/** How tests want the window: never shown, or shown without taking the focus. */
export function resolveE2EWindowMode({ ORVO_E2E_WINDOW_MODE: mode } = process.env) {
  return mode === 'hidden' || mode === 'inactive' ? mode : undefined
}
