/*
 * Checks how a conversation is drawn and how it behaves: answers that grow, the Markdown and links
 * in them, cards that ask for approval, receipts and missions. A test mostly goes through start,
 * which opens a new task, scripts the model and sends the message, and then compares the screen
 * with the script. The step that pause gives holds the model until its release is called, which
 * makes a moment halfway through a turn last long enough to look at. orvo.settled waits for the
 * turn to come to rest before the test measures, reloads or begins another task.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { NewConversation } from '../../src/main/ipc/services.ts'
import type { SavedTaskSummary } from '../../src/shared/tasks/tasks.ts'
import { goTo, routeOf, setTheme, setWindowSize, untilStill } from '../harness/page/interface.ts'
import { flawsOf } from '../harness/page/screen-checks.ts'
import { openNewTask, write } from '../harness/page/task-screen.ts'
import { fails } from '../harness/provider/account-service.ts'
import { call, pause, type Step, say } from '../harness/provider/model-script.ts'
import type { ReadyOrvo } from '../harness/ready-orvo.ts'
import { shareOrvo } from '../harness/shared-orvo.ts'

let orvo: ReadyOrvo
let page: Page
let errors: string[]

shareOrvo(shared => {
  orvo = shared.orvo
  page = shared.page
  errors = shared.errors
})

/**
 * Playwright ignores exact for a regular expression, so a pattern needs its own ^ and $ to match
 * the whole name.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * A locator is looked up again at each use, so this is the last answer at that moment, and not the
 * one that was last when it was called.
 */
const answer = () => page.locator('[data-role=agent]').last()

/** Opens a new task, whose model takes these steps. */
async function start(
  steps: Parameters<ReadyOrvo['service']['model']>,
  task: Partial<NewConversation> = {},
): Promise<string> {
  const { id } = await orvo.createTask({ cwd: orvo.workspace, ...task })
  // The conversation is opened before the message is sent, so the window sees the turn from its
  // beginning. The script has to be set before the sending, or the model would have nothing to
  // answer with.
  await goTo(page, `/conversation/${id}`)
  orvo.service.model(...steps)
  await orvo.send(id, 'Go ahead.')
  return id
}

test("a model's answer is drawn as Markdown while it grows, with its newest words in view", async () => {
  const [more, rest] = [pause(), pause()]
  // Thirty paragraphs are meant to overfill the window, so the newest words are in view only if
  // the page follows them.
  const paragraphs = Array.from({ length: 30 }, (_, index) => `Paragraph ${index}\n\n`).join('')
  await start([[say(`${paragraphs}The **newest`), more.here, say('** words'), rest.here, say('.')]])

  // The text so far ends in "**newest", whose bold is not closed yet. An exact match needs an
  // element with the bare word, so the unfinished Markdown has to be drawn as bold already.
  const newest = page.getByText('newest', { exact: true })
  await expect
    .poll(() =>
      newest.evaluate(word => {
        // The word's box alone would not tell whether something lies over it. The element found 2
        // pixels inside its corner is the word itself only if it is within the window and
        // uncovered.
        const { x, y } = word.getBoundingClientRect()
        return word.ownerDocument.elementFromPoint(x + 2, y + 2) === word
      }),
    )
    .toBe(true)
  // It stands only while the text grows.
  await Promise.all([page.getByText('Writing…').waitFor(), more.release()])
  rest.release()
  // Text content has no break between paragraphs, so the last two run together as "Paragraph 29The
  // newest words."
  await expect.poll(() => answer().textContent()).toMatch(/Paragraph 29The newest words\.$/)
})

