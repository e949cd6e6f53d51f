/*
 * Checks the conversation screen by driving it as a person would: sending, approving, stopping,
 * retrying, editing, reloading and scrolling. One Orvo is shared, and a new task is opened before
 * each test, so `taskId` and `threadId` belong to the running test while process, page and
 * database carry over. A test scripts the model first, with one argument per request the model
 * will get, then acts on the page and waits for visible text before it reads state. Where timing
 * matters, a pause in the script holds the answer open until the test releases it.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { goTo, untilStill } from '../harness/page/interface.ts'
import { flawsOf } from '../harness/page/screen-checks.ts'
import {
  button,
  dropFiles,
  messageField,
  openNewTask,
  transcript,
  userMessages,
  write,
} from '../harness/page/task-screen.ts'
import { fails } from '../harness/provider/account-service.ts'
import { call, pause, say, search, searchResult } from '../harness/provider/model-script.ts'
import type { ReadyOrvo } from '../harness/ready-orvo.ts'
import { shareOrvo } from '../harness/shared-orvo.ts'
import { runSql } from '../harness/stored-data.ts'

let orvo: ReadyOrvo
let page: Page
let taskId: string
let threadId: string

shareOrvo(shared => {
  orvo = shared.orvo
  page = shared.page
})
beforeEach(async () => {
  const task = await openNewTask(orvo)
  taskId = task.id
  threadId = task.threadId
})

const fieldText = () => messageField(page).inputValue()
const shows = (text: string) => transcript(page).getByText(text).waitFor()
/**
 * Turns the newest request's messages into one string, so that a test can match text without
 * knowing their shape. JSON escapes line breaks, so a pattern such as `.*` can span several
 * messages. The result is undefined if nothing was asked yet.
 */
const lastAsked = () => JSON.stringify(orvo.service.asked.at(-1)?.messages)

/**
 * Visible text alone does not prove that a turn is over, because a paused answer already shows its
 * first words. The field's placeholder is therefore awaited as the second sign.
 */
async function answered(text: string): Promise<void> {
  await shows(text)
  await page.getByPlaceholder('Send another message…').waitFor()
}

/**
 * The name is part of the file's content, so a request that carried either of them can be
 * recognised by it. Waiting for the remove button makes sure the attachment is in place before the
 * test goes on.
 */
async function attach(name: string): Promise<void> {
  writeFileSync(join(orvo.workspace, name), `Content of ${name}`)
  await dropFiles(page, [join(orvo.workspace, name)])
  await button(page, `Remove ${name}`).waitFor()
}

test('Enter allows a command on its card and, still held down in the message field, does not send the draft', async () => {
  orvo.service.model(
    [call('shell_command', { cmd: 'echo baked > log.txt; cat log.txt' })],
    [say('It is baked.')],
  )
  await write(page, 'Bake it')
  await page.getByText('Run this command?').waitFor()
  expect(await flawsOf(page)).toEqual([])
  await messageField(page).fill('And sp')
  // The `:enabled` filter makes `focus` wait until the button can take focus; a disabled button
  // would not receive the key press.
  await button(page, 'Run').and(page.locator(':enabled')).focus()
  await page.keyboard.down('Enter')
  await messageField(page).and(page.locator(':focus')).waitFor()
  // A second `down` without an `up` is sent as an auto-repeat, which is what a held key produces.
  // By now the focus has moved to the message field, so a repeat taken for a fresh press would
  // send 'And sp'.
  await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await answered('It is baked.')
  expect([await userMessages(page), await fieldText()]).toEqual([['Bake it'], 'And sp'])
  // The file on disk shows that the allowed command really ran; the line break comes from `echo`.
  expect(readFileSync(join(orvo.workspace, 'log.txt'), 'utf8')).toBe('baked\n')
})

test('a screen reader is told when the agent is done, and nothing when the task is opened later', async () => {
  const told = () => page.getByRole('main').getByRole('status').allTextContents()
  orvo.service.model([say('It is baked.')])
  await write(page, 'Bake it')
  await answered('It is baked.')
  expect(await told()).toEqual(['Orvo is done for now.'])
  await page.reload()
  await answered('It is baked.')
  // One empty string means that the status region is there but silent. An empty list would mean
  // that the region itself is missing.
  expect(await told()).toEqual([''])
})

