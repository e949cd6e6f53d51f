/*
 * Drives the task browser through the interface of one shared application, against a small web
 * server on the loopback address. The server starts listening once the application is up and
 * before the first test, which is when the origin becomes known. Each test then gets a new task
 * with its pane open and no page in it, while the window and the server carry over from test to
 * test. Tab titles tell which page has loaded, and a probe of one point in the window tells
 * whether the page is drawn there.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { afterAll, beforeEach, expect, test } from 'vitest'
import type { BrowserState } from '../../src/shared/browser.ts'
import { setWindowSize } from '../harness/page/interface.ts'
import { flawsOf } from '../harness/page/screen-checks.ts'
import { button, openNewTask, transcript, write } from '../harness/page/task-screen.ts'
import { call, say } from '../harness/provider/model-script.ts'
import type { ReadyOrvo } from '../harness/ready-orvo.ts'
import { shareOrvo } from '../harness/shared-orvo.ts'

/**
 * Every page is titled by its path and is one large link to "/pressed", and "/invoice" to "/file", which is a download.
 * "/hangs" never answers.
 */
const site = createServer(({ url = '' }, response) => {
  // Leaves the response open, so that the page goes on loading until somebody stops it.
  if (url === '/hangs') return
  if (url === '/file') response.setHeader('content-disposition', 'attachment')
  // The link fills the page, so a click at any point of it follows the link. Its text holds "rye"
  // three times, which the search test counts.
  const link = `<a href="${url === '/invoice' ? '/file' : '/pressed'}" style="position:fixed;inset:0">rye, rye and rye</a>`
  // Dropping the slash turns "/menu" into the title "menu", the name that activeTab waits for.
  response.setHeader('content-type', 'text/html').end(`<title>${url.slice(1)}</title>${link}`)
})
let origin: string
let threadId: string
let orvo: ReadyOrvo
let page: Page

shareOrvo(async shared => {
  orvo = shared.orvo
  page = shared.page
  // Port 0 lets the system pick a free one, which can be read only after "listening".
  await once(site.listen(0, '127.0.0.1'), 'listening')
  origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
})
afterAll(() => {
  site.close()
  // close() only stops new connections; a request to "/hangs" would stay open without this.
  site.closeAllConnections()
})
beforeEach(async () => {
  threadId = (await openNewTask(orvo)).threadId
  await button(page, 'Show browser').click()
  await button(page, 'Enter an address').waitFor()
})

const pane = () => page.getByRole('complementary', { name: 'Task browser' })
/**
 * Waits until the tab is both titled and selected, so it also serves as the wait for a page to
 * load.
 */
const activeTab = (name: string) => pane().getByRole('tab', { name, exact: true, selected: true }).waitFor()

/**
 * Types into whatever has the focus, so the address field must have it already.
 */
async function enter(address: string): Promise<void> {
  await page.keyboard.type(address)
  await page.keyboard.press('Enter')
}

async function open(path: string): Promise<void> {
  await page.keyboard.press('ControlOrMeta+l')
  await enter(`${origin}/${path}`)
}

/** The platform layer draws a view into an element of its own, beside the interface's body. */
const viewShows = () =>
  page.evaluate<boolean>(
    `document.elementsFromPoint(1000, 700).some(element => element.matches('html > :not(body)'))`,
  )

test('the person opens a page, uses it, goes back, finds in it and works with tabs', async () => {
  await page.keyboard.press('ControlOrMeta+l')
  await enter(`${new URL(origin).host}/menu`)
  await activeTab('menu')
  // The click below goes to a point of the window, not to an element, so the view has to be drawn
  // there first.
  await expect.poll(viewShows).toBe(true)
  await page.mouse.click(1000, 700)
  await activeTab('pressed')
  await button(page, 'Go back').click()
  await activeTab('menu')

  const matches = () => pane().getByRole('search').getByRole('status').textContent()
  await page.keyboard.press('ControlOrMeta+f')
  await page.keyboard.type('rye')
  await expect.poll(matches).toBe('1/3')
  // Steps backwards from the first match, which wraps round to the third.
  await page.keyboard.press('Shift+Enter')
  await expect.poll(matches).toBe('3/3')
  await page.keyboard.press('Escape')

  await button(page, 'New tab').click()
  await enter(`${origin}/prices`)
  await activeTab('prices')
  await pane().getByRole('tab', { name: 'prices' }).press('ArrowLeft')
  await activeTab('menu')
  expect(await flawsOf(page, { fixedNames: ['Browser address'] })).toEqual([])

  await button(page, 'Close menu').click()
  await button(page, 'Close prices').click()
  await button(page, 'Enter an address').waitFor()
  await expect.poll(viewShows).toBe(false)
})

