import { useEffect, useState } from 'react'

const PAUSE_MS = 1000

/** Whether a text's length has changed within the last second. */
export function useGrows(length: number): boolean {
  const [settledAt, setSettledAt] = useState(length)
  useEffect(() => {
    const pause = setTimeout(() => setSettledAt(length), PAUSE_MS)
    return () => clearTimeout(pause)
  }, [length])
  return length !== settledAt
}
