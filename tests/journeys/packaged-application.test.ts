/**
 * A person's first day with Orvo, on the packaged build in a true window. Every key and every click goes through the
 * display; the test only looks at the page, to find things and to read them. Only the provider is a stand-in.
 */

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { serveWeb } from '../../src/platform/chromium/web.fixture.ts'
import { buildPackaged } from '../harness/built-files.ts'
import { ORDINARY_USER } from '../harness/ordinary-user.ts'
import { startOrvo } from '../harness/orvo.ts'
import { browserWithFlag, standInWorld } from '../harness/outside-world.ts'
import { startDisplay } from '../harness/page/display.ts'
import { collectPageErrors } from '../harness/page/screen-checks.ts'
import { button, messageField, transcript, userMessages } from '../harness/page/task-screen.ts'
import { startAccountService } from '../harness/provider/account-service.ts'
import { call, type Step, say } from '../harness/provider/model-script.ts'

/** For one step, on a machine that does other work besides. Rendering a document takes longest. */
const PATIENCE_MS = 120_000
/** The platform layer draws a web page into an element of its own, beside the interface's body. */
const WEB_VIEW = 'html > :not(head, body)'
const PATCH = '*** Begin Patch\n*** Update File: menu.txt\n@@\n-rye\n+spelt\n*** End Patch'
const GUARDIAN_ALLOWS = [say('{"riskLevel":"low","rationale":"A small edit.","outcome":"allow"}')]
const LETTER = {
  file_name: 'letter.docx',
  title: 'Spring at the bakery',
  blocks: [{ type: 'paragraph', text: 'The rye loaf stays on the menu.' }],
}