test('an answer that came with the last tool call stands where it was written, also after a reload', async () => {
  const { here, release } = pause()
  const fact = { summary: 'Likes rye', provenance: 'user_statement' }
  // The last turn holds only the pause and adds no text, so "Rye it is." remains the final answer
  // although it came together with a tool call. The three calls are the "3 steps" in the label.
  const id = await start([
    [call('list_dir', { path: '.' })],
    [call('read_file', { path: 'menu.txt' })],
    [say('Rye it is.'), call('memory_commit', fact)],
    [here],
  ])
  await page.getByText('Remembered').waitFor()
  const place = () => answer().getByText('Rye it is.').boundingBox()
  // The place is measured while the model is held, and must be exactly the same after the turn has
  // ended and its steps have folded into one line.
  const written = await place()
  release()
  await orvo.settled(id)
  await button(/^Worked for .* 3 steps$/).waitFor()
  expect(await place()).toEqual(written)

  await page.reload()
  await answer().getByText('Rye it is.').waitFor()
  expect(await button(/^Worked for .* 3 steps$/).getAttribute('aria-expanded')).toBe('false')
})

test('a long answer stays where it is read while the steps above it fold', async () => {
  const { here, release } = pause()
  const { id } = await openNewTask(orvo)
  const steps = Array.from({ length: 8 }, () => call('list_dir', { path: '.' }))
  // Eight steps stand above an answer of more than forty lines. When they fold, the content above
  // loses height, and the scroll position has to make up for it or the text would jump.
  orvo.service.model(steps, [say(`First line.\n\n${'A line.\n\n'.repeat(40)}`), here, say('Last line.')])
  await write(page, 'Look around.')
  const place = async () => Math.round((await answer().getByText('First line.').boundingBox())?.y ?? 0)
  await answer().getByText('A line.').last().waitFor()
  // The window may still be following the text, so the place is measured only when nothing moves.
  await untilStill(page)
  const written = await place()
  release()
  await orvo.settled(id)
  await page.getByRole('button', { name: /^Worked for .* 8 steps$/, expanded: false }).waitFor()
  await untilStill(page)
  // The scroll position and the rounding may differ by a few pixels, so a shift below 5 is
  // accepted.
  expect(Math.abs((await place()) - written)).toBeLessThan(5)
})

test('nothing in an answer runs, is requested or moves the page', async () => {
  // The names become part of the link texts, by which each link is found and clicked below. Two of
  // the addresses are a bare fragment and a path relative to the page, which can move it without
  // leaving the app.
  const links = {
    script: 'javascript:window.ran=1',
    file: '/etc/passwd',
    relative: 'notes.md',
    route: '#/customize',
    own: 'https://app/#/customize',
    schemeless: '//app/index.html',
    app: 'orvo://customize',
    mail: 'mailto:ada@stranger.example',
    stranger: 'https://stranger.example/',
  }
  const hostile = [
    '<script>window.ran = 1</script><img onerror="window.ran = 1" src="https://stranger.example/a.png">',
    '![tart](//stranger.example/b.png) <iframe src="https://stranger.example/"></iframe>',
    '<meta http-equiv="refresh" content="0;url=https://app/#/customize">',
    ...Object.entries(links).map(([name, href]) => `<a href="${href}">${name} link</a>`),
  ]
  const id = await start([[say(hostile.join('\n\n'))]])
  const requested: string[] = []
  // Requests for '/assets/' are left out, so the list holds what finished besides them. A request
  // that the page stops fails instead of finishing, and does not get into it.
  page.on(
    'requestfinished',
    request => void (request.url().includes('/assets/') || requested.push(request.url())),
  )
  await button('Load remote image: tart').waitFor()
  await page.evaluate('window.ran = 0')

  for (const name of Object.keys(links)) await answer().getByText(`${name} link`).click({ noWaitAfter: true })
  await untilStill(page)
  expect([routeOf(page), await page.evaluate('window.ran'), requested]).toEqual([
    `/conversation/${id}`,
    0,
    [],
  ])

  // The content policy admits no remote image even when it is asked for, and says so on the console.
  await button('Load remote image: tart').click()
  await answer().getByText('//stranger.example/b.png').waitFor()
  // Splicing hands over the messages and empties the shared list at once. Whatever is left after
  // the policy's own messages are filtered out is an unexpected error.
  expect(errors.splice(0).filter(error => !error.includes('Content Security Policy'))).toEqual([])
})

