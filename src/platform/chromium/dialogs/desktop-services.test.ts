/*
 * Tests dialogs, clipboard and notifications in a real browser. A test asks for a dialog, finds
 * its page by the text it shows, acts on it as a person would, and then checks what the promise
 * gives. Most tests share one `web`, one temporary home and one browser connection, so their order
 * matters: the first needs an engine that is not running yet, and a later dialog may start in the
 * folder where an earlier one ended.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { connectTo, openWindow, startWeb } from '../web.fixture.ts'
import { createWeb, type Web } from '../web.ts'
import { hiddenWeb } from '../web-options.fixture.ts'
import { createDesktopServices } from './desktop-services.ts'

/** Nobody may write into it, not even root. */
const CLOSED_FOLDER = process.platform === 'darwin' ? '/System' : '/proc/sys'

let home: string
let cache: string
let web: Web
let browser: Browser | undefined

/**
 * `more` is spread last, so it wins over the environment of the test process.
 */
const openWeb = (more: Record<string, string>) =>
  createWeb({
    ...hiddenWeb(join(home, 'root')),
    env: { ...process.env, ORVO_E2E_WINDOW_MODE: 'hidden', ...more },
    cache,
  })

beforeAll(() => {
  home = mkdtempSync(join(tmpdir(), 'orvo-dialogs-'))
  cache = join(home, '.cache')
  mkdirSync(join(home, 'Work/Deep'), { recursive: true })
  for (const name of ['a.txt', 'b.txt', '.hidden']) writeFileSync(join(home, 'Work', name), name)
  // Stubbed before `openWeb` copies `process.env`, so this process and the engine's environment
  // agree on the temporary home, which is also what `~` must lead to.
  vi.stubEnv('HOME', home)
  vi.stubEnv('TMPDIR', home)
  web = openWeb({ ORVO_E2E_DEBUG_PORT: '0' })
})
afterAll(async () => {
  vi.unstubAllEnvs()
  await browser?.close()
  await web?.engines.endAll()
  // Comes last, because the cache with the browser's profile lies in this folder.
  rmSync(home, { recursive: true, force: true })
})

/** The internal page that shows this text, as a person finds it. */
async function pageWith(text: string): Promise<Page> {
  // Looked up again at each call, as the profile does not exist before the first dialog opens.
  // Until then the name leads to a folder that is not there.
  const profile = () => readdirSync(cache).find(name => name.startsWith('dialogs-')) ?? 'not made yet'
  browser ??= await connectTo(() => join(cache, profile()))
  const found: Page[] = []
  await expect
    .poll(async () => {
      // Each attempt counts anew; otherwise a page found twice would count as two.
      found.length = 0
      for (const page of browser?.contexts().flatMap(context => context.pages()) ?? []) {
        // A page may close while it is searched. That counts as not showing the text.
        const shows = await page
          .getByText(text, { exact: true })
          .count()
          .catch(() => 0)
        if (page.url().startsWith('https://orvo/') && shows) found.push(page)
      }
      // Exactly one page must match, so each box needs a text that no other open page shows.
      return found.length
    })
    .toBe(1)
  return found[0] as Page
}

/**
 * Enter should answer 1, "Go on", and cancelling 0, "Quit".
 */
const box = { title: 'Trouble', detail: 'Why', buttons: ['Quit', 'Go on', 'Copy'], defaultId: 1, cancelId: 0 }

test('nothing can be copied or notified before a window was open', async () => {
  const { clipboard, notices } = createDesktopServices(web.engines)
  await expect(clipboard.writeText('x')).rejects.toMatchObject({ code: 'NO_ENGINE' })
  expect(notices.supported).toBe(false)
})

test('a message box is as high as its text', async () => {
  const { dialogs } = createDesktopServices(web.engines)
  // Not awaited yet: the promise settles only when the box is answered, which happens further
  // down.
  const answered = dialogs.message({ ...box, message: 'A short one' })
  // Without a display only the engine's first window can change its size.
  const page = await pageWith('A short one')
  // Zero means that the body fills the window exactly. It is polled because the window gets its
  // size only after the text has loaded.
  await expect.poll(() => page.evaluate('innerHeight - document.body.offsetHeight')).toBe(0)
  await page.keyboard.press('Escape')
  await answered
})