test('the keyboard gets into the page when asked to, and an Enter that is held does nothing there', async () => {
  await open('menu')
  await expect.poll(viewShows).toBe(true)
  const placeholder = button(page, 'Web page')
  // Tabs until the placeholder has the focus. The limit of 20 keeps a missing stop from looping
  // for ever; the wait for focus below then fails instead.
  for (let stop = 0; stop < 20 && !(await placeholder.and(page.locator(':focus')).count()); stop++)
    await page.keyboard.press('Tab')
  // Held down, Enter must leave the focus on the placeholder. Only its release passes the keyboard
  // on, so that the same key press cannot also follow a link in the page.
  await page.keyboard.down('Enter')
  await placeholder.and(page.locator(':focus')).waitFor()
  await page.keyboard.up('Enter')
  await placeholder.and(page.locator(':not(:focus)')).waitFor()
  // The link is the only stop in the page, so one Tab reaches it.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await activeTab('pressed')
})

test('the page gives way to a dialog, and a task with a browser opens on it', async () => {
  await open('menu')
  await expect.poll(viewShows).toBe(true)
  await page.keyboard.press('ControlOrMeta+k')
  await expect.poll(viewShows).toBe(false)
  await page.keyboard.press('Escape')
  await expect.poll(viewShows).toBe(true)
  await button(page, 'Hide browser').click()
  await expect.poll(viewShows).toBe(false)
  // The pane was hidden just before, so a view that shows after the reload proves that the task
  // opened on its browser.
  await page.reload()
  await expect.poll(viewShows).toBe(true)
})

test('what is no web page is refused in plain words, and a page that hangs can be stopped', async () => {
  await button(page, 'Enter an address').click()
  await enter('file:///etc/passwd')
  await pane().getByRole('alert').getByText('That is not a web address.').waitFor()
  // The same download is refused in two wordings: here as an address that was entered, and below
  // as a link followed from "/invoice".
  await open('file')
  await pane().getByRole('alert').getByText('That address is a download').waitFor()
  await open('invoice')
  await activeTab('invoice')
  await expect.poll(viewShows).toBe(true)
  await page.mouse.click(1000, 700)
  await pane().getByRole('alert').getByText('This browser keeps no downloads.').waitFor()
  // The keyboard is in the page now, and the address bar can be reached from there.
  await open('hangs')
  await button(page, 'Stop loading').click()
  await button(page, 'Reload page').waitFor()
})

// Keep this test last: it leaves the shared window 900 wide, where the point (1000, 700) that
// other tests probe and click lies outside.
test('control goes to the person and back, and the pane opens when the agent asks for it', async () => {
  expect(await button(page, 'Take over').isDisabled()).toBe(true)
  await open('login')
  await activeTab('login')
  await button(page, 'Take over').click()
  await button(page, 'Let Orvo drive').click()
  await button(page, 'Take over').waitFor()

  // The scripted call has to name a tab that exists, and its id is known only at run time.
  const { activeTabId } = await orvo.query<BrowserState>('browser.state', { threadId })
  // Each list is one answer, taken in order. The last is looked for only after control has been
  // handed back.
  orvo.service.model(
    [call('request_browser_takeover', { reason: 'login', tab_id: activeTabId })],
    [say('Please sign in.')],
    [say('Flour is on its way.')],
  )
  // Hidden first, so that the pane can only be seen below if the agent's call has opened it.
  await button(page, 'Hide browser').click()
  await write(page, 'Order flour')
  await pane().getByText('Orvo is waiting for you to finish here').waitFor()
  expect(await flawsOf(page, { fixedNames: ['Browser address'] })).toEqual([])
  const needsPerson = page.getByRole('list', { name: 'Needs you' })
  await needsPerson.waitFor()

  await setWindowSize(page, 880, 600)
  // The request for the person has to outlast the reload, since it is answered only afterwards.
  await page.reload()
  await page.getByText('Widen the window to show the panel beside the chat.').waitFor()
  // On a screen that is itself so narrow, as an enlarged one, nobody can widen it.
  await setWindowSize(page, 900, 600, 900)
  await button(page, 'Hand back to Orvo').click()
  await button(page, 'Take over').waitFor()
  await transcript(page).getByText('Flour is on its way.').waitFor()
  await expect.poll(() => needsPerson.count()).toBe(0)
})
