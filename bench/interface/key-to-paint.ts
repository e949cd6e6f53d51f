import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { untilStill } from '../../tests/harness/page/interface.ts'

/** The milliseconds from a key press to the end of the first frame in which the condition holds. */
export async function keyToPaint(page: Page, key: string, condition: string): Promise<number> {
  await untilStill(page)
  // A key falls anywhere between two frames; without this it would always come right after one.
  await sleep(100 + Math.random() * 17)
  await page.evaluate(`void (globalThis.painted = new Promise(resolve => {
    addEventListener('keydown', function onKey({ key, timeStamp }) {
      if (key === 'Control' || key === 'Meta') return
      removeEventListener('keydown', onKey, true)
      const onFrame = () =>
        ${condition} ? scheduler.postTask(() => resolve(performance.now() - timeStamp), { priority: 'user-blocking' }) : requestAnimationFrame(onFrame)
      requestAnimationFrame(onFrame)
    }, true)
  }))`)
  await page.keyboard.press(key)
  return page.evaluate<number>('painted')
}

/** The least that a key can take: one letter into a text field that nothing listens to. */
export async function bareKey(page: Page): Promise<number> {
  await page.evaluate(`document.body.insertAdjacentHTML('beforeend', '<input id=bare style="position: fixed; top: 0">')
    bare.focus()`)
  const ms = await keyToPaint(page, 'n', `bare.value === 'n'`)
  await page.evaluate('bare.remove()')
  return ms
}
