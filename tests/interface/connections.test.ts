import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { raw, startProvider } from '../../src/main/connectors/cloud/provider.fixture.ts'
import { CONNECTOR_ORIGINS, PROVIDER_ORIGIN, TRANSCRIPTION_ORIGIN } from '../../src/shared/brand.ts'
import { standInWorld } from '../harness/outside-world.ts'
import { collectPageErrors, flawsOf } from '../harness/page/screen-checks.ts'
import { button } from '../harness/page/task-screen.ts'
import { json } from '../harness/provider/account-service.ts'
import { type ReadyOptions, startReadyOrvo } from '../harness/ready-orvo.ts'

/**
 * 20 characters long: the prefix of 3 and 17 times 'k'.
 */
const KEY = `sk-${'k'.repeat(17)}`

async function openConnections(options: ReadyOptions) {
  const orvo = await startReadyOrvo(options)
  onTestFinished(orvo.end)
  await button(orvo.page, 'Connections').click()
  // Without `exact`, the name 'GitHub' would also match a region called 'GitHub connector'.
  const row = (name: string) => orvo.page.getByRole('region', { name, exact: true })
  return { ...orvo, row }
}

/**
 * Matching is exact because names contain one another: 'Connect' is also found in 'Disconnect',
 * and 'Connected' below in 'Connected · not tested'.
 */
const press = (row: Locator, name: string) => row.getByRole('button', { name, exact: true }).click()
const shows = (row: Locator, text: string) => row.getByText(text, { exact: true }).waitFor()

test('without an account service, keys are sealed, tested and removed, and a wrong one is called wrong', async () => {
  // One body serves different providers; its `login` is the name the GitHub row shows later as
  // 'Connected · ada'.
  const works = json({ data: [], login: 'ada' })
  const rejects = raw(401, '{}')
  const blocked = raw(403, '<html><h1>Blocked by your company</h1></html>')
  // In order: two tests of the first Anthropic key (403, then 401), the test of its replacement,
  // the voice key's test, and two attempts to connect GitHub. Saving the Anthropic or voice key
  // takes no answer from this list.
  const outside = await startProvider(blocked, rejects, works, rejects, rejects, works)
  const origins = [PROVIDER_ORIGIN, TRANSCRIPTION_ORIGIN, CONNECTOR_ORIGINS.github]
  // All three origins lead to the same server, which is why a single list of answers covers every
  // row.
  const { home, env } = standInWorld(Object.fromEntries(origins.map(origin => [origin, outside.origin])))
  const { page, row, root } = await openConnections({ home, env, fixture: 'reply' })
  const errors = collectPageErrors(page)
  await shows(row('Slack'), 'This build has no Orvo account service.')

  const model = row('Anthropic')
  const field = model.getByLabel('Anthropic API key')
  // Without its first character the key has 19 characters and no longer starts with 'sk-';
  // "Connect" has to stay disabled.
  await field.fill(`  ${KEY.slice(1)}  `)
  await model.getByText('Connect enables once the whole key is pasted').waitFor()
  expect(await model.getByRole('button', { name: 'Connect' }).isDisabled()).toBe(true)
  await field.fill(`  ${KEY}  `)
  await field.press('Enter')
  await shows(model, 'Connected · not tested')
  await press(model, 'Test connection')
  await model.getByRole('alert').getByText('The key could not be checked with Anthropic.').waitFor()
  // A 403 page from something in between says nothing about the key, so the state stays 'not
  // tested'. Only the 401 that follows marks it as rejected.
  await shows(model, 'Connected · not tested')
  await press(model, 'Test connection')
  await model.getByRole('alert').getByText('Anthropic rejected that key.').waitFor()
  await shows(model, 'Key rejected')
  // Looks through all header values, so the check does not depend on which header carries the key.
  expect(Object.values(outside.seen[0]?.headers ?? {})).toContainEqual(expect.stringContaining(KEY))
  expect(await flawsOf(page)).toEqual([])

  // The replacement begins with the old key, so the search for `KEY` below would find either of
  // them in the page, the field or the secrets file.
  await field.fill(`${KEY}2`)
  await press(model, 'Connect')
  await model.getByRole('alert').waitFor({ state: 'detached' })
  await press(model, 'Test connection')
  await shows(model, 'Connected')
  for (const text of [
    await page.content(),
    await field.inputValue(),
    readFileSync(join(root, 'secrets.json'), 'utf8'),
  ]) {
    expect(text).not.toContain(KEY)
  }
  await press(model, 'Remove')
  await shows(model, 'Not connected')

  const voice = row('Voice input')
  await voice.getByLabel('OpenAI API key').fill(KEY)
  await press(voice, 'Connect')
  await press(voice, 'Test connection')
  await shows(voice, 'The OpenAI API key was rejected. Replace it in Settings.')

  const github = row('GitHub connector')
  await github.getByLabel('GitHub token').fill(KEY)
  await press(github, 'Connect')
  await github.getByRole('alert').getByText('GitHub rejected that token.').waitFor()
  // The token is not filled in again: the field has kept it after the rejection.
  await press(github, 'Connect')
  await shows(github, 'Connected · ada')
  await press(github, 'Remove')
  await shows(github, 'Not connected')
  expect(errors).toEqual([])
})

