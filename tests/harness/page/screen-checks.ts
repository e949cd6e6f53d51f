import axe, { type AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'
import { setTheme, setWindowSize } from './interface.ts'

/**
 * Collects uncaught errors and the console's errors, breaches of the content policy among them.
 * The list fills by itself: end a test with `expect(errors).toEqual([])`.
 */
export function collectPageErrors(page: Page): string[] {
  const errors: string[] = []
  page.on('pageerror', error => errors.push(error.message))
  page.on('console', message => {
    if (message.type() === 'error') errors.push(message.text())
  })
  return errors
}

/**
 * What is wrong with the screen as it stands: `expect(await flawsOf(page)).toEqual([])`. It looks for serious
 * violations of WCAG 2.1 AA in dark and in light, and for overflow in the smallest window. It leaves the page light,
 * at 1200 × 800. `fixedNames` are controls whose name is meant to differ from the text they show.
 */
export async function flawsOf(page: Page, { fixedNames = [] as string[] } = {}): Promise<string[]> {
  await setWindowSize(page, 880, 600)
  const flaws = await page.evaluate<string[]>(FIND_OVERFLOW)
  await setWindowSize(page, 1200, 800)
  for (const scheme of ['dark', 'light'] as const) {
    await setTheme(page, scheme)
    flaws.push(
      ...(await violationsOf(page, ['Search tasks', ...fixedNames])).map(
        violation => `${scheme}: ${violation}`,
      ),
    )
  }
  return flaws
}

async function violationsOf(page: Page, fixedNames: string[]): Promise<string[]> {
  if (!(await page.evaluate("'axe' in globalThis"))) await page.evaluate(axe.source)
  const options = {
    runOnly: ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa'],
    resultTypes: ['violations'],
  }
  // Over the dots, and in a fixed box, axe-core cannot tell the contrast: it would pass all of the sidebar unseen.
  // And what changes just then, such as a service that connects, would be measured in the middle of its fade.
  const plain = await page.addStyleTag({
    content: `[data-app-backdrop] { display: none } [data-slot=sidebar-container] { position: absolute }
      * { transition: none !important }`,
  })
  const { violations } = await page.evaluate<AxeResults>(`axe.run(${JSON.stringify(options)})`)
  await plain.evaluate(style => style.remove())
  const isMeant = (rule: string, html: string) =>
    rule === 'label-content-name-mismatch' && fixedNames.some(name => html.includes(`aria-label="${name}`))
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes
        .filter(({ html }) => !isMeant(id, html))
        .map(node => `${id} at ${node.html}\n${node.failureSummary}`),
    )
}

/** In the page: whether the window or a screen scrolls where it should not, and which controls are cut off where nothing scrolls to them. */
const FIND_OVERFLOW = `(() => {
  const root = document.documentElement
  const isCutOff = control => {
    const { left, right, width } = control.getBoundingClientRect()
    if (width <= 1 || control.closest('[inert]') || !control.checkVisibility({ visibilityProperty: true })) return false
    for (let box = control.parentElement; box; box = box.parentElement) {
      const { overflowX } = getComputedStyle(box)
      if (overflowX === 'auto' || overflowX === 'scroll') return false
      if (overflowX === 'visible' && box !== root) continue
      const edges = box.getBoundingClientRect()
      if (left < edges.left - 1 || right > edges.right + 1) return true
    }
    return false
  }
  const cutOff = [...document.querySelectorAll('button, a[href], input, textarea')].filter(isCutOff)
  const scrolls = root.scrollWidth > innerWidth || root.scrollHeight > innerHeight
  // A table or a code block may scroll sideways; a box as high as a screen does so only by accident.
  const scrollsSideways = box =>
    box.scrollWidth > box.clientWidth + 1 && box.clientHeight > 0.7 * innerHeight && box.clientHeight <= innerHeight &&
    getComputedStyle(box).overflowX === 'auto'
  const tooWide = [...document.body.querySelectorAll('*')].filter(scrollsSideways)
  return [
    ...(scrolls ? ['overflow: the window scrolls'] : []),
    ...tooWide.map(box => 'overflow: ' + box.cloneNode().outerHTML + ' scrolls sideways'),
    ...cutOff.map(control => 'overflow: "' + (control.ariaLabel ?? control.textContent) + '" is cut off'),
  ]
})()`
