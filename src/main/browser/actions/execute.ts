/*
 * Carries out one browser action, mostly on the tab that is active when it begins, and turns the
 * outcome into a result. The page is reached through scripts built elsewhere and run in it; what
 * they answer comes from the page, so its shape is checked before use. Actions on an element share
 * one path: the target is resolved on the tab, the script runs, and a failure becomes an error
 * with a reason. An action with several steps asks between them whether the actor still has
 * control.
 */
import type { Page } from '../../../platform/contract.ts'
import type {
  BrowserAction,
  BrowserActionResult,
  BrowserActor,
  BrowserTarget,
} from '../../../shared/browser.ts'
import { isRecord } from '../../../shared/is-record.ts'
import { BrowserServiceError } from '../errors.ts'
import type { ElementLocator, Interaction } from '../page-requests.ts'
import {
  interactionScript,
  parseRawElements,
  readPageScript,
  snapshotScript,
  waitProbeScript,
} from '../page-scripts.ts'
import {
  clampReadChars,
  clampSnapshotElements,
  normalizeBrowserUrl,
  validateBrowserInput,
  validatePressKey,
} from '../policy.ts'
import type { Tab } from '../tab.ts'
import type { TaskBrowser } from '../task-browser.ts'
import { acrossNavigation } from './across-navigation.ts'
import { unlessRefused } from './refused-effects.ts'
import { wait } from './wait.ts'
import { waitForLoad } from './wait-for-load.ts'

/**
 * Does what an action says, with no question of whether it may.
 * @param assertActor Throws once control has changed; called between the steps of an action that has several.
 */
export async function execute(
  browser: TaskBrowser,
  actor: BrowserActor,
  action: BrowserAction,
  assertActor: () => void,
): Promise<BrowserActionResult> {
  // Taken once, so the later steps stay with this tab even if another becomes active during an
  // await.
  const tab = browser.activeTab
  const { page } = tab
  switch (action.kind) {
    case 'open': {
      // Comes before the tab is opened, so an address that makes this throw leaves no empty tab
      // behind.
      const url = normalizeBrowserUrl(action.url)
      const { page } = action.newTab ? await browser.openTab() : tab
      assertActor()
      await waitForLoad(page, () => page.load(url))
      return browser.describe()
    }
    case 'back':
    case 'forward':
    case 'reload':
      // The agent may just have ordered something, and would order it again if it never saw the answer. A page that
      // cannot be read, such as one that has crashed, is left all the same.
      if (actor === 'agent') await acrossNavigation(tab, () => page.run(readPageScript(1))).catch(() => {})
      // The read above swallows its errors, so a change of control during it is noticed only here.
      assertActor()
      // A click just before may still be navigating: it changes the history, and its end would pass for ours.
      await page.stop()
      assertActor()
      // The argument is evaluated before waitForLoad is called: a missing history entry or a form
      // page throws before any waiting begins, and the history is looked at only after the stop.
      await waitForLoad(page, historyStep(page, action.kind))
      return browser.describe()

    case 'read': {
      const script = readPageScript(clampReadChars(action.maxChars))
      const answer = await acrossNavigation(tab, () => page.run(script))
      // An answer that is no record reads as empty text that is not truncated, instead of failing.
      const { text, truncated } = isRecord(answer) ? answer : {}
      return {
        kind: 'read',
        ...whereIs(tab),
        text: typeof text === 'string' ? text : '',
        truncated: truncated === true,
      }
    }
    case 'snapshot': {
      const limit = clampSnapshotElements(action.maxElements)
      // One more than asked for tells whether there are more.
      const script = snapshotScript(limit + 1)
      const found = parseRawElements(await acrossNavigation(tab, () => page.run(script)))
      // The extra element only serves the comparison below and gets no reference. With a limit of
      // 7 the script looks for 8; if 8 are found, 7 are published and the result is marked
      // truncated.
      const elements = browser.references.publish(tab.id, tab.revision, found.slice(0, limit))
      // When nothing was cut off this is false, which spreads to nothing, so the key is absent and
      // not false.
      const truncated = found.length > limit && { truncated: true as const }
      return { kind: 'snapshot', ...whereIs(tab), revision: tab.revision, ...truncated, elements }
    }
    case 'screenshot':
      return acrossNavigation(tab, () => screenshot(browser, tab))
    case 'wait':
      await wait(tab, action, assertActor)
      break

    case 'click': {
      const blockedPopUp = await unlessRefused(page, () => interact(tab, 'click', action.target))
      return { kind: 'action', action: 'click', ok: true, ...(blockedPopUp && { blockedPopUp }) }
    }
    case 'fill':
    case 'type':
      // The value is validated while the arguments are evaluated, so one that is refused never
      // touches the page.
      await interact(tab, action.kind, action.target, validateBrowserInput(action.value))
      break
    case 'press': {
      // With a target, the key is tied to that element still having the focus. Without one the
      // condition stays undefined, and the key goes to whatever has the focus.
      const condition = action.target && stillFocused(await interact(tab, 'focus', action.target))
      assertActor()
      await unlessRefused(page, () => page.press(validatePressKey(action.key), action.modifiers, condition))
      break
    }

    case 'tabList':
      return browser.describe()
    case 'tabSwitch':
      browser.activateTab(browser.tab(action.tabId))
      return browser.describe()
    case 'tabClose':
      // Without a tabId this closes the tab that was active when the action began.
      await browser.closeTab(browser.tab(action.tabId ?? tab.id))
      return browser.describe()
  }
  // Reached by wait, fill, type and press. A click answers for itself because it may have a
  // blocked pop-up to report.
  return { kind: 'action', action: action.kind, ok: true }
}

