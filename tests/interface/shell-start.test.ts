/*
 * Launches a separate Orvo in both tests, because each needs an unusual state at launch: a first
 * run that is not over, or a daemon that exits at once. The end function goes to onTestFinished
 * straight after the start, so it is called also when a later expectation fails.
 */
import { cpSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { copyBuild } from '../harness/built-files.ts'
import { startOrvo } from '../harness/orvo.ts'
import { goTo, routeOf, untilReady } from '../harness/page/interface.ts'
import { flawsOf } from '../harness/page/screen-checks.ts'
import { startReadyOrvo } from '../harness/ready-orvo.ts'
import { tempFolder } from '../harness/temp-folder.ts'

test('before the first run is over, every address leads to it', async () => {
  const { page, end } = await startOrvo()
  onTestFinished(end)
  await expect.poll(() => routeOf(page)).toBe('/onboarding')
  await goTo(page, '/files')
  await expect.poll(() => routeOf(page)).toBe('/onboarding')
})

test('a link opens its screen though storage is empty, and Retry mends a daemon that did not start', async () => {
  const program = tempFolder()
  copyBuild(program, '1.0.0')
  const daemon = 'dist/agentd/index.js'
  // The entry is overwritten in the temporary copy, so the daemon exits with code 1 as soon as it
  // is launched. The built file in dist stays whole, and is copied back before Retry is pressed.
  writeFileSync(join(program, daemon), 'process.exit(1)')

  const { page, end } = await startReadyOrvo({ program, fixture: 'reply', args: ['orvo://nowhere'] })
  onTestFinished(end)
  await page.getByRole('heading', { name: 'Nothing lives here' }).waitFor()

  const banner = page.getByRole('alert').filter({ hasText: 'Orvo isn’t running.' })
  await banner.waitFor()
  expect(await flawsOf(page)).toEqual([])
  cpSync(daemon, join(program, daemon))
  await banner.getByRole('button', { name: 'Retry' }).click()
  await untilReady(page)
  await banner.waitFor({ state: 'detached' })
})