test('who allows a held action that has expired is told that it did not run', async () => {
  orvo.service.model([call('shell_command', { cmd: 'touch baked' })])
  await write(page, 'Bake it')
  await button(page, 'More approval options').click()
  await page.getByRole('menuitem', { name: 'Decide later' }).click()
  await page.getByText('Waiting for you', { exact: true }).waitFor()
  // The approval expires in the database only, so the page still offers "Run". The update has no
  // condition and reaches every row of the table, and it must come after 'Waiting for you', when
  // the action is held.
  runSql(orvo.root, "UPDATE pending_effects SET state = 'invalidated', resolved_at = 1")
  await button(page, 'Run').click()
  await page.getByText('This approval is no longer valid. The action was not run.').waitFor()
  await button(page, 'Run').waitFor({ state: 'detached' })
})

test('the second click of a double click on "Send" does not stop the task', async () => {
  const { here, release } = pause()
  orvo.service.model([say('I look. '), here, say('Rye it is.')])
  await write(page, 'Bake rye')
  await shows('I look.')
  // The mouse is not moved: the press lands where `write` left the pointer, and `clickCount: 2`
  // marks it as the second press of a double click. The paused answer keeps the task running, so
  // there is something a stray click could stop.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  // Time for a stop to arrive before the answer goes on.
  await untilStill(page)
  release()
  await answered('Rye it is.')
})

test('a message goes once however often Enter is pressed, and what is typed meanwhile stays as the draft', async () => {
  orvo.service.model([say('Rye it is.')])
  await attach('rye.txt')
  // Freezing the process keeps the first send unanswered while the page goes on taking keys, so
  // the second Enter and the typing fall into that gap.
  process.kill(orvo.pid, 'SIGSTOP')
  try {
    await messageField(page).fill('Bake rye')
    await page.keyboard.press('Enter')
    await page.keyboard.press('Enter')
    await page.keyboard.type(' and spelt')
  } finally {
    // The process must be woken even when a step above throws, since later tests share it.
    process.kill(orvo.pid, 'SIGCONT')
  }
  await answered('Rye it is.')
  // The message text and the attachment's name are read without a gap: 'Bake rye' followed by
  // 'rye.txt'.
  expect(await userMessages(page)).toEqual(['Bake ryerye.txt'])
  expect(await button(page, 'Remove rye.txt').count()).toBe(0)

  // Going to another task and back shows that the draft is kept per task. It was typed as ' and
  // spelt' and returns without the leading space.
  await openNewTask(orvo)
  expect(await fieldText()).toBe('')
  await goTo(page, `/conversation/${taskId}`)
  await expect.poll(fieldText).toBe('and spelt')
})

test('"Try again" goes on with the request and its steering, and leaves draft and attachments alone', async () => {
  const { here, release } = pause()
  // The first request ends in a tool call, the second, which would carry the tool's result, fails
  // with 400, and the third answers the retry.
  orvo.service.model([say('I look. '), here, call('list_dir', { path: '.' })], fails(400, 'No.'), [
    say('Both done.'),
  ])
  await write(page, 'Bake rye')
  await shows('I look.')
  await write(page, 'And spelt')
  // The emptied field shows that the steering message was taken while the first answer is still
  // held, before `release` lets the turn go on.
  await expect.poll(fieldText).toBe('')
  release()
  await button(page, 'Try again').waitFor()
  await messageField(page).fill('For later')
  await attach('later.txt')
  await button(page, 'Try again').click()

  await answered('Both done.')
  expect(lastAsked()).toMatch(/Bake rye.*And spelt/)
  expect(lastAsked()).not.toContain('later')
  // The retry appears as a user message of its own that joins the request and its steering, hence
  // the third entry 'Bake ryeAnd spelt'.
  expect(await userMessages(page)).toEqual(['Bake rye', 'And spelt', 'Bake ryeAnd spelt'])
  expect([await fieldText(), await button(page, 'Remove later.txt').count()]).toEqual(['For later', 1])
})