test.runIf(process.platform === 'linux')('a first day with Orvo', { timeout: 600_000 }, async () => {
  const world = standInWorld()
  const bakery = join(world.home, 'Bakery')
  const fileText = (name: string) => readFileSync(join(bakery, name), 'utf8')
  mkdirSync(bakery)
  writeFileSync(join(bakery, 'menu.txt'), 'rye\n')
  const mill = await startMillSite()
  const service = await startAccountService()
  onTestFinished(service.end)
  const display = await startDisplay()
  onTestFinished(display.end)
  const { click, type, press } = display
  const program = join(world.home, 'Orvo')
  buildPackaged(program)
  const env = {
    ...world.env,
    ...display.env,
    ORVO_E2E_WINDOW_MODE: '',
    ORVO_ACCOUNT_ORIGIN: service.origin,
    // The test looks at the page through a debug port, which a packaged build never opens by itself.
    ORVO_BROWSER: browserWithFlag(world.home, '--remote-debugging-port=0'),
  }

  async function launch() {
    const orvo = await startOrvo({ home: world.home, program, env, user: ORDINARY_USER })
    onTestFinished(orvo.end)
    orvo.page.setDefaultTimeout(PATIENCE_MS)
    return { orvo, page: orvo.page, errors: collectPageErrors(orvo.page) }
  }
  let { orvo, page, errors } = await launch()
  const panel = () => page.getByRole('region', { name: 'Task panel' })
  const browser = () => page.getByRole('complementary', { name: 'Task browser' })

  async function answered(text: string): Promise<void> {
    await transcript(page).getByText(text).waitFor()
    await page.getByPlaceholder('Send another message…').waitFor()
  }

  async function ask(text: string, ...steps: Step[]): Promise<void> {
    service.model(...steps)
    await click(messageField(page))
    await type(text)
    await button(page, 'Send message').and(page.locator(':enabled')).waitFor()
    await press('Return')
  }

  // The first run, in a window that has the keyboard and bears Orvo's name.
  await page.getByRole('heading', { name: 'Welcome to Orvo' }).waitFor()
  await expect.poll(display.activeTitle).toBe('Orvo')
  // The page fills it: above it the engine may show warnings of its own.
  await expect.poll(() => page.evaluate('innerHeight')).toBe(await display.activeHeight())
  await click(button(page, 'Start with Research'))

  // Ada signs in by the link in her mail.
  await click(page.getByRole('textbox', { name: 'Email address' }))
  await type('ada@example.com\n')
  await page.getByText('Check your email').waitFor()
  service.openMail()
  await page.getByText('Check your email').waitFor({ state: 'detached' })

  // She gives Orvo her folder, in a dialog that takes the keyboard and gives it back.
  await click(button(page, 'Choose a folder Orvo can work in'))
  const dialog = await orvo.pageAt('https://orvo/')
  await expect.poll(() => dialog.getByRole('textbox', { name: 'Path' }).inputValue()).not.toBe('')
  await expect.poll(display.activeTitle).toBe('Choose a workspace')
  await type(`${bakery}\n`)
  await page.getByText('Bakery').waitFor()
  await expect.poll(display.activeTitle).toBe('Orvo')

  // Orvo edits a file, which the guardian lets pass, and asks her before it runs a command.
  await ask(
    'spelt in place of rye',
    [call('apply_patch', { patch: PATCH })],
    GUARDIAN_ALLOWS,
    [call('shell_command', { cmd: 'cat menu.txt > window.txt' })],
    [say('Spelt is on the menu.')],
  )
  await page.getByText('Run this command?').waitFor()
  expect(fileText('menu.txt')).toBe('spelt\n')
  expect(() => fileText('window.txt')).toThrow('ENOENT')
  await click(button(page, 'Run'))
  await answered('Spelt is on the menu.')
  expect(fileText('window.txt')).toBe('spelt\n')

  // She thinks better of the edit.
  await click(panel().getByRole('button', { name: 'menu.txt' }))
  await click(button(page, 'Undo change'))
  await panel().getByText('Change undone').waitFor()
  expect(fileText('menu.txt')).toBe('rye\n')

  // A Word document, whose page shows beside the conversation.
  await ask('Write to our customers', [call('create_document', LETTER)], [say('The letter is ready.')])
  await answered('The letter is ready.')
  const letter = () => panel().getByRole('region', { name: 'letter.docx preview' }).getByRole('img').first()
  await expect.poll(() => isDrawn(letter())).toBe(true)

  // Orvo opens the mill's page in the task's browser, and Ada orders there herself.
  await ask(
    'Open the mill',
    [call('browser', { action: 'open', url: mill.address })],
    [say('Here is the mill.')],
  )
  await answered('Here is the mill.')
  await click(button(page, 'Show browser'))
  await browser().getByRole('tab', { name: 'The mill' }).waitFor()
  await click(button(page, 'Take over'))
  await button(page, 'Let Orvo drive').waitFor()
  await click(page.locator(WEB_VIEW))
  await type('flour\n')
  await expect.poll(() => mill.asked).toContain('/?order=flour')

  // She closes the window, which ends Orvo.
  expect(errors).toEqual([])
  await press('alt+F4')
  expect(await orvo.exited).toBe(0)

  // The next morning she is still signed in, and everything is where she left it.
  ;({ orvo, page, errors } = await launch())
  await messageField(page).waitFor()
  await click(button(page, 'Open Research: spelt in place of rye'))
  await answered('Here is the mill.')
  expect(await userMessages(page)).toHaveLength(3)
  await expect.poll(() => isDrawn(letter())).toBe(true)
  await click(panel().getByRole('tab', { name: 'Changes' }))
  await click(panel().getByRole('button', { name: 'menu.txt' }))
  await panel().getByText('Change undone').waitFor()
  await ask('Thank you', [say('You are welcome.')])
  await answered('You are welcome.')
  expect(JSON.stringify(service.asked.at(-1)?.messages)).toContain('Spelt is on the menu.')
  expect(errors).toEqual([])
})

const isDrawn = (image: Locator) => image.evaluate(({ naturalWidth }) => naturalWidth > 0)

/** One page, which is one large field for an order. */
async function startMillSite() {
  const asked: string[] = []
  const address = await serveWeb(({ url = '' }, response) => {
    asked.push(url)
    const form = '<form><input name="order" style="position:fixed;inset:0"></form>'
    response.setHeader('content-type', 'text/html').end(`<title>The mill</title>${form}`)
  })
  return { address, asked }
}
