/**
 * Listens for events that the page did not prevent. The listener is added anew as each event is captured, so that it
 * runs after all of the page's own, also those added later.
 */
export function afterPage<K extends keyof WindowEventMap>(
  name: K,
  listener: (event: WindowEventMap[K]) => void,
  { alsoPrevented = false } = {},
): void {
  const last = (event: WindowEventMap[K]) => {
    if (alsoPrevented || !event.defaultPrevented) listener(event)
  }
  window.addEventListener(
    name,
    () => {
      window.removeEventListener(name, last)
      window.addEventListener(name, last)
    },
    true,
  )
}