test('a message that the full disk refuses says so, and stays in the field', async () => {
  const { here, release } = pause()
  orvo.service.model([say('I begin. '), here])
  await write(page, 'Find mills')
  await shows('I begin.')
  const fail = "SELECT RAISE(ABORT, 'database or disk is full')"
  // The trigger makes each insert into `queued_turns` abort with a full-disk message, so no disk
  // has to be filled. It matters only for a message sent while a turn is running, which is why the
  // first answer is held.
  runSql(orvo.root, `CREATE TRIGGER full_disk BEFORE INSERT ON queued_turns BEGIN ${fail}; END`)
  // The database outlives this test, so a trigger left behind would refuse queued messages in
  // later ones.
  onTestFinished(() => runSql(orvo.root, 'DROP TRIGGER full_disk'))
  await write(page, 'Bake rye')
  await shows('Not sent. The disk is full.')
  expect(await fieldText()).toBe('Bake rye')
  release()
})

test('a queued message that a stop discards says that it was not sent, and stays above later ones', async () => {
  const { here, release } = pause()
  onTestFinished(release)
  orvo.service.model([say('I begin. '), here])
  await write(page, 'Find mills')
  await shows('I begin.')
  // A message is queued, not steered, only behind another.
  runSql(
    orvo.root,
    `INSERT INTO queued_turns (id, conversation_id, thread_id, client_message_id, parts, created_at)
     VALUES ('first', '${taskId}', '${threadId}', 'first', '[{"v":1,"type":"text","text":"Rye"}]', 1)`,
  )
  // With the planted row ahead of it, this message is queued too, which gives the count of 2
  // below.
  await write(page, 'And spelt')
  await page.getByText('2 messages waiting').waitFor()
  await button(page, 'Stop this task').click()
  await shows('Not sent. The task was stopped.')
  orvo.service.model([say('Oats it is.')])
  await write(page, 'Bake oats')
  await answered('Oats it is.')
  // The discarded message keeps its place above 'Bake oats', and its notice is read as part of its
  // text. The planted 'Rye' does not appear as a user message.
  expect(await userMessages(page)).toEqual([
    'Find mills',
    'And speltNot sent. The task was stopped.',
    'Bake oats',
  ])
})

test('a stopped turn is continued, and a suggestion is sent, without touching the draft', async () => {
  const { here, release } = pause()
  // The scripts serve, in order, the turn that is stopped, its continuation and the suggestion.
  orvo.service.model(
    [say('I begin. '), here],
    [search('s', 'mills'), searchResult('s', 'https://example.com/'), say('Three mills.')],
    [say('They hold.')],
  )
  await write(page, 'Find mills')
  await shows('I begin.')
  await button(page, 'Stop this task').click()
  await button(page, 'Continue').waitFor()
  // The exact match shows that the partial answer survives the stop with nothing added to it.
  expect(await page.locator('[data-role=agent]').textContent()).toBe('I begin.')
  await messageField(page).fill('For later')
  await button(page, 'Continue').click()
  release()
  await button(page, 'Check these sources again').click()
  await answered('They hold.')
  // "Continue" sends the request again as a message of its own, so 'Find mills' stands twice.
  expect(await userMessages(page)).toEqual(['Find mills', 'Find mills', 'Check these sources again'])
  expect(await fieldText()).toBe('For later')
})

test('an edit of the last message replaces its answer; however it ends, it gives the draft back', async () => {
  orvo.service.model([say('Rye it is.')], [say('Spelt it is.')])
  await write(page, 'Bake rye')
  await answered('Rye it is.')
  await messageField(page).fill('For later')
  await attach('later.txt')
  // Reads text and attachment count together, because an edit has to set both aside and bring both
  // back: ['For later', 1] becomes ['Bake rye', 0] and then ['For later', 1] again.
  const composed = async () => [await fieldText(), await button(page, 'Remove later.txt').count()]

  await button(page, 'Edit & retry').click()
  expect(await composed()).toEqual(['Bake rye', 0])
  await button(page, 'Cancel').click()
  await expect.poll(composed).toEqual(['For later', 1])

  await button(page, 'Edit & retry').click()
  await write(page, 'Bake spelt')
  await answered('Spelt it is.')
  // Ignoring case covers both the old request 'Bake rye' and the old answer 'Rye it is.'.
  expect(await transcript(page).textContent()).not.toMatch(/rye/i)
  await expect.poll(composed).toEqual(['For later', 1])

  await button(page, 'Edit & retry').click()
  await openNewTask(orvo)
  await goTo(page, `/conversation/${taskId}`)
  // Leaving in the middle of an edit loses neither text: the edited message comes first, then the
  // draft after a blank line.
  await expect.poll(fieldText).toBe('Bake spelt\n\nFor later')

  // The field now holds the joined text, so it is reset to give the reload below the same starting
  // point.
  await messageField(page).fill('For later')
  await button(page, 'Edit & retry').click()
  await page.reload()
  await expect.poll(fieldText).toBe('Bake spelt\n\nFor later')
})

