/*
 * Tries out the panel beside the chat, where a task's edits, command runs and made files are
 * looked at, undone and saved. Most tests script the model's turns with orvo.service.model, send a
 * message from the window, wait for the closing words in the transcript and then read the panel.
 * The shared Orvo is set to ask before it edits files, which is why editFile has to press Apply
 * before the turn can end. Each test begins in a new task.
 */
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { goTo, setWindowSize } from '../harness/page/interface.ts'
import { flawsOf } from '../harness/page/screen-checks.ts'
import {
  answerFileDialog,
  button,
  messageField,
  openNewTask,
  transcript,
  write,
} from '../harness/page/task-screen.ts'
import { call, say } from '../harness/provider/model-script.ts'
import type { ReadyOrvo } from '../harness/ready-orvo.ts'
import { shareOrvo } from '../harness/shared-orvo.ts'

let orvo: ReadyOrvo
let page: Page
let errors: string[]

shareOrvo(async shared => {
  orvo = shared.orvo
  page = shared.page
  errors = shared.errors
  await orvo.mutate('settings.update', { agent: { fileEdits: 'ask' } })
})
// The result of openNewTask is dropped, because Vitest gives a meaning of its own to what a hook
// returns.
beforeEach(async () => void (await openNewTask(orvo)))

const panel = () => page.getByRole('region', { name: 'Task panel' })
const tab = (name: string) => panel().getByRole('tab', { name })
const done = () => transcript(page).getByText('Done.', { exact: true }).waitFor()
const makeFile = (name: string, format: string, content: string) =>
  call('create_artifact', { name, format, content })

/** Has the agent change "rye" to "spelt" in a new file, and opens that edit in the panel. */
async function editFile(name: string): Promise<string> {
  const path = join(orvo.workspace, name)
  // The file must hold "rye" before the model's turn begins, because the patch takes that line
  // away. Undoing the edit has to bring back exactly this content.
  writeFileSync(path, 'rye\n')
  const patch = `*** Begin Patch\n*** Update File: ${name}\n@@\n-rye\n+spelt\n*** End Patch`
  // Both calls belong to one turn, so the task has an edit and a run to show. The printf writes
  // "baked" between colour codes, and a test later expects the bare word in the output, without
  // the codes.
  orvo.service.model(
    [call('apply_patch', { patch }), call('shell_command', { cmd: `printf '\\033[32mbaked\\033[m'` })],
    [say('Done.')],
  )
  await write(page, 'Change it')
  await button(page, 'Apply').click()
  await done()
  await panel().getByRole('button', { name }).click()
  return path
}

test('an edit shows its lines and is undone; a run shows its output', async () => {
  const path = await editFile('menu.txt')
  await panel().getByRole('cell', { name: '+spelt' }).waitFor()
  expect(await flawsOf(page)).toEqual([])
  await panel().getByRole('button', { name: 'menu.txt' }).click()
  await button(page, 'Undo change').click()
  await panel().getByRole('status').getByText('Change undone').waitFor()
  expect(readFileSync(path, 'utf8')).toBe('rye\n')
  await transcript(page).getByText('1 command, 1 step').waitFor()

  // The arrow key moves from the Edits tab to the one with the runs, so the tabs are tried by
  // keyboard too.
  await tab('Edits').press('ArrowRight')
  await panel()
    .getByRole('button', { name: /^Ran printf .* Completed$/ })
    .click()
  await panel().getByText('baked', { exact: true }).waitFor()
})

test('an undo that would overwrite later work is refused in a toast, and looks anew each time', async () => {
  const path = await editFile('prices.txt')
  // The agent's version is kept so that it can be put back. The undo is refused while the file
  // holds "by hand", and goes through once the bytes are again what the agent left, so the first
  // refusal must not be remembered.
  const edited = readFileSync(path)
  writeFileSync(path, 'by hand\n')
  await button(page, 'Undo change').click()
  await page.getByText('That change could not be undone.').waitFor()
  await panel().getByRole('img', { name: 'Failed' }).waitFor()
  expect(readFileSync(path, 'utf8')).toBe('by hand\n')
  writeFileSync(path, edited)
  await button(page, 'Undo change').click()
  await panel().getByText('Change undone').waitFor()
  expect(readFileSync(path, 'utf8')).toBe('rye\n')
})

