/*
 * Holds a clock in state whose timers exist only while it is active; afterwards the last reading
 * stays.
 */
import { useEffect, useState } from 'react'

/** The time, refreshed once a second while active. */
export function useSecondTick(active: boolean): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!active) return
    const tick = () => setNow(Date.now())
    // The interval first fires after a second, and until then the reading could date from long
    // before.
    const first = setTimeout(tick)
    const interval = setInterval(tick, 1000)
    return () => {
      clearTimeout(first)
      clearInterval(interval)
    }
  }, [active])
  return now
}