/**
 * Returns the step without taking it, so that the caller can start waiting for the load first.
 */
function historyStep(page: Page, kind: 'back' | 'forward' | 'reload'): () => void {
  if (kind === 'reload' && page.answersPost) {
    throw new BrowserServiceError(
      'FORM_SENT_AGAIN',
      'This page answers a form, and a reload would send the form again. Read the page first, then open its address instead.',
    )
  }
  if (kind === 'reload') return () => page.reload()
  if (kind === 'back' && page.canGoBack) return () => page.goBack()
  if (kind === 'forward' && page.canGoForward) return () => page.goForward()
  throw new BrowserServiceError('NO_HISTORY', `The active browser tab has no ${kind} entry.`)
}

const whereIs = ({ id, page }: Tab) => ({ tabId: id, url: page.url, title: page.title })

/** Returns how to find the element from now on. */
async function interact(
  tab: Tab,
  interaction: Interaction,
  target: BrowserTarget,
  value?: string,
): Promise<ElementLocator> {
  const { number, selector, signature, subject } = tab.resolveTarget(target)
  const script = interactionScript(interaction, { number, selector, signature, subject }, value)
  const answer = await tab.page.run(script, { gesture: true })
  const { ok, reason = 'interaction-failed', selector: found } = isRecord(answer) ? answer : {}
  // The script may name another selector than the one that was resolved, and that one then counts.
  // The signature stays the same, so a later probe still looks for the same element.
  if (ok === true) return { selector: typeof found === 'string' ? found : selector, signature }
  if (reason === 'stale') throw tab.staleTarget(target)
  throw new BrowserServiceError('INTERACTION_FAILED', `Browser interaction failed: ${reason}.`)
}

/** Between the focus and the key, the page may move the focus or make way for another. */
const stillFocused = (target: ElementLocator): string =>
  waitProbeScript({ kind: 'element', target, state: 'focused' })

async function screenshot(browser: TaskBrowser, tab: Tab): Promise<BrowserActionResult> {
  const picture = await browser.pane.capture(tab.view)
  // Covers a missing picture as well as one with no width or no height.
  if (!picture?.width || !picture.height) {
    throw new BrowserServiceError(
      'SCREENSHOT_UNAVAILABLE',
      'The page could not be captured — the window may be hidden or minimized. Use read or snapshot instead.',
    )
  }
  const { png, width, height } = picture
  const base64 = Buffer.from(png).toString('base64')
  return {
    kind: 'screenshot',
    tabId: tab.id,
    url: tab.page.url,
    mimeType: 'image/png',
    base64,
    width,
    height,
  }
}
