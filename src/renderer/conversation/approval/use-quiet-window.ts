import { useEffect, useState } from 'react'

/** The second click of a double click must not approve a card that has just taken the place of the first. */
const REPLACEMENT_QUIET_MS = 500

/** True while a new card must not be allowed yet. */
export function useQuietWindow(acceptDecisionsAfter: number, replacesAnother: boolean): boolean {
  const [endsAt] = useState(() =>
    Math.max(acceptDecisionsAfter, replacesAnother ? Date.now() + REPLACEMENT_QUIET_MS : 0),
  )
  const [isQuiet, setIsQuiet] = useState(() => Date.now() < endsAt)
  useEffect(() => {
    const timer = setTimeout(() => setIsQuiet(false), Math.max(0, endsAt - Date.now()))
    return () => clearTimeout(timer)
  }, [endsAt])
  return isQuiet
}