test('the panel comes and goes without taking the focus, keeps its width, and gives way in a narrow window', async () => {
  // A panel without a box counts as 0 wide. Rounding lets two measurements be compared for
  // equality although the layout may give fractions.
  const width = async () => Math.round((await panel().boundingBox())?.width ?? 0)
  expect(await button(page, 'Hide panel').isDisabled()).toBe(true)
  orvo.service.model([makeFile('Memo', 'text', 'Rye')], [say('Done.')])
  await messageField(page).fill('Write a memo')
  await page.keyboard.press('Enter')
  await done()
  await panel().waitFor()
  await page.keyboard.press('ControlOrMeta+j')
  await panel().waitFor({ state: 'detached' })
  // These keys go to whatever has the focus. They reach the message field only if neither the
  // panel's arrival nor the shortcut that closed it took the focus away.
  await page.keyboard.type('Still here')
  expect(await messageField(page).inputValue()).toBe('Still here')

  await page.reload()
  await button(page, 'Show panel').click()
  const first = await width()
  // The separator is at the left of the panel, so moving it left makes the panel wider.
  await page.getByRole('separator', { name: 'Resize task panel and chat' }).press('ArrowLeft')
  await expect.poll(width).toBeGreaterThan(first)
  const chosen = await width()
  // At 1079 the panel has to go, and Open results explains why instead of opening it. The chosen
  // width must outlast this, since it is expected again at 1200 and once more after a reload.
  await setWindowSize(page, 1079, 800)
  await panel().waitFor({ state: 'detached' })
  await button(page, 'Open results').click()
  await page.getByText('Widen the window to show the panel beside the chat.').waitFor()
  await setWindowSize(page, 1200, 800)
  await expect.poll(width).toBe(chosen)
  await page.reload()
  await expect.poll(width).toBe(chosen)
})

test('each file is previewed by its kind, and a hostile one runs and requests nothing', async () => {
  // A connection without a request is enough to carry data away: in the name of the host.
  let connections = 0
  const server = createServer(socket => socket.destroy()).on('connection', () => connections++)
  // Port 0 lets the system pick a free one, so the address can be read only after the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const trap = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  // Taking the inner tags out once would join the pieces around them: "<li" and "nk" become
  // "<link", and "<ifr" and "ame" become "<iframe". The file thus tries a filter that goes over
  // the text a single time.
  const reassembled = `<li<link>nk rel=preconnect href="${trap}"><ifr<iframe>ame src="${trap}"></ifr<iframe>ame>`
  const hostile = `<img src="${trap}" onerror="top.location='${trap}'"><script>fetch('${trap}')</script>`
  orvo.service.model(
    [
      makeFile('Memo on the bakes of the season', 'markdown', `# Spring\n\n${hostile}`),
      makeFile('Prices', 'json', '{"rye":8.50,"order":12345678901234567890}'),
      makeFile('Notes on the flour mills', 'text', 'Rye'),
      makeFile('Chart', 'html', `<h1>Loaves</h1><a href="${trap}">Away</a>${hostile}${reassembled}`),
    ],
    [say('Done.')],
  )
  await write(page, 'Make four files')
  await done()
  const frame = panel().getByTitle('Preview of Chart.html').contentFrame()
  await frame.getByRole('heading', { name: 'Loaves' }).waitFor()
  const newest = await tab('Chart.html').boundingBox()
  // The window is 1200 wide, so the right edge of the tab must lie before that. A tab without a
  // width counts as infinitely wide and fails.
  expect((newest?.x ?? 0) + (newest?.width ?? Infinity), 'its tab is scrolled into view').toBeLessThan(1200)
  await frame.getByText('Away').click()
  // The browser's report arrives some time after the click, hence the polling. The heading is read
  // after it, to show that the link did not replace the page inside the frame.
  await expect.poll(() => errors.join()).toContain('Blocked opening')
  expect(await frame.getByRole('heading').textContent()).toBe('Loaves')

  await tab('Chart.html').press('ArrowRight')
  await panel().getByRole('heading', { name: 'Spring' }).waitFor()
  errors.length = 0 // The engine has reported what it kept the frame from doing.
  expect(await flawsOf(page, { fixedNames: ['Open '] })).toEqual([])
  await tab('Prices.json').click()
  // The preview lays out the JSON but must keep its numbers as written. Parsed into JavaScript
  // numbers and printed again, they would read 8.5 and 12345678901234567000.
  await expect
    .poll(() => page.getByRole('region', { name: 'Prices.json preview' }).textContent())
    .toBe('{\n  "rye": 8.50,\n  "order": 12345678901234567890\n}')
  // The count is read after both the Chart and the Memo were drawn, because both contain the
  // trap's address.
  expect(connections).toBe(0)

  await button(page, 'More options for Prices.json').click()
  await page.getByRole('menuitem', { name: 'Save a copy…' }).click()
  const copy = join(orvo.workspace, 'copy.json')
  await answerFileDialog(orvo, copy)
  // The copy must be the file itself, on one line, and not the laid-out text of the preview.
  // Polling also covers the time in which the file does not exist yet and reading it throws.
  await expect.poll(() => readFileSync(copy, 'utf8')).toBe('{"rye":8.50,"order":12345678901234567890}')

  await goTo(page, '/files')
  await page
    .getByRole('button', { name: /Notes on the flour mills/ })
    .first()
    .click()
  await page.getByRole('region', { name: 'Notes on the flour mills.text preview' }).waitFor()
})

