import { useEffect, useState } from 'react'

/** The second click of a double click must not approve a card that has just taken the place of the first. */
const REPLACEMENT_QUIET_MS = 500

/** True while a new card must not be allowed yet. */
export function useQuietWindow(acceptDecisionsAfter: number, replacesAnother: boolean): boolean {
  const [endsAt] = useState(() => {
    const latest = Date.now() + REPLACEMENT_QUIET_MS
    // A card is not quiet for longer. If it seems so, the clock has been set back since it was made.
    return replacesAnother ? latest : Math.min(acceptDecisionsAfter, latest)
  })
  const [isQuiet, setIsQuiet] = useState(() => Date.now() < endsAt)
  useEffect(() => {
    const timer = setTimeout(() => setIsQuiet(false), Math.max(0, endsAt - Date.now()))
    return () => clearTimeout(timer)
  }, [endsAt])
  return isQuiet
}
