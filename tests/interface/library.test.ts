/*
 * Checks the Library's two sides in a running app: the files that tasks have produced, and the
 * saved tasks that can be repeated on a schedule. Each test starts an app of its own and ends it
 * when the test is over, since both damage what is stored or lies on disk. The first goes from a
 * failed load through a long list to single files, and ends in the task a file belongs to. The
 * second follows one saved task from its schedule through a good and a failed run to its removal,
 * comparing the page with the stored record. Page errors are collected from early on and must be
 * none at the end.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { SavedTaskSummary } from '../../src/shared/tasks/tasks.ts'
import { standInWorld } from '../harness/outside-world.ts'
import { goTo, routeOf } from '../harness/page/interface.ts'
import { collectPageErrors, flawsOf } from '../harness/page/screen-checks.ts'
import { answerFileDialog, button, transcript } from '../harness/page/task-screen.ts'
import { pause, say } from '../harness/provider/model-script.ts'
import { startReadyOrvo } from '../harness/ready-orvo.ts'
import { breakTable, storeFiles } from '../harness/stored-data.ts'

test('every file is reached by scrolling, and opens, is saved or leads to its task', async () => {
  const { home, env, opened } = standInWorld()
  const conversationId = crypto.randomUUID()
  // The files are stored before the app starts, under an id whose conversation is created further
  // down with the same id.
  await storeFiles(join(home, 'data'), conversationId, 50)
  const orvo = await startReadyOrvo({ home, env })
  onTestFinished(orvo.end)
  const { page } = orvo
  const errors = collectPageErrors(page)
  await orvo.createTask({ id: conversationId, title: 'Budget' })

  // Makes reading the table fail until mend() is called. The reload below is needed because the
  // page may already hold what it had loaded.
  const mend = breakTable(orvo.root, 'conversations')
  await goTo(page, '/files/anything')
  await page.reload()
  await page.getByRole('alert').getByText('Your files could not be loaded.').waitFor()
  const sidebar = page.getByRole('navigation', { name: 'Tasks' })
  await sidebar.getByText('Your tasks could not be loaded.').waitFor()
  expect(await flawsOf(page)).toEqual([])
  mend()
  // The sidebar and the file list fail separately, and each recovers through its own button.
  await sidebar.getByRole('button', { name: 'Try again' }).click()
  await sidebar.getByText('Budget').waitFor()
  const files = page.getByRole('region', { name: 'Files' })
  await files.getByRole('button', { name: 'Try again' }).click()
  const menus = files.getByRole('button', { name: /^More options/ })
  // Each round focuses the last menu there is, which scrolls it into view and lets further rows
  // load, and then counts. It ends when the 50 stored files are there.
  await expect
    .poll(() =>
      menus
        .last()
        .focus()
        .then(() => menus.count()),
    )
    .toBe(50)
  expect(await flawsOf(page)).toEqual([])

  async function choose(action: string): Promise<void> {
    await button(page, 'More options for Note 7.md').click()
    await page.getByRole('menuitem', { name: action }).click()
  }
  await choose('Open')
  // What is opened is a file on disk, so its content is compared, not its path.
  await expect.poll(() => opened().map(path => readFileSync(path, 'utf8'))).toEqual(['# Note 7'])
  // Stands for a person correcting the file in another program. The copy saved next has to contain
  // the correction.
  for (const path of opened()) writeFileSync(path, '# Note 7, corrected')
  await choose('Save a copy…')
  await answerFileDialog(orvo, join(home, 'copy.md'))
  await expect.poll(() => readFileSync(join(home, 'copy.md'), 'utf8')).toBe('# Note 7, corrected')
  // Without the stored contents a copy cannot be made, and the page must say so and stay where it
  // is.
  rmSync(join(orvo.root, 'artifacts/blobs'), { recursive: true })
  await choose('Save a copy…')
  await page.getByText("Couldn't save the file.").waitFor()
  expect(routeOf(page)).toBe('/files/anything')

  // The row itself leads to the conversation the file came from, unlike Open in its menu.
  await files.getByRole('button', { name: /Note 7\.md Budget · / }).click()
  await expect.poll(() => routeOf(page)).toBe(`/conversation/${conversationId}`)
  expect(errors).toEqual([])
})

test('a saved task is scheduled by keyboard, paused, run and removed', async () => {
  const orvo = await startReadyOrvo()
  onTestFinished(orvo.end)
  const { page } = orvo
  const errors = collectPageErrors(page)
  const folder = join(orvo.workspace, 'shop')
  mkdirSync(folder)
  // The folder's last part, shop, is what the row shows as the place of work.
  const { id: conversationId } = await orvo.createTask({ cwd: folder })
  for (const title of ['Memo', 'Other']) {
    await orvo.mutate('savedTasks.save', { conversationId, title, instruction: 'Write it.' })
  }
  // Reads the record from the app. It gives undefined once the task is gone, which the end of the
  // test relies on.
  const stored = async () =>
    (await orvo.query<SavedTaskSummary[]>('savedTasks.list')).find(({ title }) => title === 'Memo')
  await goTo(page, '/files/workflows')
  const row = page.getByRole('group', { name: 'Memo' })
  const press = (name: string) => row.getByRole('button', { name }).click()
  async function choose(action: string): Promise<void> {
    await press('More options')
    await page.getByRole('menuitem', { name: action }).click()
  }
  await row.getByText('Run when you want it · shop').waitFor()

  await press('Repeat')
  await row.getByRole('combobox', { name: 'Repeat' }).press('Enter')
  await page.getByRole('option', { name: 'Every week' }).press('Enter')
  // Closing the list hands the focus back to its button. The Tabs that follow count from there, so
  // they must wait for it.
  await expect.poll(() => page.locator(':focus').getAttribute('aria-label')).toBe('Repeat')
  // Two Tabs lead on to the time, where the digits make 11:45. No key here picks a weekday, so the
  // 1 in the record is the one suggested.
  for (const key of ['Tab', 'Tab', '1', '1', '4', '5']) await page.keyboard.press(key)
  await expect
    .poll(stored)
    .toMatchObject({ schedule: 'weekly', scheduleWeekday: 1, scheduleHour: 11, scheduleMinute: 45 })
  const rows = page.getByRole('region', { name: 'Saved tasks' }).getByRole('group')
  expect(await rows.evaluateAll(rows => rows.map(row => row.ariaLabel))).toEqual(['Other', 'Memo'])
  const sidebarRow = page.getByRole('listitem').filter({ hasText: 'Untitled task' })
  await sidebarRow.getByRole('button', { name: 'More options' }).click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  // Deleting the conversation would leave the schedule in place, and the dialog says so. Escape
  // leaves without deleting, as the task is still needed.
  await page.getByRole('dialog').getByText('Its schedule remains').waitFor()
  await page.keyboard.press('Escape')
  await choose('Pause schedule')
  await row.getByText('Paused · shop').waitFor()

  await press('History')
  await row.getByText('No runs yet.').waitFor()
  const writing = pause()
  // The first step holds the run open, so that the history can be seen to say Running. The answer
  // follows after the release.
  orvo.service.model([writing.here, say('Written.')])
  await press('Run')
  await transcript(page).waitFor()
  // A run opens its conversation, so the way to the history leads back through the browser's
  // history.
  await page.goBack()
  await press('History')
  await row.getByText('Running').waitFor()
  writing.release()
  await row.getByText('Completed').waitFor()
  // The task's folder is gone, so the next run fails before the model is asked. No answer is
  // scripted for it.
  rmSync(folder, { recursive: true })
  await press('Run')
  await page.getByText('That task could not be started.').waitFor()
  await row.getByText('Last run: The folder').waitFor()
  await press('Change')
  // The newest run comes first: the failed one, then the completed one. The failed run is kept in
  // the history with its reason.
  await expect
    .poll(() => row.getByRole('listitem').allTextContents())
    .toEqual([expect.stringMatching(/^Failed.*folder/), expect.stringMatching(/^Completed/)])
  expect(await flawsOf(page)).toEqual([])

  await choose('Remove saved task')
  await page.getByRole('dialog', { name: 'Remove “Memo”?' }).getByRole('button', { name: 'Remove' }).click()
  // The dialog closes when the removal is done, so the record is read after that.
  await page.getByText('Remove “Memo”?').waitFor({ state: 'detached' })
  expect(await stored()).toBeUndefined()
  expect(errors).toEqual([])
})