test('code, tables, footnotes and sources of an answer work, and a selection asks about itself', async () => {
  // The filler between the footnote's mark and its text is there so that following the link has to
  // scroll. The other pieces each give a later check its subject: the code, a table with a line
  // break in a cell, and a file tag.
  const text = [
    'Crumb matters.[^1]',
    '```sql\nselect 1;\n```',
    '| Bake | Price |\n|---|--:|\n| Tart | 5.50<br>6 |',
    '- [x] Flour\n\n<widget-file path="menu.xlsx" action="created" added="2"/>',
    'Filler.\n\n'.repeat(30),
    '[^1]: The footnote.',
  ].join('\n\n')
  const citations = [{ url: 'https://www.mill.example/a', title: 'Mills', cited_text: 'Stone-ground.' }]
  const id = await start([[{ ...say(text), citations }], [say('Shorter.')]])
  await button('Source 1: Mills on mill.example. Show the passage.').click()
  // "Stone-ground." has 13 characters, counting the hyphen and the full stop.
  await page.getByRole('dialog').getByText('13 characters').waitFor()
  await page.keyboard.press('Escape')
  await answer().getByText('select', { exact: true }).waitFor()
  expect(await flawsOf(page, { fixedNames: ['Source 1'] })).toEqual([])

  const composer = page.getByRole('textbox', { name: 'Message Orvo' })
  // The copied text is read by pasting it into the composer. That is cleared first, because a poll
  // calls this repeatedly and the pastes would otherwise add up.
  async function pasted(): Promise<string> {
    await composer.clear()
    await composer.press('ControlOrMeta+v')
    return composer.inputValue()
  }
  await button('Copy sql block').click()
  await expect.poll(pasted).toBe('select 1;\n')
  await button('Copy table').click()
  // Cells are separated by tabs and rows by line breaks, so the break inside the cell "5.50<br>6"
  // has to become a blank, or the row would fall apart.
  await expect.poll(pasted).toBe('Bake\tPrice\nTart\t5.50 6')
  await button('Expand table').click()
  await page.getByRole('dialog', { name: 'Expanded table' }).getByRole('cell', { name: 'Tart' }).waitFor()
  await button('Close').click()

  // This returns a function for expect.poll, which measures again until the scroll has arrived.
  // The limit of 800 is the height of the window.
  const isInView = (words: string) => async () => {
    const box = await answer().getByText(words).boundingBox()
    return box !== null && box.y > 0 && box.y < 800
  }
  await answer().getByRole('link', { name: '1', exact: true }).click()
  await expect.poll(isInView('The footnote.')).toBe(true)
  await answer().getByRole('link', { name: '↩' }).click()
  await expect.poll(isInView('Crumb matters.')).toBe(true)
  // The links to the footnote and back must do no more than scroll, so the route still names the
  // conversation.
  expect(routeOf(page)).toBe(`/conversation/${id}`)

  // A scroll that is still gliding would dismiss the toolbar.
  const field = page.getByRole('textbox', { name: 'Say what to change about the selected text' })
  await expect
    .poll(async () => {
      // A double click near the left edge selects the first word, "Crumb". It is repeated together
      // with the wait for stillness until the toolbar is still there afterwards.
      await answer()
        .getByText('Crumb matters.')
        .dblclick({ position: { x: 8, y: 12 } })
      await untilStill(page)
      return field.isVisible()
    })
    .toBe(true)
  await field.click()
  // The line break at the end is typed as Enter and sends the request. The focus is then expected
  // in the composer.
  await page.keyboard.type('Define it\n')
  await page.getByRole('textbox', { name: 'Message Orvo' }).and(page.locator(':focus')).waitFor()
  await answer().getByText('Shorter.').waitFor()
  // The request is searched as JSON, where a line break is written as a backslash and an n. The
  // instruction comes first, then an empty line and the selected word as a quotation.
  expect(JSON.stringify(orvo.service.asked.at(-1))).toContain('Define it\\n\\n> Crumb')
})