test('a reload in the middle of an answer doubles none of it', async () => {
  const { here, release } = pause()
  orvo.service.model([say('First half. '), here, say('Second half.')])
  await write(page, 'Tell me')
  await shows('First half.')
  await page.reload()
  await shows('First half.')
  release()
  await answered('Second half.')
  // The global match lists each occurrence in order, so a part shown twice would add an entry and
  // fail the comparison.
  expect((await transcript(page).textContent())?.match(/Tell me|(First|Second) half/g)).toEqual([
    'Tell me',
    'First half',
    'Second half',
  ])
})

test('what is added to an answer stands in view below it, and the answer stays when the agent takes that up', async () => {
  const { here, release } = pause()
  orvo.service.model([say('A line.\n\n'.repeat(40)), here], [say('Rye too.')])
  await write(page, 'Report.')
  await transcript(page).getByText('A line.').last().waitFor()
  await write(page, 'Add rye.')
  const addition = page.locator('[data-turn-id]').getByText('Add rye.')
  await addition.waitFor()
  await untilStill(page)
  // An element without a box counts as 0, so a hidden addition would fail the first comparison
  // below instead of throwing.
  const top = async (element: Locator) => (await element.boundingBox())?.y ?? 0
  expect(await top(addition)).toBeGreaterThan(await top(transcript(page)))
  expect(await top(addition)).toBeLessThan(await top(messageField(page)))
  release()
  await answered('Rye too.')
  expect(await transcript(page).innerText()).toMatch(/A line\.\s+Add rye\.\s+Worked for \d+s\s+Rye too\./)
})

test('a long answer is read from its start; the transcript follows only while the reader is at its end', async () => {
  const toLatest = button(page, 'Scroll to latest message')
  // Scroll positions can be fractional, so less than 2 pixels from the end counts as the end: 2000
  // - 1399.5 - 600 leaves 0.5.
  const position = () =>
    transcript(page).evaluate(({ scrollTop, scrollHeight, clientHeight }) => ({
      top: scrollTop,
      atEnd: scrollHeight - scrollTop - clientHeight < 2,
    }))
  // By default the message goes through `orvo.send` and not the composer, so the answer arrives
  // without the reader having done anything on the page.
  async function longAnswer(
    name: string,
    send = (text: string): Promise<unknown> => orvo.send(taskId, text),
  ) {
    orvo.service.model([say(`${'A line.\n\n'.repeat(40)}${name} ends.`)])
    await send(name)
    await answered(`${name} ends.`)
    await untilStill(page)
  }
  await longAnswer('One')
  await expect.poll(position).toMatchObject({ atEnd: true })
  // The scroll bar has not moved the column away from the composer.
  const { x, width } = (await messageField(page).boundingBox()) ?? {}
  expect(await transcript(page).getByText('One ends.').boundingBox()).toMatchObject({ x, width })

  // Here the reader sends from the composer. The new message then moves to 12 pixels below the
  // transcript's top, and the long answer runs on out of view, so the button to the latest message
  // appears.
  await longAnswer('Two', text => write(page, text))
  await toLatest.waitFor()
  const message = await page.getByRole('article', { name: 'User message' }).last().boundingBox()
  const region = await transcript(page).boundingBox()
  expect(Math.round((message?.y ?? 0) - (region?.y ?? 0))).toBe(12)

  // Back at the end, the transcript follows the next answer again; after 'Home' it has to stay at
  // 0 while 'Four' arrives.
  await toLatest.click()
  await longAnswer('Three')
  await expect.poll(position).toMatchObject({ atEnd: true })

  await transcript(page).press('Home')
  await expect.poll(position).toMatchObject({ top: 0 })
  await longAnswer('Four')
  expect(await position()).toMatchObject({ top: 0 })
})

test('a task that does not exist says so', async () => {
  await goTo(page, `/conversation/${crypto.randomUUID()}`)
  await page.getByRole('alert').getByText('This task could not be opened:').waitFor()
})
