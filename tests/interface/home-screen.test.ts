/*
 * Drives the start screen of a running Orvo in a real page, from typing a first message to the
 * conversation that grows out of it. One app and one page serve the tests in turn, so the state
 * left by one is reset before the next: the hook returns to the start screen and begins a new
 * task. A test scripts the model's answer first, then sends, and afterwards looks at the page, at
 * the stored task or at the requests that reached the model service. Several tests hold something
 * up, such as a script file, a process or an answer, to look at the moment in between.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { ConversationSummary } from '../../src/shared/tasks/tasks.ts'
import { goTo, routeOf } from '../harness/page/interface.ts'
import { flawsOf } from '../harness/page/screen-checks.ts'
import {
  answerFileDialog,
  button,
  dropFiles,
  messageField,
  transcript,
  userMessages,
  write,
} from '../harness/page/task-screen.ts'
import { pause, say } from '../harness/provider/model-script.ts'
import type { ReadyOrvo } from '../harness/ready-orvo.ts'
import { shareOrvo } from '../harness/shared-orvo.ts'

const CHOOSE_FOLDER = 'Choose a folder Orvo can work in'
/**
 * Filled by the callback below, so these two can be used inside hooks and tests, but not while the
 * module is being evaluated.
 */
let orvo: ReadyOrvo
let page: Page

shareOrvo(shared => {
  orvo = shared.orvo
  page = shared.page
})
beforeEach(async () => {
  await goTo(page, '/')
  await page.getByRole('heading', { name: 'Give Orvo an outcome' }).waitFor()
  // Going to the start screen is not enough, because a draft survives leaving it, as a later test
  // shows. New task is what drops the draft.
  await button(page, 'New task').click()
  await expect.poll(fieldText).toBe('')
})

/**
 * Passed to expect.poll as a function, so that the field is read afresh on each try.
 */
const fieldText = () => messageField(page).inputValue()

/**
 * Picks an option in one of the composer's lists. The option is looked up in the whole page, so
 * the list meant must be the one that is open.
 */
async function choose(select: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: select }).click()
  await page.getByRole('option', { name: option }).click()
  // The focus returns there, and would close a list that is opened before.
  await messageField(page).and(page.locator(':focus')).waitFor()
}

/**
 * Reads the task as the app stores it, not as the page shows it. The id is the last part of the
 * route, as in /conversation/abc, so the transcript has to be there before the route is read.
 */
async function shownTask(): Promise<ConversationSummary> {
  await transcript(page).waitFor()
  return orvo.query('conversations.get', { conversationId: routeOf(page).split('/').at(-1) })
}

/**
 * Writes a file into the workspace and returns its path, ready for a drop or a file dialog. A file
 * of the same name is overwritten, which lets two tests use prices.txt.
 */
function file(name: string, content: string | Buffer = 'Rye'): string {
  writeFileSync(join(orvo.workspace, name), content)
  return join(orvo.workspace, name)
}

test('a slash lists the starters, which are chosen by keyboard and stay away once dismissed', async () => {
  const starters = page.getByRole('listbox', { name: 'Starters' }).getByRole('option')
  await page.keyboard.type('/')
  // count() reads once and does not wait, so the list has to be open as soon as the key press is
  // handled.
  expect(await starters.count()).toBe(6)
  expect(await flawsOf(page, { fixedNames: ['Choose a folder'] })).toEqual([])
  await page.keyboard.press('Escape')
  // The field now holds "/m". A list that merely closed on Escape would open again at this key.
  await page.keyboard.type('m')
  expect(await starters.count()).toBe(0)
  // Once the field has been cleared, a new slash opens the list again.
  await messageField(page).clear()
  await page.keyboard.type('/')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  // The chosen starter ends in "of " and the caret stands behind it, so the typed word completes
  // the sentence.
  await page.keyboard.type('flour')
  expect(await fieldText()).toBe('Make me a spreadsheet of flour')
})

