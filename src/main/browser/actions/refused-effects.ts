import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from '../../../platform/contract.ts'
import { BrowserServiceError } from '../errors.ts'

const MAX_QUESTION_CHARS = 500
/** What a click sets off is nearly always under way by then. */
const QUIET_MS = 200
/** Only an answer tells whether an address is a page or a download. One that takes longer is not waited for. */
const MAX_ANSWER_MS = 5000

/**
 * Lets a click or a key work, and fails if the page wanted something that it was refused: an answer to "Are you sure?"
 * while nobody looks, or a download. Returns the address that the page wanted a new window for, if it did.
 */
export async function unlessRefused(page: Page, work: () => Promise<unknown>): Promise<string | undefined> {
  let declined: string | undefined
  let windowUrl: string | undefined
  let isDownload = false
  let isNavigating = false
  let hasArrived = false
  const subscriptions = [
    page.on('question-declined', ({ question }) => {
      declined ??= question
    }),
    page.on('window-refused', ({ url }) => {
      windowUrl ??= url
    }),
    page.on('download-refused', () => {
      isDownload = true
    }),
    page.on('navigating', ({ sameDocument }) => {
      isNavigating ||= !sameDocument
    }),
    page.on('arrived', () => {
      hasArrived = true
    }),
    page.on('loading', ({ on }) => {
      isNavigating &&= on
    }),
  ]
  try {
    await work()
    const deadline = performance.now() + MAX_ANSWER_MS
    let quietAt = performance.now() + QUIET_MS
    while (!isDownload && !hasArrived && performance.now() < Math.min(quietAt, deadline)) {
      await sleep(10)
      if (isNavigating) quietAt = performance.now() + QUIET_MS
    }
  } finally {
    for (const unsubscribe of subscriptions) unsubscribe()
  }
  if (declined !== undefined) {
    throw new BrowserServiceError(
      'INTERACTION_FAILED',
      `The page asked "${declined.slice(0, MAX_QUESTION_CHARS)}" and was told No, since only the person can answer it. Ask them to take this step.`,
    )
  }
  if (isDownload) {
    throw new BrowserServiceError(
      'DOWNLOAD_REFUSED',
      'That began a download, which this browser does not keep. No file was saved, but the step itself may have taken effect, such as an order: look at the page before you repeat it.',
    )
  }
  return windowUrl
}
