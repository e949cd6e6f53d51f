import { expect, onTestFinished, test } from 'vitest'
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
