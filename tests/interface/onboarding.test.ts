import { expect, onTestFinished, test } from 'vitest'
import type { IpcSettings } from '../../src/shared/settings/settings.ts'
import { startOrvo } from '../harness/orvo.ts'
import { goTo, routeOf } from '../harness/page/interface.ts'
import { collectPageErrors, flawsOf } from '../harness/page/screen-checks.ts'
import { button, messageField, transcript } from '../harness/page/task-screen.ts'
import { callProcedure } from '../harness/procedures.ts'
import { startAccountService } from '../harness/provider/account-service.ts'
import { say } from '../harness/provider/model-script.ts'
import { breakSettingsFile } from '../harness/stored-data.ts'

async function startFirstRun(env?: Record<string, string>) {
  const orvo = await startOrvo({ env })
  // Registered before the wait, so the app is ended even if the welcome never shows.
  onTestFinished(orvo.end)
  await orvo.page.getByRole('heading', { name: 'Welcome to Orvo' }).waitFor()
  return orvo
}

test('a new person gets from the first start to a finished task', async () => {
  // Must run before the app, which is told the service's address through its environment.
  const service = await startAccountService()
  onTestFinished(service.end)
  const { page } = await startFirstRun({ ORVO_ACCOUNT_ORIGIN: service.origin })
  const errors = collectPageErrors(page)
  expect(await flawsOf(page)).toEqual([])

  // Tab enters the list of starting points and ArrowDown moves to Inbox. The button's label
  // follows the choice, so waiting for it confirms the move.
  for (const key of ['Tab', 'ArrowDown']) await page.keyboard.press(key)
  await button(page, 'Start with Inbox').waitFor()
  for (const key of ['Tab', 'Enter']) await page.keyboard.press(key)
  // The chosen starting point has put its opening words into the composer. They are sent as they
  // stand once the sign-in is done.
  await expect
    .poll(() => messageField(page).inputValue())
    .toBe('Help me triage what needs attention in my connected apps: ')
  expect(await page.getByRole('combobox', { name: 'Starting point' }).textContent()).toContain('Inbox')
  // The end of the onboarding is saved, not just shown, so the welcome will not come again.
  expect(
    (await callProcedure<IpcSettings>(page, 'query', 'settings.get')).onboardingCompletedAt,
  ).not.toBeNull()

  await page.getByRole('textbox', { name: 'Email address' }).fill('ada@example.com')
  await button(page, 'Send link').click()
  await page.getByText('Check your email').waitFor()
  // Stands for opening the link in the mail. The page has to notice the sign-in by itself.
  service.openMail()
  await page.getByText('Check your email').waitFor({ state: 'detached' })
  service.model([say('Nothing needs you today.')])
  await button(page, 'Send message').click()
  await transcript(page).getByText('Nothing needs you today.').waitFor()
  expect(errors).toEqual([])
})

test('settings that cannot be written are told, and keep nobody out', async () => {
  const { page, root } = await startFirstRun()
  // Broken after the welcome is up, so that saving its end is the step that fails.
  breakSettingsFile(root)
  await button(page, 'Start with Research').click()
  await page.getByRole('alert').getByText('Onboarding could not be finished.').waitFor()
  await button(page, 'Continue anyway').click()
  await messageField(page).waitFor()
  // Although the end could not be saved, an address from the onboarding leads to the start screen
  // and not back into the welcome.
  await goTo(page, '/onboarding/an-old-step')
  await expect.poll(() => routeOf(page)).toBe('/')
})

test('the screen gives way when the settings turn out to know the person', async () => {
  const { page } = await startFirstRun()
  // Changes the settings behind the screen's back. Nobody presses a button, so the screen has to
  // follow the new value itself.
  await callProcedure(page, 'mutation', 'settings.update', { onboardingCompletedAt: 1 })
  // Reading the value waits for the field to appear, which is the proof that the welcome has gone.
  expect(await messageField(page).inputValue()).toBe('')
})
