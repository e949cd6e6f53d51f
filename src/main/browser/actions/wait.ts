import { setTimeout as sleep } from 'node:timers/promises'
import type { WaitCondition } from '../../../shared/browser.ts'
import { BrowserServiceError } from '../errors.ts'
import type { ProbeCondition } from '../page-requests.ts'
import { waitProbeScript } from '../page-scripts.ts'
import { clampWaitMs, validateBrowserInput } from '../policy.ts'
import type { Tab } from '../tab.ts'
import { acrossNavigation } from './across-navigation.ts'

const POLL_INTERVAL_MS = 100
const LONGEST_PAUSE_MS = 500

/** @param assertActor Throws once the action may no longer go on. */
export async function wait(
  tab: Tab,
  { condition, timeoutMs }: { condition: WaitCondition; timeoutMs?: number },
  assertActor: () => void,
): Promise<void> {
  if (condition.kind === 'duration') {
    await poll(clampWaitMs(condition.ms, 0), assertActor, async () => false)
    return
  }
  const limit = clampWaitMs(timeoutMs)
  const script = waitProbeScript(probeFor(tab, condition))
  const met = await poll(limit, assertActor, async () => {
    const answer = await acrossNavigation(tab, () => tab.page.run(script), false)
    if (answer === 'stale' && condition.kind === 'element') throw tab.staleTarget(condition.target)
    if (answer === 'invalid-selector')
      throw new BrowserServiceError('INVALID_SELECTOR', 'Browser selector is invalid.')
    return answer === true
  })
  if (!met) throw new BrowserServiceError('WAIT_TIMEOUT', 'Browser wait timed out.')
}

/** Resolves to whether the check passed within the time. It runs at least once, however short that is. */
async function poll(ms: number, assertActor: () => void, check: () => Promise<boolean>): Promise<boolean> {
  const deadline = performance.now() + ms
  while (true) {
    assertActor()
    const began = performance.now()
    if (await check()) return true
    const now = performance.now()
    if (now >= deadline) return false
    // A look at a large page takes long, and holds it up for the person who uses it. But it also waits for a page that is
    // still loading, and that is no reason to come late.
    const pause = Math.min(Math.max(POLL_INTERVAL_MS, now - began), LONGEST_PAUSE_MS)
    await sleep(Math.min(pause, deadline - now))
  }
}

function probeFor(tab: Tab, condition: Exclude<WaitCondition, { kind: 'duration' }>): ProbeCondition {
  if (condition.kind === 'element') {
    return {
      kind: 'element',
      target: tab.resolveTarget(condition.target),
      state: condition.state ?? 'visible',
    }
  }
  if (validateBrowserInput(condition.text) !== '') return condition
  throw new BrowserServiceError('INVALID_WAIT_TEXT', 'Browser wait text cannot be empty.')
}