test('a file that is made anew replaces its draft in the chat, and the version that is shown', async () => {
  // Each of the two contents becomes a turn of its own, so the same file is made twice within one
  // answer.
  const steps = ['Draft', 'First version'].map(content => [makeFile('Offer', 'text', content)])
  orvo.service.model(...steps, [say('Done.')])
  await write(page, 'Write an offer')
  await done()
  // Fails where there are two.
  await transcript(page).getByRole('button', { name: 'Open Offer.text' }).click()
  await panel().getByText('First version').waitFor()

  // Notes is made after Offer in the same turn, yet the panel has to stay with Offer and show its
  // new version.
  orvo.service.model(
    [makeFile('Offer', 'text', 'Second version'), makeFile('Notes', 'text', 'Rye')],
    [say('Better.')],
  )
  await write(page, 'Make it better')
  await transcript(page).getByText('Better.', { exact: true }).waitFor()
  await panel().getByText('Second version').waitFor()
})

test.runIf(process.platform === 'linux')('a deck turns slide by slide, also where several fit', async () => {
  const slides = ['One', 'Two', 'Three', 'Four', 'Five', 'Six'].map(title => ({ layout: 'title', title }))
  orvo.service.model(
    [call('create_presentation', { file_name: 'deck.pptx', title: 'Deck', slides })],
    [say('Done.')],
  )
  await write(page, 'Make a deck')
  const preview = panel().getByRole('region', { name: 'deck.pptx preview' })
  // This wait gets 90 seconds, since the deck has to be made before its preview can appear.
  await preview.waitFor({ timeout: 90_000 })
  const at = (slide: number) => panel().getByText(`Slide ${slide} of 6`).waitFor()
  await at(1)
  // Each key starts from the slide that the one before it reached: 1, 2, 3, 2 and then 6. Changing
  // the order of the rows therefore changes the numbers to expect.
  for (const [key, slide] of [
    ['ArrowRight', 2],
    ['PageDown', 3],
    ['ArrowLeft', 2],
    ['ControlOrMeta+ArrowDown', 6],
  ] as const) {
    await preview.press(key)
    await at(slide)
  }
  await button(page, 'Go to slide 4').click()
  await at(4)
  // The wheel acts on what is under the pointer, so the preview is hovered first. The counter has
  // to follow this scrolling as it follows the keys.
  await preview.hover()
  await page.mouse.wheel(0, -10_000)
  await at(1)
})
