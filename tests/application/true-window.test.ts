import { expect, onTestFinished, test } from 'vitest'
import { asPerson, openWindow, startWeb } from '../../src/platform/chromium/web.fixture.ts'
import { startOrvo } from '../harness/orvo.ts'
import { startDisplay } from '../harness/page/display.ts'
import { untilReady } from '../harness/page/interface.ts'

test.runIf(process.platform === 'linux')('closing the window on a real display ends Orvo', async () => {
  const display = await startDisplay()
  onTestFinished(display.end)
  const orvo = await startOrvo({ env: { ...display.env, ORVO_E2E_WINDOW_MODE: '' } })
  onTestFinished(orvo.end)
  await untilReady(orvo.page)
  await orvo.page.close({ runBeforeUnload: true })
  expect(await orvo.exited).toBe(0)
})

test.runIf(process.platform === 'linux')(
  'a window that fills the screen can be hidden, and comes back',
  async () => {
    const display = await startDisplay()
    onTestFinished(display.end)
    const web = startWeb({ env: { ...process.env, ...display.env, ORVO_E2E_DEBUG_PORT: '0' } })
    const window = await openWindow(web, { '/': '<p>' })
    window.show()
    const person = await asPerson(web)
    const session = await person.context().newCDPSession(person)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'fullscreen' } })
    await expect.poll(() => window.fullScreen).toBe(true)

    const state = async () => (await session.send('Browser.getWindowForTarget')).bounds.windowState
    window.hide()
    await expect.poll(state).toBe('minimized')
    window.show()
    await expect.poll(state).toBe('normal')
  },
)
