/*
 * Starts Orvo with a real window on a Linux display and checks that closing that window ends the
 * process with code 0.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startDisplay } from './harness/display.ts'
import { untilReady } from './harness/interface.ts'
import { startOrvo } from './harness/orvo.ts'

test.runIf(process.platform === 'linux')('closing the window on a real display ends Orvo', async () => {
  const display = await startDisplay()
  onTestFinished(display.end)
  const orvo = await startOrvo({ env: { ...display.env, ORVO_E2E_WINDOW_MODE: '' } })
  onTestFinished(orvo.end)
  await untilReady(orvo.page)
  // With `runBeforeUnload` the page closes as a window would, running its unload handlers.
  await orvo.page.close({ runBeforeUnload: true })
  expect(await orvo.exited).toBe(0)
})