test('text copied from a dark window is the same as from a light one, and has no frames but the lines of a table', async () => {
  await start([[say('# Rye\n\n- Flour\n\n| Bake |\n|---|\n| Tart |\n\n> Water')]])
  await answer().getByText('Water').waitFor()
  // The listener assigns to a name that is not declared, which makes it a global of the page, so a
  // later evaluate can read what was pasted last.
  await page.evaluate(
    `addEventListener('paste', ({ clipboardData }) => { pasted = clipboardData.getData('text/html') })`,
  )
  const copied: unknown[] = []
  // Dark comes first, so the window is light again at the end.
  for (const scheme of ['dark', 'light'] as const) {
    await setTheme(page, scheme)
    await answer().evaluate(text => text.ownerDocument.getSelection()?.selectAllChildren(text))
    await page.keyboard.press('ControlOrMeta+c')
    await page.getByRole('textbox', { name: 'Message Orvo' }).press('ControlOrMeta+v')
    copied.push(await page.evaluate('pasted'))
    // This confirms that the theme really was in force. Without it, two copies from the same theme
    // would be equal and prove nothing.
    await page.locator(scheme === 'dark' ? 'html.dark' : 'html:not(.dark)').waitFor({ state: 'attached' })
  }
  expect(copied[0]).toContain('Flour')
  expect(copied[0]).toBe(copied[1])
  expect(copied[0]).not.toMatch(/border: 0px solid/)
  // The style names the top, then both sides, then the bottom: a heading cell keeps only the line
  // below it.
  expect(copied[0]).toMatch(/<th [^>]*border-style: none none solid/)
})

test('a question that is put off comes back held, and the card that follows another cannot be allowed at once', async () => {
  const card = page.getByLabel('Action approval')
  const touch = (name: string): Step => [
    say(`Making ${name}.`),
    call('shell_command', { cmd: `touch ${name}`, sandbox_permissions: ['write-workspace', 'network'] }),
  ]
  const id = await start([touch('first')])
  // The first round puts off "touch first" and sends a message that leads to "touch second"; the
  // second round puts that off too and leaves the loop, as there is no next step. Two requests are
  // then held, and the card counts "1 of 2".
  for (const next of [touch('second'), undefined]) {
    await button('More approval options').click()
    await page.getByRole('menuitem', { name: 'Decide later' }).click()
    await orvo.settled(id)
    if (!next) break
    orvo.service.model(next)
    await orvo.send(id, 'And another.')
    await card.getByText('touch second').waitFor()
  }
  await card.getByText('Waiting for you').waitFor()
  await card.getByText('1 of 2').waitFor()
  await page.getByText('Paused — waiting on your answer.').last().waitFor()
  expect(await flawsOf(page)).toEqual([])

  // Looks at the second card in the moment in which it appears.
  const wasDisabled = page.evaluate(`new Promise(resolve => new MutationObserver(() => {
    const card = document.querySelector('[aria-label="Action approval"]')
    if (!card?.textContent.includes('touch second')) return
    resolve([...card.querySelectorAll('button')].find(button => button.textContent === 'Run').disabled)
  }).observe(document.body, { childList: true, subtree: true }))`)
  orvo.service.model([say('Left out.')], touch('second'), [say('Made.')])
  await button("Don't run").click()
  // The promise was started before the click and has watched since, so the second card could not
  // appear unseen. Its Run button has to be disabled at that moment, or a second click meant for
  // the first card could allow this command.
  expect(await wasDisabled).toBe(true)
  await page.getByText('You declined this, so Orvo carried on without it.').waitFor()
  // Playwright waits until the button is enabled before it clicks, so no delay has to be written
  // here.
  await button('Run').click()
  await answer().getByText('Made.').waitFor()
  expect(['first', 'second'].map(name => existsSync(join(orvo.workspace, name)))).toEqual([false, true])
})

