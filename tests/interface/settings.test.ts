/*
 * Checks the settings page against what is really stored: by reading the settings back from the
 * app, by starting it again in the same home folder, and by making the settings file fail. A
 * helper starts an app for each test and opens the page at a fixed window size. The later tests
 * cover exporting and deleting the data, where a running task has to end first, and the moments at
 * which typed instructions are saved.
 */
import { readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { unzipSync } from 'fflate'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { BRAND } from '../../src/shared/brand.ts'
import type { IpcSettings } from '../../src/shared/settings/settings.ts'
import { successorIn } from '../harness/orvo.ts'
import { standInWorld } from '../harness/outside-world.ts'
import { goTo, routeOf, setWindowSize } from '../harness/page/interface.ts'
import { collectPageErrors, flawsOf } from '../harness/page/screen-checks.ts'
import { answerFileDialog, button } from '../harness/page/task-screen.ts'
import { pause, say } from '../harness/provider/model-script.ts'
import { type ReadyOptions, startReadyOrvo } from '../harness/ready-orvo.ts'
import { breakSettingsFile } from '../harness/stored-data.ts'

async function openSettings(options?: ReadyOptions) {
  const orvo = await startReadyOrvo(options)
  onTestFinished(orvo.end)
  // The height of 800 is what the banner's position is measured against in a later test.
  await setWindowSize(orvo.page, 1200, 800)
  await button(orvo.page, 'Settings').click()
  // The version appears once the page has its data, so the tests begin on a page that is ready.
  await orvo.page.getByText(/^Version \d/).waitFor()
  return orvo
}

const toggle = (page: Page, name: string) => page.getByRole('switch', { name })
const instructions = (page: Page) => page.getByRole('textbox', { name: 'Instructions' })

test('every setting is saved, and shows again after a relaunch', async () => {
  // Both launches use this home folder, so the second finds what the first has saved.
  const { home, env, opened } = standInWorld()
  const first = await openSettings({ home, env })
  const errors = collectPageErrors(first.page)
  expect(await flawsOf(first.page)).toEqual([])
  const saved = () => first.query<IpcSettings>('settings.get')

  // Each switch is flipped from its default: the first two go off, the sound goes on.
  for (const name of ['Apply edits without asking', 'Search the web', 'Notification sound']) {
    await toggle(first.page, name).click()
  }
  // One button from each group. Off silences both kinds of notification, Pro is stored together
  // with the effort xhigh, and Early is stored as the ring canary.
  for (const name of ['Pro', 'Off', 'Dark', 'Use accent preset 8', 'Early'])
    await button(first.page, name).click()
  await first.page.getByText(/^Version .* \(Early\)$/).waitFor()
  // The space in front and the line break at the end have to survive saving and the relaunch.
  await instructions(first.page).fill(' Reply in French.\n')
  await instructions(first.page).press('ControlOrMeta+Enter')
  await expect.poll(saved).toMatchObject({
    agent: { fileEdits: 'ask', webEnabledByDefault: false, instructions: ' Reply in French.\n' },
    model: { tier: 'pro', effort: 'xhigh' },
    notifications: { turnCompleted: false, approvalRequested: false, sound: true },
    updates: { ring: 'canary' },
  })

  // A drag is saved only when it ends.
  const strength = first.page.getByRole('slider', { name: 'Accent strength' })
  // Hovering puts the pointer on the middle of the slider, so pressing moves it to about 0.5.
  // Until the button comes up, the page shows the new value while the stored one stays at 0.2.
  await strength.hover()
  await first.page.mouse.down()
  await first.page.getByText('Balanced').waitFor()
  expect((await saved()).appearance.radiance).toBe(0.2)
  await first.page.mouse.up()
  // The middle is hit to within a pixel or so, hence the tolerance of 0.05.
  await expect.poll(async () => (await saved()).appearance.radiance).toBeCloseTo(0.5, 1)

  // Each step is saved, and the slider keeps the focus through it.
  const texture = first.page.getByRole('slider', { name: 'Background texture' })
  await texture.focus()
  // The slider starts at step 2. A slider that lost the focus after the first save would miss the
  // second key.
  for (const step of [1, 0]) {
    await first.page.keyboard.press('ArrowLeft')
    await expect.poll(async () => (await saved()).appearance.texture.step).toBe(step)
  }

  await button(first.page, 'Open').click()
  await expect.poll(opened).toEqual([BRAND.supportUrl])
  expect(errors).toEqual([])
  // The first app has to be gone before another starts on the same data.
  await first.quit()

  const { page } = await openSettings({ home, env })
  await expect
    .poll(() => page.getByRole('main').getByRole('button', { pressed: true }).allTextContents())
    .toEqual(['Pro', 'Off', 'Dark', '', 'Early'])
  expect(await button(page, 'Use accent preset 8').getAttribute('aria-pressed')).toBe('true')
  // With notifications off, the switch for the sound cannot be used, but it keeps its setting.
  expect(await page.getByRole('switch', { checked: true, disabled: true }).getAttribute('aria-label')).toBe(
    'Notification sound',
  )
  // The two switches turned off above, for edits and for the web.
  expect(await page.getByRole('switch', { checked: false }).count()).toBe(2)
  expect(await instructions(page).inputValue()).toBe(' Reply in French.\n')

  // Addresses the app no longer uses as such still lead to the section that now holds their
  // content.
  for (const [address, section] of [
    ['/customize/memories', 'memory'],
    ['/organization', 'settings'],
  ] as const) {
    await goTo(page, address)
    await expect.poll(() => routeOf(page)).toBe(`/customize/${section}`)
  }
})

test('a change that cannot be saved is taken back, but for a text, and said so in view', async () => {
  const { page, root } = await openSettings()
  const mend = breakSettingsFile(root)
  const banner = page.getByRole('alert').filter({ hasText: 'The last settings change could not be saved.' })

  await toggle(page, 'Search the web').click()
  // A banner without a box gets y = -1 and fails the check, so it counts only if it lies wholly
  // inside the window.
  const { y = -1, height = 0 } = (await banner.boundingBox()) ?? {}
  expect(y > 0 && y + height < 800).toBe(true)
  // The switch is back on: what could not be saved is not shown as if it were.
  expect(await toggle(page, 'Search the web').isChecked()).toBe(true)
  await instructions(page).fill('Be brief.')
  // Leaving the field starts the saving, which fails. A text took effort to write, so it stays in
  // the field, unlike the switch.
  await instructions(page).blur()
  await button(page, 'Lite').click()
  await banner.waitFor()
  expect(await instructions(page).inputValue()).toBe('Be brief.')

  mend()
  // The next change that is saved takes the banner away.
  await button(page, 'Lite').click()
  await banner.waitFor({ state: 'detached' })

  breakSettingsFile(root)
  await button(page, 'Off').click()
  await banner.waitFor()
  // The choice falls back to the one that was pressed before.
  expect(await button(page, 'Everything').getAttribute('aria-pressed')).toBe('true')
})

test('the data is exported, and deleting it all starts the first run again; a running task holds up both', async () => {
  const { home, env } = standInWorld()
  const orvo = await openSettings({ home, env })
  const { page } = orvo
  const answer = pause()
  // The answer is held back, so the task counts as running until it is released.
  orvo.service.model([answer.here, say('Forty-two.')])
  const task = await orvo.createTask()
  await orvo.send(task.id, 'How many?')

  await button(page, 'Export…').click()
  await page
    .getByRole('alert')
    .getByText('A task is running. Wait for it to finish, then export again.')
    .waitFor()
  await button(page, 'Delete…').click()
  const dialog = page.getByRole('dialog')
  const word = dialog.getByRole('textbox', { name: 'Type delete to confirm' })
  await dialog.getByText('Tasks, messages and history', { exact: true }).waitFor()
  // The word has to stand alone, but capitals and spaces around it are forgiven, as the next try
  // shows.
  await word.fill('delete it')
  expect(await button(page, 'Delete everything').isDisabled()).toBe(true)
  await word.fill(' Delete ')
  await button(page, 'Delete everything').click()
  await dialog.getByText('A task is running. Stop it first, then delete everything.').waitFor()
  expect(await flawsOf(page)).toEqual([])
  await button(page, 'Cancel').click()
  answer.release()
  // Export and deletion are refused while the task runs, so the test waits until it has come to
  // rest.
  await orvo.settled(task.id)

  // A link that leads out of the workspace is not followed. The export goes through without it and
  // reports one file as not included.
  symlinkSync(home, join(orvo.root, 'workspace/link'))
  await button(page, 'Export…').click()
  await answerFileDialog(orvo, join(home, 'all.zip'))
  const exported = /^Exported \d+ files · .+B\. 1 file could not be included: see manifest\.json in it\.$/
  await page.getByText(exported).waitFor()
  const archive = unzipSync(readFileSync(join(home, 'all.zip')))
  // The archive is unpacked into a map from path to bytes. Joining the contents finds the answer
  // without fixing which file holds it.
  expect(Buffer.concat(Object.values(archive)).toString()).toContain('Forty-two.')

  await button(page, 'Delete…').click()
  expect(await word.inputValue()).toBe('')
  await word.fill('delete')
  // The window may be gone before the click has ended.
  await button(page, 'Delete everything')
    .click()
    .catch(() => {})
  // Deleting ends the app itself, and with exit code 0. Another app takes over in the same home,
  // which the next line finds.
  expect(await orvo.exited).toBe(0)
  const successor = await successorIn(home)
  onTestFinished(successor.end)
  // The welcome's button is there again, so nothing of the earlier setup was carried over.
  await button(successor.page, 'Start with Research').click()
  // The stand-in service does not close accounts.
  await button(successor.page, 'Settings').click()
  await successor.page.getByText('Closing your Orvo account is still waiting on a connection').waitFor()
})

test('instructions are saved in a pause of typing, by a click elsewhere, which counts too, and when a shortcut changes the screen', async () => {
  const orvo = await openSettings()
  const stored = async () => (await orvo.query<IpcSettings>('settings.get')).agent.instructions
  await instructions(orvo.page).fill('Be')
  // The field is left when the pointer goes down, and the switch is pressed when it comes up.
  await toggle(orvo.page, 'Search the web').click()
  // Both changes are looked for in one record: saving the text must not swallow the click, nor the
  // click the text.
  await expect
    .poll(() => orvo.query('settings.get'))
    .toMatchObject({ agent: { instructions: 'Be', webEnabledByDefault: false } })
  // The field is not left after this, so it is the pause in typing that saves.
  await instructions(orvo.page).fill('Be brief.')
  await expect.poll(stored).toBe('Be brief.')
  await orvo.page.keyboard.type(' Be kind.')
  // Pressed right after the typing, without waiting for the pause. The last words must be saved
  // although their field disappears with the screen.
  await orvo.page.keyboard.press('ControlOrMeta+n')
  await expect.poll(() => routeOf(orvo.page)).toBe('/')
  await expect.poll(stored).toBe('Be brief. Be kind.')
})
