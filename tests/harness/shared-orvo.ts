import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect } from 'vitest'
import { setWindowSize, untilReady } from './page/interface.ts'
import { collectPageErrors } from './page/screen-checks.ts'
import { type ReadyOrvo, startReadyOrvo } from './ready-orvo.ts'

interface Shared {
  orvo: ReadyOrvo
  page: Page
  /** A test that expects errors of the page empties this. */
  errors: string[]
}

/**
 * Starts one application for all tests of a file, at 1200 × 800, and hands it to `take` before the first. A test
 * fails when the page has reported an error.
 */
export function shareOrvo(take: (shared: Shared) => unknown): void {
  let orvo: ReadyOrvo | undefined
  let errors: string[] = []
  beforeAll(async () => {
    orvo = await startReadyOrvo()
    const { page } = orvo
    errors = collectPageErrors(page)
    await untilReady(page)
    await setWindowSize(page, 1200, 800)
    await take({ orvo, page, errors })
  })
  afterEach(() => expect(errors.splice(0)).toEqual([]))
  afterAll(() => orvo?.end())
}