test('a card names the file that runs by itself among those it changes, and shows the end of a command', async () => {
  // The patch adds three files, but the notice is to name just package.json. Its pattern allows no
  // blank before that name, so a list with the other two would not match.
  const files = ['a.md', 'b.md', 'package.json'].map(name => `*** Add File: ${name}\n+{}\n`)
  const patch = `*** Begin Patch\n${files.join('')}*** End Patch`
  const id = await start([[call('apply_patch', { patch })]])
  await page.getByText(/^Runs later by itself, outside the sandbox: \S+\/package\.json$/).waitFor()
  expect(await flawsOf(page)).toEqual([])
  await button("Don't run").click()
  await orvo.settled(id)

  // The command hides its end behind 40 line breaks and 4000 characters that look blank. The card
  // has to shorten the long run to a single visible ⟨U+2800⟩, so that the last part can be read.
  const cmd = `touch a${'\n'.repeat(40)}touch '${'\u00a0\u2800'.repeat(2000)}b'`
  const bare = await start([[call('shell_command', { cmd })]])
  const end = page.getByLabel('Action approval').getByText("touch a\ntouch '⟨U+2800⟩b'")
  // The content is no higher than its box, so the end of the command is seen without scrolling.
  await expect.poll(() => end.evaluate(box => box.scrollHeight <= box.clientHeight)).toBe(true)
  await button("Don't run").click()
  await orvo.settled(bare)

  mkdirSync(join(orvo.workspace, 'photos'))
  // The call gives its folder relative to the workspace, while the card must show the full path,
  // since "rm *" means something different in each folder.
  await start([[call('shell_command', { cmd: 'rm *', workdir: 'photos' })]])
  await page.getByText(`In ${orvo.workspace}/photos`).waitFor()
  await button("Don't run").click()
})

test('an irreversible action is allowed only with its phrase, typed exactly', async () => {
  const id = await start([
    [say('Wiping.'), call('shell_command', { cmd: 'git push --force', sandbox_permissions: ['network'] })],
  ])
  const field = page.getByRole('textbox', { name: /to confirm this irreversible action/ })
  // The six hexadecimal digits are not known beforehand, so the phrase is read from the screen.
  const phrase = await page.getByText(/^confirm-[0-9a-f]{6}$/).innerText()
  await field.fill(phrase)
  await expect.poll(() => button('Run').isEnabled()).toBe(true)
  // One blank after the phrase is enough to disable Run again, so what is typed must not be
  // trimmed before it is compared.
  await field.fill(`${phrase} `)
  expect(await button('Run').isEnabled()).toBe(false)
  expect(await flawsOf(page)).toEqual([])

  // The lowest window, and the same at a zoom of 150 %: all has its place there, also over a long draft.
  const composer = page.getByRole('textbox', { name: 'Message Orvo' })
  await composer.fill('A line\n'.repeat(10))
  // The second size is the first divided by 1.5: 880 gives about 587, and 600 gives 400.
  for (const [width, height] of [
    [880, 600],
    [587, 400],
  ] as const) {
    await setWindowSize(page, width, height)
    await untilStill(page)
    // The tops and bottoms of the card, the composer and the send button are listed in this order,
    // with the window's height last. If sorting changes nothing, none overlaps the next or reaches
    // below the window: 40, 300, 310, 380 is in order, but 40, 320, 310, 380 is not.
    const inOrder = [page.getByLabel('Action approval'), composer, button('Send message')]
    const places = await Promise.all(inOrder.map(element => element.boundingBox()))
    const edges = places.flatMap(place => (place ? [place.y, place.y + place.height] : []))
    expect([...edges, height]).toEqual([...edges, height].sort((one, other) => one - other))
  }
  await composer.fill('')
  // The window is shared, so it gets its usual size back before the next test.
  await setWindowSize(page, 1200, 800)
  await button("Don't run").click()
  await orvo.settled(id)
  await page.getByText('You declined this, so Orvo stopped here.').waitFor()
})

test('a receipt keeps its cost over a reload', async () => {
  const id = await start([
    [call('create_artifact', { name: 'Note', format: 'text', content: 'Rye' })],
    [say('Done.')],
  ])
  // The turn has to be over before the reload, so that the receipt is complete and its cost comes
  // from what was kept.
  await orvo.settled(id)
  await page.reload()
  await page
    .getByRole('region', { name: 'Task receipt' })
    .getByText(/ · \$\d+\.\d\d · 1 file$/)
    .waitFor()
})