// Each row gives a name, what the person does, and the index of the button expected as the answer.
test.each([
  ['a pressed button', (page: Page) => page.getByRole('button', { name: 'Copy' }).click(), 2],
  ['Enter, the default', (page: Page) => page.keyboard.press('Enter'), 1],
  ['Escape', (page: Page) => page.keyboard.press('Escape'), 0],
  ['a closed window', (page: Page) => page.close(), 0],
])('a message box answers %s', async (name, act, answer) => {
  const { dialogs, clipboard } = createDesktopServices(web.engines)
  // The markup must appear literally: `pageWith` looks for this exact text and would not find it
  // if it were read as HTML.
  const message = `Told by ${name} <b>&amp;`
  const answered = dialogs.message({ ...box, message })
  let page = await pageWith(message)
  await act(page)
  expect(await answered).toBe(answer)

  // As recovery does it: copy, and show the same box again at once.
  await clipboard.writeText(`copied after ${name}`)
  // Neither 7 nor -1 is the index of a button. Escape must still give a valid answer, here 0.
  const again = dialogs.message({ ...box, message: `${message} again`, defaultId: 7, cancelId: -1 })
  page = await pageWith(`${message} again`)
  expect(await page.evaluate('navigator.clipboard.readText()')).toBe(`copied after ${name}`)
  await page.keyboard.press('Escape')
  expect(await again).toBe(0)
})

test('a box shows also after the person has closed the window that waited for it', async () => {
  const { dialogs } = createDesktopServices(web.engines)
  const first = dialogs.message({ ...box, message: 'The first' })
  const page = await pageWith('The first')
  await page.keyboard.press('Escape')
  await first
  // The first box is answered already, so closing its window changes no answer, but the second box
  // has to show without it.
  await page.close()
  const second = dialogs.message({ ...box, message: 'The second' })
  await (await pageWith('The second')).keyboard.press('Enter')
  expect(await second).toBe(1)
})

test('a box can be shown anew, in case it lies behind other windows, and still answers', async () => {
  const answered = createDesktopServices(web.engines).dialogs.message({ ...box, message: 'Unseen' })
  const hidden = await pageWith('Unseen')
  // The wait for the closing is set up before the reopening starts, so the event cannot be missed.
  // The promise from the first showing is then answered in the new window.
  await Promise.all([hidden.waitForEvent('close'), web.engines.reopenLoneDialog()])
  await (await pageWith('Unseen')).keyboard.press('Enter')
  expect(await answered).toBe(1)
})

test('files are chosen by clicking, a folder by its path, and both can be cancelled', async () => {
  const { dialogs } = createDesktopServices(web.engines)
  const files = dialogs.chooseFiles({ title: 'Attach files', button: 'Attach' })
  let page = await pageWith('Attach files')
  await page.getByRole('button', { name: 'Work' }).click()
  // Files whose names begin with a dot are not listed.
  expect(await page.getByText('.hidden').count()).toBe(0)
  // The confirming button counts the chosen files, so "Attach (2)" can be found only once both
  // clicks have taken effect.
  for (const name of ['b.txt', 'a.txt', 'Attach (2)']) await page.getByRole('button', { name }).click()
  // Sorted, because the order of the chosen files is not part of what is tested.
  expect((await files).sort()).toEqual([join(home, 'Work/a.txt'), join(home, 'Work/b.txt')])

  const folder = dialogs.chooseFolder({ title: 'Choose a folder', button: 'Choose' })
  // No click leads to "Work" this time: the dialog opens where the last one ended, so "Deep" is
  // listed at once.
  page = await pageWith('Choose a folder')
  const path = page.getByRole('textbox', { name: 'Path' })
  // Until the folder is listed its path replaces what was typed.
  await page.getByRole('button', { name: 'Deep' }).waitFor()
  // A path that does not exist leaves the dialog open with a message, and the test goes on in the
  // same window.
  await path.fill('/nowhere/at/all')
  await path.press('Enter')
  await page.getByText('There is no such folder.').waitFor()
  await page.getByRole('button', { name: 'New folder' }).click()
  await page.getByRole('textbox', { name: 'Name' }).fill('Made')
  await page.keyboard.press('Enter')
  // The new folder is opened as soon as it is made, hence the empty list.
  await page.getByText('This folder is empty.').waitFor()
  await path.focus()
  // What is typed takes the place of the folder's path.
  await page.keyboard.type('~/Work/Deep')
  await path.press('Enter')
  expect(await folder).toBe(join(home, 'Work/Deep'))
  expect(existsSync(join(home, 'Work/Made'))).toBe(true)

  // Both are open at the same time and must be answered apart: a cancelled folder gives null,
  // cancelled files an empty list.
  const cancelled = [
    dialogs.chooseFolder({ title: 'First', button: 'Choose' }),
    dialogs.chooseFiles({ title: 'Second', button: 'Choose' }),
  ]
  await (await pageWith('First')).getByRole('button', { name: 'Cancel' }).click()
  await (await pageWith('Second')).close()
  expect(await Promise.all(cancelled)).toEqual([null, []])
})

