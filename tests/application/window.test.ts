/*
 * Checks the limits that the application's window sets for its own page, on the assumption that
 * hostile code already runs in it. One Orvo serves the tests, since none of them needs a fresh
 * one, and their scripts run inside its page. A local server plays the foreign site and records
 * what it is asked for, so an empty record means that nothing got through. Pages that would open
 * in the person's browser end up in a list instead.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Orvo, startOrvo } from '../harness/orvo.ts'
import { standInWorld } from '../harness/outside-world.ts'
import { untilReady } from '../harness/page/interface.ts'
import { tempFolder } from '../harness/temp-folder.ts'

let orvo: Orvo
let page: Page
/**
 * The folder is tied to afterAll because the application that lives in it is shared by the tests.
 */
const { home, env, opened } = standInWorld({}, tempFolder(afterAll))
/** Addresses that a foreign site was asked for. */
const visits: string[] = []
/**
 * Known only once the server listens, as port 0 leaves the choice of the port to the system.
 */
let site: string

beforeAll(async () => {
  const server = createServer((request, response) => {
    visits.push(request.url ?? '')
    // If this page were ever loaded in a frame, it would try to lead the whole window away, and
    // the request for "/top" would be recorded.
    response.end('<script>top.location = "/top"</script>')
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  orvo = await startOrvo({ home, env })
  page = orvo.page
  await untilReady(page)
  // Vitest runs the function that beforeAll returns after the last test. Orvo ends before the
  // server it might still call.
  return async () => {
    await orvo.end()
    server.close()
  }
})

test('a page that has been taken over can go nowhere, and leads the person only to hosts we know', async () => {
  const click = (href: string, target = '') =>
    `Object.assign(document.createElement('a'), { href: '${href}', target: '${target}' }).click()`
  // Two of the addresses belong to known hosts and are to reach the person's browser. The one
  // ending in ".example" only begins like a known host, so a check of the beginning alone would
  // let it pass.
  const attempts = [
    "open('https://docs.anthropic.com/en?a=1')",
    `open('${site}/window')`,
    "open('file:///etc/passwd')",
    click(`${site}/blank`, '_blank'),
    click('https://console.anthropic.com.example/'),
    click('https://console.anthropic.com/keys'),
    `location.href = '${site}/here'`,
    `document.body.append(Object.assign(document.createElement('iframe'), { src: '${site}/frame' }))`,
  ]
  // Counts the lines that begin with the mark, and gives 0 when match finds none and returns null.
  const refusals = () => orvo.printed().match(/^\[security\]/gm)?.length ?? 0
  for (const attempt of attempts) {
    // The count is taken before each attempt, so that an earlier refusal cannot pass for this one.
    // Links to known hosts must raise it too: they open outside, while the page itself stays.
    const before = refusals()
    await page.evaluate(attempt)
    // The content policy refuses a foreign frame before we are asked.
    if (!attempt.includes('iframe')) await expect.poll(refusals, { message: attempt }).toBeGreaterThan(before)
  }
  await expect(page.goto(`${site}/goto`)).rejects.toThrow('ERR_ABORTED')
  await expect
    .poll(opened)
    .toEqual(['https://docs.anthropic.com/en?a=1', 'https://console.anthropic.com/keys'])
  // Checked after the attempts are over, the frame included, which had no refusal of its own to
  // wait for.
  expect(visits).toEqual([])
  expect(orvo.pages()).toHaveLength(1)
  expect(new URL(page.url()).origin).toBe('https://app')
})

test('a document that the interface gives to a frame shows there, without our bridge', async () => {
  await page.evaluate(`
    const srcdoc = '<p>Given</p>'
    document.body.append(Object.assign(document.createElement('iframe'), { srcdoc }))
  `)
  const frame = page.frameLocator('iframe[srcdoc]').getByText('Given')
  await frame.waitFor()
  // The expression runs in the frame of the element that was found, not in the main page, where
  // "api" does exist.
  expect(await frame.evaluate('typeof api')).toBe('undefined')
})

test('the page may hear the person, and neither read the clipboard nor anything else of the machine', async () => {
  const state = (name: string) =>
    page.evaluate(`navigator.permissions.query({ name: '${name}' }).then(({ state }) => state)`)
  const names = ['microphone', 'clipboard-read', 'camera', 'geolocation', 'notifications']
  // Promise.all keeps the order of the names, so the one "granted" belongs to the microphone.
  expect(await Promise.all(names.map(state))).toEqual(['granted', 'denied', 'denied', 'denied', 'denied'])
})