test('a service is connected through the browser, and the account says what stands in the way', async () => {
  // Three saves of the token follow: the first is rejected, the second is accepted but fails at
  // the disconnect, and the third goes through.
  const github = await startProvider(raw(401, '{}'), { login: 'ada' }, { login: 'ada' })
  const { home, env, opened } = standInWorld({ [CONNECTOR_ORIGINS.github]: github.origin })
  const { page, row, service } = await openConnections({ home, env })
  const slack = row('Slack')

  service.consent('github', 'octo')
  await press(slack, 'Connect Slack')
  await shows(slack, 'Finish connecting in your browser — this updates by itself.')
  await expect.poll(opened).toEqual(['https://connect.nango.dev/?for=slack'])
  // Consent is given after the browser was opened and without another press in the row, so
  // 'Connected · Acme' further down shows that the row updates by itself.
  service.consent('slack', 'Acme')
  await press(row('GitHub'), 'Use a local token instead')
  await row('GitHub').getByLabel('GitHub token').fill(KEY)
  await press(row('GitHub'), 'Save token')
  await row('GitHub').getByRole('alert').getByText('GitHub rejected that token.').waitFor()
  // A rejected token must leave the existing connection as it was.
  await shows(row('GitHub'), 'Connected · octo')
  // Breaks the connection of a single request. The token is already stored when the disconnect
  // fails, which is the half-done state the alert has to name; saving again completes it.
  service.answerOnce('POST /api/connect/disconnect', response => response.destroy())
  await press(row('GitHub'), 'Save token')
  await row('GitHub').getByRole('alert').getByText('The token was stored, but').waitFor()
  await press(row('GitHub'), 'Save token')
  await shows(row('GitHub'), 'Connected · local token · ada')
  expect(await flawsOf(page)).toEqual([])
  await shows(slack, 'Connected · Acme')
  await press(slack, 'Disconnect')
  await shows(slack, 'Not connected')

  service.answerOnce('POST /api/connect/session', response => response.destroy())
  await press(slack, 'Connect Slack')
  await shows(slack, 'The account service could not be reached.')

  service.allowance.exhausted = true
  await button(page, 'Check usage').click()
  await page.getByText('Included usage spent').waitFor()
  await button(page, 'Sign out').click()
  await page.getByRole('textbox', { name: 'Email address' }).fill('ada@example.com')
  await press(slack, 'Connect Slack')
  await shows(slack, 'Sign in to your Orvo account first.')
  // Has to be set before "Send link", so that the poll that follows finds the expired answer.
  service.answerOnce('POST /api/auth/poll', json({ state: 'expired' }))
  await button(page, 'Send link').click()
  await page.getByText('That link expired before it was opened. Send another.').waitFor()
})