test('a folder is found with the arrow keys', async () => {
  const { dialogs } = createDesktopServices(web.engines)
  const folder = dialogs.chooseFolder({ title: 'Find a folder', button: 'Choose' })
  const page = await pageWith('Find a folder')
  // Matches only when the button of that name is also the element with the focus.
  const focused = (name: string) => page.getByRole('button', { name }).and(page.locator(':focus'))
  await page.getByRole('textbox', { name: 'Path' }).fill('~')
  await page.getByRole('button', { name: 'Work' }).waitFor()
  // How many rows come before "Work" is left open; the limit of 20 ends the loop if the focus
  // never gets there.
  for (let row = 0; row < 20 && !(await focused('Work').count()); row++)
    await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await focused('Deep').waitFor()
  // "Deep" is the first row, so one step up leads back to the path field, where Enter takes the
  // folder shown.
  await page.keyboard.press('ArrowUp')
  await page.getByRole('textbox', { name: 'Path' }).and(page.locator(':focus')).press('Enter')
  expect(await folder).toBe(join(home, 'Work'))
})

test('the keys of an input method leave a dialog alone while it composes a name', async () => {
  const { dialogs } = createDesktopServices(web.engines)
  const folder = dialogs.chooseFolder({ title: 'Compose a name', button: 'Choose' })
  const page = await pageWith('Compose a name')
  const path = page.getByRole('textbox', { name: 'Path' })
  await page.getByRole('button', { name: 'Work' }).waitFor()
  await path.fill('~/')
  const session = await page.context().newCDPSession(page)
  // Starts a composition of two characters that is not yet committed, with the cursor behind them.
  await session.send('Input.imeSetComposition', { text: 'うぉ', selectionStart: 2, selectionEnd: 2 })
  await page.keyboard.press('ArrowDown')
  // If this Escape reached the dialog, it would cancel and `folder` would be null. The inserted
  // text then replaces the composition, which makes the path `~/Work`.
  await page.keyboard.press('Escape')
  await page.keyboard.insertText('Work')
  await path.press('Enter')
  expect(await folder).toBe(join(home, 'Work'))
})

test('a saved file keeps to the folder shown and replaces another only when told to', async () => {
  const { dialogs } = createDesktopServices(web.engines)
  // The folders in the proposed name must be dropped. Of `letter.txt` the typed "a" then replaces
  // `letter`, which leaves `a.txt`.
  const saved = dialogs.saveFile({ title: 'Save a copy', button: 'Save', name: '../../etc/letter.txt' })
  const page = await pageWith('Save a copy')
  await page.getByRole('button', { name: 'Work' }).waitFor()
  // What is typed replaces the name without its ending.
  await page.keyboard.type('a')
  // The second click falls on "Deep", which lies there in "Work".
  await page.getByRole('button', { name: 'Work' }).dblclick()
  const path = page.getByRole('textbox', { name: 'Path' })
  // The path ends in `Work/a.txt` and not `Work/Deep/a.txt`, so the second click has opened
  // nothing.
  await expect.poll(() => path.inputValue()).toBe(join(home, 'Work/a.txt'))
  // The path of an existing folder opens that folder and keeps the file's name.
  await path.fill('~/Work/Deep')
  await path.press('Enter')
  await expect.poll(() => path.inputValue()).toBe(join(home, 'Work/Deep/a.txt'))
  await path.fill('~/Play/a.txt')
  await path.press('Enter')
  await page.getByText(`There is no folder “${join(home, 'Play')}”.`).waitFor()
  await path.fill(`${CLOSED_FOLDER}/a.txt`)
  await path.press('Enter')
  await page.getByText('Nothing can be saved in this folder.').waitFor()
  // This file was made in `beforeAll`, so saving has to ask first.
  await path.fill('~/Work/a.txt')
  await page.getByRole('button', { name: 'Save' }).click()
  // Looked for inside the question, since the file dialog has a "Cancel" of its own. It takes back
  // only the question: "Save" can be pressed again afterwards.
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Replace' }).click()
  expect(await saved).toBe(join(home, 'Work/a.txt'))
})

test('a page that hangs keeps nobody from copying', async () => {
  // A web of its own, so that the endless loop does not burden the one the other tests share.
  const own = startWeb()
  const { page } = await openWindow(own, { '/': '' })
  await page.load('app://app/')
  let hangs = true
  // The loop ends in a rejection, after 20 seconds at the latest. If `hangs` is still true after
  // the copying, the copy did not wait for it.
  page.run('while (true);', { timeoutMs: 20_000 }).catch(() => {
    hangs = false
  })
  await createDesktopServices(own.engines).clipboard.writeText('x')
  expect(hangs).toBe(true)
})

test('where no box can be seen, its text goes to standard error and all counts as cancelled', async () => {
  // Opened without the debug port that the shared `web` has.
  const { dialogs } = createDesktopServices(openWeb({}).engines)
  const written = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  // The answer is the given `cancelId`, 2, and not the usual 0 or the default 1.
  expect(await dialogs.message({ ...box, message: 'Nobody sees this', cancelId: 2 })).toBe(2)
  expect(written.mock.calls.join()).toContain('Nobody sees this\n\nWhy')
  written.mockRestore()
  expect(await dialogs.saveFile({ title: '', button: '', name: 'x' })).toBe(null)
})