test('a task starts with all that was chosen, and its first message is sent once', async () => {
  await choose('Starting point', 'Build')
  // The title expected below, "Build: the menu", is this text with the starting point in front,
  // cut before the first full stop.
  await page.keyboard.type('the menu. Be brief.')
  const advice = page.getByText('To work on your files, Orvo needs a folder.')
  await advice.waitFor()
  await choose('Model tier', 'Lite')
  await button(page, CHOOSE_FOLDER).click()
  await answerFileDialog(orvo, orvo.workspace)
  // The advice goes away by itself once a folder has been chosen.
  await advice.waitFor({ state: 'detached' })
  // Changes the starting point after the text was written. The task gets the inbox profile, while
  // the words from Build stay and make the title.
  await choose('Starting point', 'Inbox')
  await button(page, 'Options').click()
  // One click leaves webEnabled false in the stored task, so the item is checked to begin with.
  await page.getByRole('menuitemcheckbox', { name: 'Search the web' }).click()
  await page.getByRole('menuitem', { name: 'Add files…' }).click()
  await answerFileDialog(orvo, file('notes.txt', 'Rhubarb is in season.'))
  await button(page, 'Remove notes.txt').waitFor()
  // The answer is scripted before the message goes out, because the model is asked as soon as the
  // task starts.
  orvo.service.model([say('Here is the menu.')])
  await messageField(page).press('Enter')
  // A second Enter straight after the first, as from an impatient hand. It must not send the
  // message again.
  await page.keyboard.press('Enter')

  await transcript(page).getByText('Here is the menu.').waitFor()
  expect(await shownTask()).toMatchObject({
    title: 'Build: the menu',
    assistantProfile: 'inbox',
    modelTier: 'lite',
    webEnabled: false,
    workspacePath: orvo.workspace,
    mission: null,
  })
  expect(JSON.stringify(orvo.service.asked)).toContain('Rhubarb is in season.')
  // After a reload the page has to rebuild the conversation from what was stored. That shows a
  // doubled message, and also one that would be sent again on loading.
  await page.reload()
  await transcript(page).getByText('Here is the menu.').waitFor()
  expect(await userMessages(page)).toHaveLength(1)
  // Going back in the history must not bring the sent text back as a draft.
  await page.goBack()
  await page.getByRole('heading', { name: 'Give Orvo an outcome' }).waitFor()
  expect(await fieldText()).toBe('')
})

test('nothing is sent while a dropped file is on its way', async () => {
  await page.keyboard.type('Read the prices')
  // As slow as a network drive.
  process.kill(orvo.pid, 'SIGSTOP')
  // The app's process stands still from here on, while the page goes on answering. That keeps the
  // file in the state of being added for as long as the checks take.
  try {
    await dropFiles(page, [file('prices.txt', 'Rye costs 5.50.')])
    await page.getByText('Adding 1 file…').waitFor()
    // Enter is tried as well as the button, since a disabled button alone would not prove that the
    // keyboard is held back.
    await messageField(page).press('Enter')
    expect(await button(page, 'Send message').isDisabled()).toBe(true)
  } finally {
    // Runs also when a check above fails. A process left standing would hang the tests after this
    // one, which use the same app.
    process.kill(orvo.pid, 'SIGCONT')
  }
  await button(page, 'Remove prices.txt').waitFor()
  // The Enter pressed during the wait has not been kept for later either: the text is still here
  // and needs another Enter.
  expect(await fieldText()).toBe('Read the prices')
  orvo.service.model([say('Rye is dear.')])
  await messageField(page).press('Enter')
  await transcript(page).getByText('Rye is dear.').waitFor()
  // The last request must contain the file's words, not just its name.
  expect(JSON.stringify(orvo.service.asked.at(-1))).toContain('Rye costs 5.50.')
})

// The first row leaves the new conversation for another screen. The second opens the conversation
// itself from the sidebar, where it is listed under its first message.
test.each([
  ['Bake at once', 'Library'],
  ['Bake it now', 'Bake it now'],
])(
  'the first message "%s" is sent also when the person opens "%s" before the conversation has loaded',
  async (text, opened) => {
    // A gate in the middle of the loading: the route handler stops at here(), the test waits for
    // reached, and release() lets the script through.
    const loading = pause()
    await page.route(/conversation-screen.*js/, async route => {
      await loading.here()
      await route.continue()
    })
    // A script the page has already loaded would not be requested again, so the page is loaded
    // anew with the route in place.
    await page.reload()
    orvo.service.model([say('Baked.')])
    await messageField(page).fill(text)
    await messageField(page).press('Enter')
    await loading.reached
    // The task is already listed while the code of its screen is still held back, so a person can
    // click elsewhere at this point.
    await page.getByRole('navigation').getByText(text).waitFor()
    await page.getByRole('navigation').getByText(opened, { exact: true }).click()
    loading.release()
    // Polls until the newest request carries the text. The optional chaining covers the time when
    // no request has been made.
    await expect.poll(() => JSON.stringify(orvo.service.asked.at(-1)?.messages)).toContain(text)
    await page.unroute(/conversation-screen/)
    // Sending must not pull the person back: whoever went to the Library is still there, and the
    // other row is not.
    expect(routeOf(page).startsWith('/files')).toBe(opened === 'Library')
  },
)

