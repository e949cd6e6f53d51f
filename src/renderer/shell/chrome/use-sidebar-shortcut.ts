import { useEffect, useEffectEvent } from 'react'
import { shortcutKey } from '../../../shared/shortcut-key.ts'
import { IS_MAC } from '../../foundation/shortcuts/index.ts'

const SIDEBAR_KEYBOARD_SHORTCUT = 'b'

/** Not a chord of the shortcut registry: it takes Command and Control alike, whatever else is held. */
export function useSidebarShortcut(toggle: () => void): void {
  const onPress = useEffectEvent(toggle)
  useEffect(() => {
    const listener = (event: KeyboardEvent) => {
      if (!(event.metaKey || event.ctrlKey) || shortcutKey(event, IS_MAC) !== SIDEBAR_KEYBOARD_SHORTCUT)
        return
      event.preventDefault()
      onPress()
    }
    window.addEventListener('keydown', listener)
    return () => window.removeEventListener('keydown', listener)
  }, [])
}
