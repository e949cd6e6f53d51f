import { useEffect, useEffectEvent } from 'react'

const SIDEBAR_KEYBOARD_SHORTCUT = 'b'

/** Not a chord of the shortcut registry: it takes Command and Control alike, whatever else is held. */
export function useSidebarShortcut(toggle: () => void): void {
  const onPress = useEffectEvent(toggle)
  useEffect(() => {
    const listener = (event: KeyboardEvent) => {
      if (!(event.metaKey || event.ctrlKey) || event.key.toLowerCase() !== SIDEBAR_KEYBOARD_SHORTCUT) return
      event.preventDefault()
      onPress()
    }
    window.addEventListener('keydown', listener)
    return () => window.removeEventListener('keydown', listener)
  }, [])
}
