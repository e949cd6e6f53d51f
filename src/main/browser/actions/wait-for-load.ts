import type { Page, PlatformError } from '../../../platform/contract.ts'
import { BrowserServiceError } from '../errors.ts'

const NAVIGATION_TIMEOUT_MS = 30_000
/** The load was stopped, or another took its place. */
const ERR_ABORTED = -3

const tabClosed = () => new Error('The tab was closed.')

/** Starts a navigation and waits for its end. A load that is stopped or refused ends well. */
export function waitForLoad(page: Page, trigger: () => unknown): Promise<void> {
  return new Promise((resolve, reject) => {
    /** Until a navigation has started, the events are still those of an earlier one. */
    let phase: 'triggered' | 'started' | 'arrived' | 'ended' = 'triggered'
    /** A navigation that ends before the trigger has settled was not ours: a click just before may have begun it. */
    let triggerSettled = false
    /** Held back until the load ends, so that the tab shows its error page by the time the caller hears of it. */
    let failure: Error | undefined

    const settle = (error = failure) => {
      clearTimeout(timer)
      for (const unsubscribe of subscriptions) unsubscribe()
      if (error) reject(error)
      else resolve()
    }
    const end = () => {
      phase = 'ended'
      if (triggerSettled) settle()
    }
    const timer = setTimeout(() => {
      const advice = phase === 'arrived' ? ' The tab shows what has come of the page: read it.' : ''
      settle(new BrowserServiceError('NAVIGATION_TIMEOUT', `Browser navigation timed out.${advice}`))
      void page.stop()
    }, NAVIGATION_TIMEOUT_MS)

    const subscriptions = [
      page.on('navigating', ({ sameDocument }) => {
        if (!sameDocument) {
          phase = 'started'
          failure = undefined
        } else if (phase !== 'started') {
          // While ours is under way, a move within the document is the old page's doing.
          end()
        }
      }),
      page.on('arrived', () => {
        if (phase === 'started') phase = 'arrived'
      }),
      page.on('loading', ({ on }) => {
        // Reloading a blank tab is no navigation, and raises only this event.
        if (on) phase = 'started'
        else if (phase !== 'triggered') end()
      }),
      page.on('load-failed', ({ code, name, top }) => {
        if (!top || code === ERR_ABORTED || phase === 'triggered') return
        failure = new BrowserServiceError(
          'NAVIGATION_FAILED',
          `Browser navigation failed (${code}): ${name}.`,
        )
      }),
      // The page before it may have had to be ended, such as one that shows message after message.
      page.on('gone', () => phase === 'arrived' && settle(new Error('The page crashed.'))),
      page.on('destroyed', () => settle(tabClosed())),
    ]
    if (page.destroyed) return settle(tabClosed())
    void Promise.allSettled([trigger()]).then(([outcome]) => {
      // All else that `load` rejects for is reported by the events above, in more detail.
      if (outcome.status === 'rejected' && (outcome.reason as PlatformError).code === 'DOWNLOAD') {
        failure = new BrowserServiceError(
          'DOWNLOAD_REFUSED',
          'That address is a download, which this browser does not keep. The tab shows what it showed before.',
        )
      }
      triggerSettled = true
      if (phase === 'ended') settle()
    })
  })
}
