import { pause } from './pause.ts'

const MAX_WAIT_MS = 5000
/** A page that still loads at this age never ends, as when a script forgot to close what it writes. */
const MAX_AGE_MS = 30_000

export const isLoading = (): boolean => document.readyState === 'loading'

/** Waits for the whole text of the page, or half of a list would pass for all of it. Pictures may still be missing. */
export async function untilLoaded(): Promise<void> {
  const end = Math.min(performance.now() + MAX_WAIT_MS, MAX_AGE_MS)
  while (isLoading() && performance.now() < end) await pause(50)
}
