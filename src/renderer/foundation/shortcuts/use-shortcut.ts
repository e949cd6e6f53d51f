import { useEffect, useEffectEvent } from 'react'
import { registerShortcut, type ShortcutOptions } from './registry.ts'

/** Binds a chord while the component is shown. A new handler keeps the binding's place in the order. */
export function useShortcut(
  spec: string,
  handler: (event: KeyboardEvent) => void,
  { enabled = true, ignoreTarget }: ShortcutOptions = {},
): void {
  const onPress = useEffectEvent(handler)
  useEffect(() => {
    if (enabled) return registerShortcut(spec, event => onPress(event), { ignoreTarget })
  }, [spec, enabled, ignoreTarget])
}