test('what was written for a new task stays until it is sent or begun afresh, and a prompt goes in front', async () => {
  const choosePrompt = async (typed: string, option: string) => {
    await page.keyboard.press('ControlOrMeta+k')
    await page.getByRole('combobox', { name: 'Search tasks' }).fill(typed)
    await page.getByRole('option', { name: option }).click()
    // Until the dialog is gone, keys would go to its search field and not to the composer.
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
  const openLibrary = async () => {
    await button(page, 'Library').click()
    // Waits until the composer is gone, so that the shortcut that follows is pressed on the other
    // screen.
    await messageField(page).waitFor({ state: 'detached' })
  }
  await page.keyboard.type('rye')
  await openLibrary()
  // Pressed away from the start screen, the shortcut returns to the draft. Pressed on the start
  // screen, as at the end of this test, it begins afresh.
  await page.keyboard.press('ControlOrMeta+n')
  await expect.poll(fieldText).toBe('rye')

  await dropFiles(page, [file('prices.txt')])
  await button(page, 'Remove prices.txt').waitFor()
  await button(page, 'Limits').click()
  await choosePrompt('', 'Make me a spreadsheet')
  // The caret stands between the prompt and the old draft: "Make me a spreadsheet of " + "spelt
  // and " + "rye".
  await page.keyboard.type('spelt and ')
  await expect.poll(fieldText).toBe('Make me a spreadsheet of spelt and rye')
  // The attached file and the opened limits outlast the prompt too, not just the text.
  expect(await button(page, 'Remove prices.txt').count()).toBe(1)
  expect(await button(page, 'Start Mission').count()).toBe(1)

  await openLibrary()
  // Words typed into the search can themselves become a prompt. It gets a line of its own above
  // the draft, with the caret at its end, so "er" turns mill into miller.
  await choosePrompt('Ask the mill', 'Start a task: Ask the mill')
  await page.keyboard.type('er')
  await expect.poll(fieldText).toBe('Ask the miller\nMake me a spreadsheet of spelt and rye')
  await page.keyboard.press('ControlOrMeta+n')
  await expect.poll(fieldText).toBe('')
})

test('a pasted picture is refused aloud, and copied cells are pasted as text', async () => {
  // Puts a picture on the clipboard and pastes it with the real shortcut. The argument is source
  // text for further entries of the clipboard item, so it has to be a valid piece of an object
  // literal.
  const paste = async (more: string) => {
    await page.evaluate(`(async () => {
      const canvas = new OffscreenCanvas(2, 2)
      canvas.getContext('2d')
      const picture = await canvas.convertToBlob()
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture, ${more} })])
    })()`)
    await page.keyboard.press('ControlOrMeta+v')
  }
  // Copied cells arrive as a picture and as text at once. The text wins, and no alert is raised
  // over the picture.
  await paste(`'text/plain': 'Rye 5.50'`)
  await expect.poll(fieldText).toBe('Rye 5.50')
  expect(await page.getByRole('alert').count()).toBe(0)
  await paste('')
  await page.getByRole('alert').getByText('Only text can be pasted.').waitFor()
})

test('a message that is too long or carries too many files says so before it is sent', async () => {
  // One character over the limit of 200,000.
  await messageField(page).fill('x'.repeat(200_001))
  await page.getByRole('alert').getByText('A message can have up to 200,000 characters.').waitFor()
  await messageField(page).press('Enter')
  await messageField(page).fill('Read these')
  await page.getByRole('alert').waitFor({ state: 'detached' })
  // The names run from 0.txt to 19.txt, which is one file over the limit of 19. Taking away 19.txt
  // leaves exactly 19.
  const names = Array.from({ length: 20 }, (_, index) => `${index}.txt`)
  await dropFiles(
    page,
    names.map(name => file(name)),
  )
  await page.getByRole('alert').getByText('This message can carry up to 19 files.').waitFor()
  expect(await button(page, 'Send message').isDisabled()).toBe(true)
  await button(page, 'Remove 19.txt').click()
  await page.getByRole('alert').waitFor({ state: 'detached' })
  // Still the start screen, so the Enter on the overlong text has started no task.
  expect(routeOf(page)).toBe('/')
})

test('limits make the task a mission; a stored limit that is not offered reads as the suggested one', async () => {
  // 1,200,000 ms are 20 minutes, a choice the list does not offer. The mission below gets
  // 1,800,000 ms, which is 30 minutes.
  await page.evaluate(`localStorage.setItem('orvo.mission.limits', '{"activeTimeLimitMs":1200000}')`)
  await button(page, 'Limits').click()
  // Stored in millionths of a dollar: $20.00 becomes 20,000,000.
  await choose('Spend limit', '$20.00')
  await messageField(page).fill('Plan the spring')
  expect(await flawsOf(page, { fixedNames: ['Choose a folder'] })).toEqual([])
  const { here, release } = pause()
  // The model's turn stops here without an answer, so the mission stays at work while its running
  // state is checked.
  orvo.service.model([here])
  await button(page, 'Start Mission').click()
  expect((await shownTask()).mission).toMatchObject({
    spendCapMicroUsd: 20_000_000,
    activeTimeLimitMs: 1_800_000,
  })
  await page.getByPlaceholder('Steer Orvo while it works…').waitFor()
  expect(await page.getByRole('note', { name: 'Spent and worked so far' }).textContent()).toContain('$20.00')
  // Stopping is tried once the request has reached the model, so it ends work that is truly under
  // way.
  await expect.poll(() => JSON.stringify(orvo.service.asked.at(-1))).toContain('Plan the spring')
  await button(page, 'Stop this task').click()
  await page.getByPlaceholder('Send another message…').waitFor()
  // Lets the held model step finish, after the stop has been seen to take effect.
  release()
})

test('a start in a folder that is gone keeps the text and can be tried again', async () => {
  const folder = join(orvo.workspace, 'gone')
  mkdirSync(folder)
  await button(page, CHOOSE_FOLDER).click()
  await answerFileDialog(orvo, folder)
  // Waits until the app has taken the folder, shown by its name in the button's description.
  // Removed any sooner, the folder could be missed at the choice and not at the start.
  await page.getByRole('button', { name: CHOOSE_FOLDER, description: 'gone' }).waitFor()
  rmSync(folder, { recursive: true })
  // The line break at the end is typed as Enter and sends the message, which is why the kept text
  // is without it.
  await page.keyboard.type('Count the loaves\n')
  await page.getByRole('alert').getByText(`The folder ${folder} does not exist.`).waitFor()
  expect(await fieldText()).toBe('Count the loaves')

  mkdirSync(folder)
  orvo.service.model([say('Twelve.')])
  // With the folder back, the same start goes through without anything being typed or chosen
  // again.
  await button(page, 'Try again').click()
  await transcript(page).getByText('Twelve.').waitFor()
})

test('files that are refused say why, and a first message that is refused goes back into the composer', async () => {
  // One more than the 32 files that may be added at once.
  const names = Array.from({ length: 33 }, (_, index) => `${index}.txt`)
  const large = ['rye.txt', 'oats.txt', 'spelt.txt']
  // Playwright refuses to read text from a locator that matches several elements, so this also
  // demands a single alert at a time.
  const alert = () => page.getByRole('alert').textContent()
  await messageField(page).fill('Read these')
  // 10 MiB and one byte, the smallest size that is too large.
  await dropFiles(page, [file('big.txt', Buffer.alloc(10 * 1024 * 1024 + 1, 'a'))])
  await expect.poll(alert).toMatch(/Those files could not be attached.*big.txt is larger than 10 MiB/)
  await dropFiles(
    page,
    names.map(name => file(name)),
  )
  await expect.poll(alert).toContain('Add no more than 32 files at once.')

  // Each is small enough, but all three are too much for one message.
  for (const name of large) {
    // Three files of 9 MiB make 27 MiB, over the 25 MiB a message may carry, though each is under
    // the 10 MiB for one file.
    await dropFiles(page, [file(name, Buffer.alloc(9 * 1024 * 1024, 'a'))])
    await button(page, `Remove ${name}`).waitFor()
  }
  await button(page, 'Send message').click()
  // The refusal comes after the conversation has opened, so the message shows there as not sent
  // while its text returns to the composer.
  await transcript(page).getByText('Not sent.', { exact: true }).waitFor()
  expect(await alert()).toMatch(/That message could not be sent.*25 MiB per message/)
  await expect.poll(fieldText).toBe('Read these')

  // The files came back with the text. Without the last two, 9 MiB remain and the message fits.
  for (const name of large.slice(1)) await button(page, `Remove ${name}`).click()
  orvo.service.model([say('Rye it is.')])
  await button(page, 'Send message').click()
  await transcript(page).getByText('Rye it is.').waitFor()
  // The refused message stays in the transcript until it is dismissed. After that the one that was
  // sent is left.
  await transcript(page).getByRole('button', { name: 'Dismiss' }).click()
  await expect.poll(() => userMessages(page)).toHaveLength(1)
})

test('without model access nothing is started, and the way to the keys is shown', async () => {
  await orvo.mutate('account.signOut')
  // The page is loaded again so that it starts out without model access.
  await page.reload()
  await page.getByRole('textbox', { name: 'Email address' }).waitFor()
  await write(page, 'Bake')
  await page.getByText('Add your Anthropic API key to start.').waitFor()
  // No task was started and the words are not lost. Both are compared at once, so a failure shows
  // the two values together.
  expect([routeOf(page), await fieldText()]).toEqual(['/', 'Bake'])
  await button(page, 'Open Connections').click()
  await expect.poll(() => routeOf(page)).toBe('/customize/connections')
})
