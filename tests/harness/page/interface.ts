import { setTimeout as sleep } from 'node:timers/promises'
import type { CDPSession, Page } from 'playwright-core'
import type { RuntimeHealth } from '../../../src/shared/application.ts'
import type { IpcSettings } from '../../../src/shared/settings/settings.ts'
import { PATIENCE_MS } from '../orvo.ts'
import { callProcedure } from '../procedures.ts'

/** Waits until the interface has painted and the agent runtime answers. */
export async function untilReady(page: Page): Promise<void> {
  await page.getByRole('main').waitFor()
  await untilStill(page)
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(20)) {
    const { state } = await callProcedure<RuntimeHealth>(page, 'query', 'system.runtimeHealth')
    if (state === 'healthy') return
  }
  throw new Error('The agent runtime does not answer.')
}

/** Waits until what opens, closes or fades has come to rest. Spinners go on. */
export async function untilStill(page: Page): Promise<void> {
  await page.evaluate(`(async () => {
    await new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)))
    const ending = document.getAnimations().filter(({ effect }) => effect.getTiming().iterations !== Infinity)
    await Promise.allSettled([document.fonts.ready, ...ending.map(({ finished }) => finished)])
  })()`)
}

/** Goes to a route, such as "/files", as a link from outside does. */
export async function goTo(page: Page, path: string): Promise<void> {
  await page.evaluate(`location.hash = ${JSON.stringify(path)}`)
}

export const routeOf = (page: Page): string => new URL(page.url()).hash.slice(1) || '/'

/** The size lasts as long as the session that set it. */
const emulations = new WeakMap<Page, CDPSession>()

/** On a large screen, or on one that is as wide as told. Playwright's own way makes it as small as the window. */
export async function setWindowSize(
  page: Page,
  width: number,
  height: number,
  screenWidth = 1920,
): Promise<void> {
  const session = emulations.get(page) ?? (await page.context().newCDPSession(page))
  emulations.set(page, session)
  const screen = { screenWidth, screenHeight: 1080, deviceScaleFactor: 0, mobile: false }
  await session.send('Emulation.setDeviceMetricsOverride', { width, height, ...screen })
  await untilStill(page)
}

/** Changes the setting, as the person would, and waits until it shows. */
export async function setTheme(page: Page, scheme: 'light' | 'dark'): Promise<void> {
  const { appearance } = await callProcedure<IpcSettings>(page, 'query', 'settings.get')
  await callProcedure(page, 'mutation', 'settings.update', { appearance: { ...appearance, scheme } })
  await page.locator(scheme === 'dark' ? 'html.dark' : 'html:not(.dark)').waitFor({ state: 'attached' })
  await untilStill(page)
}
