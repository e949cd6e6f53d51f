import { pause } from './pause.ts'

const MAX_WAIT_MS = 5000
/** A page that still loads at this age never ends, as when a script forgot to close what it writes. */
const MAX_AGE_MS = 30_000
/**
 * Some frameworks draw a moment after the deferred scripts have run, and some scripts wait for all pictures. A page that
 * reloads itself every second has to be read before it does.
 */
const DRAWING_MS = 800

/** When the page's deferred scripts, which make most of many pages, had run; zero until then. */
function scriptsEnd(): number {
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  return navigation?.domContentLoadedEventEnd ?? 0
}

/** Where a load was stopped, those scripts never run, but the page is complete. */
export const isLoading = (): boolean =>
  document.readyState === 'loading' || (document.readyState === 'interactive' && scriptsEnd() === 0)

/** Waits for the whole page, or half of a list would pass for all of it. Pictures may still be missing. */
export async function untilLoaded(): Promise<void> {
  const end = Math.min(performance.now() + MAX_WAIT_MS, MAX_AGE_MS)
  while (isLoading() && performance.now() < end) await pause(50)
  await pause(Math.max(0, scriptsEnd() + DRAWING_MS - performance.now()))
}