test('the Library shows also a file that was made just after it was last looked at', async () => {
  // The Library is visited once before the file exists, so that it has already loaded a list. The
  // second visit fails if it shows that earlier list unchanged.
  await goTo(page, '/files')
  await page.getByRole('region', { name: 'Files' }).waitFor()
  await start([
    [call('create_artifact', { name: 'mills.csv', format: 'csv', content: 'mill' })],
    [say('Here they are.')],
  ])
  await answer().getByText('Here they are.').waitFor()
  await goTo(page, '/files')
  await page.getByRole('region', { name: 'Files' }).getByText('mills.csv').waitFor()
})

test('a mission that needs an answer asks for it where the person writes', async () => {
  const question = 'Which mill do you trust?'
  const report = {
    status: 'needs_user',
    accomplished: ['Listed the mills'],
    remaining: [],
    evidence: [],
    question,
  }
  // The cap is in millionths of a dollar, so 5_000_000 stands for 5 dollars.
  const mission = { spendCapMicroUsd: 5_000_000, activeTimeLimitMs: null }
  await start([[call('report_checkpoint', report)], [say('I need a word.')]], { mission })
  // The placeholder belongs to the message field, so the request for an answer shows where the
  // answer is typed, besides the question in the conversation.
  await page.getByPlaceholder('Orvo needs your answer to go on…').waitFor()
  await page.getByText(question).waitFor()
  expect(await flawsOf(page)).toEqual([])
})

test('a mission that failed, and was finished at the second try, reads as finished', async () => {
  const mission = { spendCapMicroUsd: 5_000_000, activeTimeLimitMs: null }
  const { here, release } = pause()
  const title = 'Second try'
  // The first turn fails at once, and the second is held by the pause. The row can thus be seen
  // first as failed and then, after Try again, in the Working group.
  const id = await start([fails(400, 'No.'), [here, say('All done.')]], { title, mission })
  const row = page.getByRole('listitem').filter({ hasText: title })
  await row.getByRole('img', { name: 'Task failed' }).waitFor()
  await button('Try again').click()
  await page.getByRole('list', { name: 'Working' }).getByText(title).waitFor()
  release()
  await orvo.settled(id)
  await answer().getByText('All done.').waitFor()
  await page.getByRole('list', { name: 'Recent' }).getByText(title).waitFor()
  // Counting does not wait, so it comes after the row was found under Recent. The row must have
  // lost its mark of failure by then.
  expect(await row.getByRole('img').count()).toBe(0)
  expect(await page.getByRole('region', { name: 'Task receipt' }).count()).toBe(0)
})

test('a mission tells why it went on, and its receipt saves it to run again', async () => {
  const report = (status: string, remaining: string[]): Step => [
    call('report_checkpoint', { status, accomplished: ['Listed the mills'], remaining, evidence: [] }),
  ]
  const mission = { spendCapMicroUsd: 5_000_000, activeTimeLimitMs: null }
  // The first checkpoint says "continue", so the mission goes on after "Half." without a new
  // message. The second says "complete", and "All." ends it.
  await start(
    [report('continue', ['Compare prices']), [say('Half.')], report('complete', []), [say('All.')]],
    { title: 'Mills', mission },
  )
  await page
    .getByRole('region', { name: 'Task receipt' })
    .getByText(/ active · \$/)
    .waitFor()
  await button('Orvo continued — Compare prices').click()
  await page.getByText('Listed the mills').waitFor()
  expect(await flawsOf(page)).toEqual([])

  await button('Save to run again').press('Enter')
  // The form is passed through by keyboard and nothing in it is changed, so what is saved below
  // are its defaults: weekly, on weekday 1, at 9:00. The three Tabs count the stops up to the
  // button, and a further field on the way would need another.
  for (const key of ['Tab', 'Tab', 'Tab', 'Enter']) await page.keyboard.press(key)
  await page.getByText('Saved — runs every week. Find it in Library.').waitFor()
  expect(await orvo.query<SavedTaskSummary[]>('savedTasks.list')).toMatchObject([
    { title: 'Mills', schedule: 'weekly', scheduleWeekday: 1, scheduleHour: 9, scheduleMinute: 0 },
  ])
})
