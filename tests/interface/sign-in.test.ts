/*
 * Follows one person from signing out, through a link that expired, to signing in and out again,
 * in an Orvo of its own. The test plays the server's side through service, which decides how a
 * poll is answered, when the mail is opened and what allowance is left, and then waits for the
 * screen to follow.
 */
import { expect, onTestFinished, test } from 'vitest'
import { collectPageErrors, flawsOf } from '../harness/page/screen-checks.ts'
import { startReadyOrvo } from '../harness/ready-orvo.ts'

test('a person signs in by a link in their mail, after one that expired, and out again', async () => {
  const { page, service, mutate, end } = await startReadyOrvo()
  onTestFinished(end)
  await mutate('account.signOut')
  await page.reload()
  // Collecting starts after the sign-out and the reload, so the list covers what the page reports
  // from the sign-in form onwards.
  const errors = collectPageErrors(page)
  const field = page.getByRole('textbox', { name: 'Email address' })
  const send = page.getByRole('button', { name: 'Send link' })

  await field.fill('grace@example.')
  expect(await send.isDisabled()).toBe(true)
  await field.fill(' grace@example.com ')
  // The answer is prepared before Enter sends the form, so that the first poll already finds it.
  // The request made afterwards can then succeed.
  service.answerOnce('POST /api/auth/poll', response => response.end('{"state":"expired"}'))
  await field.press('Enter')
  await page.getByText('That link expired before it was opened.').waitFor()
  expect(await flawsOf(page)).toEqual([])

  await send.click()
  await page.getByRole('button', { name: 'Use a different address' }).click()
  expect(await field.inputValue()).toContain('grace@example.com')

  await send.click()
  const waiting = page.getByRole('status').getByText('A sign-in link is on its way to grace@example.com.')
  await waiting.waitFor()
  // Leaving the screen while a link is on its way must not give it up: the wait has to be there
  // again on return.
  await page.getByRole('button', { name: 'Settings' }).click()
  await waiting.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'New task' }).click()
  await waiting.waitFor()
  service.openMail()
  await waiting.waitFor({ state: 'detached' })
  await page.getByRole('heading', { name: 'Orvo account' }).waitFor({ state: 'detached' })

  await page.getByRole('button', { name: 'Connections' }).click()
  await page.getByText('$20.00 included left').waitFor()
  // The allowance changes in place on the service's side, so the page learns of it when Check
  // usage asks again.
  Object.assign(service.allowance, { remainingMicroUsd: 0, exhausted: true })
  await page.getByRole('button', { name: 'Check usage' }).click()
  await page.getByText('Included usage spent').waitFor()
  await page.getByRole('button', { name: 'Sign out' }).click()
  await field.waitFor()
  expect(errors).toEqual([])
})
