import { useState } from 'react'
import { Navigate, Outlet, useLocation } from 'react-router'
import { useAppSettings, useOnboardingComplete } from '../../foundation/settings/index.ts'

/**
 * Whether the first run is over; undefined while only the settings could tell. Deciding without them would send a
 * person whose storage was cleared through the first run again, and lose the address they came for.
 */
function useFirstRunOver(): boolean | undefined {
  const [done] = useOnboardingComplete()
  const { hydrated } = useAppSettings()
  return done || hydrated ? done : undefined
}

/** Lets the routes below it show only after the first run. */
export function RequireOnboardingComplete() {
  const over = useFirstRunOver()
  const { pathname, search, hash } = useLocation()
  if (over === undefined) return null
  return over ? <Outlet /> : <Navigate to="/onboarding" replace state={{ from: pathname + search + hash }} />
}

/** Shows the route below it only for the first run. It decides once: when that is finished, the screen leads on. */
export function OnboardingRoute() {
  const over = useFirstRunOver()
  const [wasOver, setWasOver] = useState(over)
  if (wasOver === undefined) {
    if (over !== undefined) setWasOver(over)
    return null
  }
  return wasOver ? <Navigate to="/" replace /> : <Outlet />
}
