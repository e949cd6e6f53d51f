import { useEffect, useState } from 'react'

const TICK_MS = 30_000

/** The current time, read often enough that ages move on by themselves. */
export function useRelativeTimeTick(): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [])
  return now
}
