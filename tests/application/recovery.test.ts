/*
 * Starts the application on data folders that are damaged, foreign, full or marked as failing, and
 * checks what it offers and what it leaves on disk. A test prepares a home, starts the application
 * in it, often presses a button in the recovery box, and then reads files, the exit code or the
 * window that follows. Some buttons end the process and leave a successor in the same home, which
 * has to be found and ended separately.
 */
import { spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import {
  closeSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { appendMessage, closeDb, openDb, startConversation } from '../../src/main/db/index.ts'
import { LOCAL_AGENT_ID, LOCAL_USER_ID } from '../../src/shared/identifiers.ts'
import type { MessagePart } from '../../src/shared/tasks/message-parts.ts'
import { copyBuild } from '../harness/built-files.ts'
import { INTERFACE, launchOrvo, type OrvoProcess, startOrvo, successorIn } from '../harness/orvo.ts'
import { untilReady } from '../harness/page/interface.ts'
import { completeFirstRun } from '../harness/ready-orvo.ts'
import { tempFolder } from '../harness/temp-folder.ts'

/**
 * The order counts, as press compares the labels as a list.
 */
const ALL = ['Quit', 'Set data aside and restart', 'Open read-only', 'Copy diagnostics']
/**
 * The box without the offer to read. It comes after a read-only attempt has failed, and for a
 * database that is empty or gone.
 */
const WITHOUT_READING = ALL.filter(label => label !== 'Open read-only')

function newHome(): string {
  const home = tempFolder()
  mkdirSync(join(home, 'data'))
  return home
}

/** Leaves a data folder as a person's is. */
async function startOnce(home: string): Promise<void> {
  completeFirstRun(join(home, 'data'))
  const orvo = await startOrvo({ home })
  await untilReady(orvo.page)
  // The quit must be complete, because tests go on to change the database file directly.
  expect(await orvo.quit()).toBe(0)
}

/**
 * For starts that may stop at a box or exit: it waits for neither and leaves that to the test.
 */
function launch(home: string, program?: string): OrvoProcess {
  const orvo = launchOrvo({ home, program })
  onTestFinished(orvo.end)
  return orvo
}

/** Waits for a box with just these buttons, presses one, and answers what the box had said. */
async function press(orvo: OrvoProcess, label: string, buttons: string[]): Promise<string> {
  const box = () => orvo.pageAt('https://orvo/')
  const shown = async () =>
    (await box())
      .getByRole('button')
      .allTextContents()
      .catch(() => []) // The last box, as it closes.
  await expect.poll(shown).toEqual(buttons)
  // Read before the click, since the click can close the box.
  const text = await (await box()).locator('.detail').textContent()
  // The application may end, and the box with it, before the click is reported.
  await (await box())
    .getByRole('button', { name: label })
    .click()
    .catch(() => {})
  return text ?? ''
}

test('a damaged database can be set aside, and a new one begins', async () => {
  const home = newHome()
  // 20 characters 500 times make 10,000 bytes, without the header of an SQLite file.
  const damaged = 'This is no database.'.repeat(500)
  writeFileSync(join(home, 'data/app.sqlite'), damaged)
  const orvo = launch(home)
  // Reading fails as well, so a second box follows that no longer offers it.
  expect(await press(orvo, 'Open read-only', ALL)).toContain('It looks damaged.')
  expect(await press(orvo, 'Set data aside and restart', WITHOUT_READING)).toContain(join(home, 'data'))

  expect(await orvo.exited).toBe(0)
  const successor = await successorIn(home)
  onTestFinished(successor.end)
  const [aside = ''] = readdirSync(home).filter(name => name.startsWith('data.broken-'))
  expect(readFileSync(join(home, aside, 'app.sqlite'), 'utf8')).toBe(damaged)
})

test('a packaged application that was built for another Node.js says so, and touches no data', async () => {
  const home = newHome()
  const program = join(home, 'orvo')
  copyBuild(program, '1.0.0')
  const about = join(program, 'package.json')
  const builtWith = { node: '18.20.5', modules: '108' }
  writeFileSync(about, JSON.stringify({ ...JSON.parse(readFileSync(about, 'utf8')), builtWith }))
  const orvo = launch(home, program)
  expect(await press(orvo, 'Quit', ['Quit', 'Copy diagnostics'])).toContain('This copy needs Node.js 18')
  expect(await orvo.exited).toBe(1)
  // The refusal comes before anything is written: the folder that newHome made is still empty.
  expect(readdirSync(join(home, 'data'))).toEqual([])
})

test('what can be read again opens in a window, and nothing is written to it', async () => {
  const home = newHome()
  await startOnce(home)
  const database = join(home, 'data/app.sqlite')
  const whole = readFileSync(database)
  writeFileSync(database, 'Half of it was copied back')

  const orvo = launch(home)
  // The box must be up before the file is mended. Mended earlier, the start could find a good
  // database and show no box.
  await orvo.pageAt('https://orvo/')
  writeFileSync(database, whole)
  await press(orvo, 'Open read-only', ALL)
  const page = await orvo.pageAt(INTERFACE)
  await untilReady(page)
  expect(orvo.printed()).toContain('boot.degraded')
  expect(await orvo.quit()).toBe(0)
  expect(readFileSync(database).equals(whole)).toBe(true)
})

test('a failed migration puts the old database back and shows it', async () => {
  const home = newHome()
  await startOnce(home)
  storeTask(home)
  // As if an update brought the last migrations anew; their tables are in the way.
  const database = join(home, 'data/app.sqlite')
  const db = new Database(database)
  // Versions below 7 stay on record, so the start takes 7 and later for pending.
  db.exec('DELETE FROM schema_migrations WHERE version >= 7')
  db.close()
  const before = readFileSync(database)

  const orvo = await startOrvo({ home })
  onTestFinished(orvo.end)
  await tasksIn(orvo.page).getByText('Bread').waitFor()
  await orvo.page.getByText('An update to the local database did not finish.').waitFor()
  expect(orvo.printed()).toContain('restored-from-backup')
  expect(readFileSync(database).length).toBe(before.length)
})

test('a version that has failed three times offers the way back', async () => {
  const home = newHome()
  const ledger = join(home, 'data/boot-ledger.json')
  // The ledger as three failed starts would leave it. With lastGoodVersion present the box also
  // offers the reinstall; the test below that leaves it out expects no such button.
  const failing = { version: '0.1.0', consecutiveFailures: 3, lastGoodVersion: '0.0.9' }
  writeFileSync(ledger, JSON.stringify(failing))
  const orvo = launch(home)
  const buttons = [
    'Quit',
    'Try again',
    'Set data aside and restart',
    'Reinstall the previous version',
    'Copy diagnostics',
  ]
  const text = await press(orvo, 'Reinstall the previous version', buttons)
  expect(text).toMatch(/^The last three launches all failed at the same point\./)
  expect(await orvo.exited).toBe(1)
  expect(JSON.parse(readFileSync(ledger, 'utf8'))).toMatchObject({ ...failing, badVersions: ['0.1.0'] })
})

// One path does not exist, the other is a program that exits at once with a failure: a missing
// engine and one that does not start.
test.each(['/nowhere/chromium', '/usr/bin/false'])(
  'a person whose web engine was %s is let in once they have one that starts',
  async ORVO_BROWSER => {
    const home = newHome()
    // Three failures is the count at which other tests meet a box. Here the next start must open
    // normally instead, as the fault lay in the engine.
    for (let start = 0; start < 3; start++) {
      const orvo = launchOrvo({ home, env: { ORVO_BROWSER } })
      expect(await orvo.exited).toBe(1)
    }
    const logged = readFileSync(join(home, 'data/logs/main.log'), 'utf8')
    expect(logged.match(/"boot.phase.failed"/g)).toHaveLength(3)
    await startOnce(home)
  },
)

test('after three failed starts a person can try again, as what was wrong may be mended', async () => {
  const home = newHome()
  const ledger = join(home, 'data/boot-ledger.json')
  writeFileSync(ledger, JSON.stringify({ version: '0.1.0', consecutiveFailures: 3 }))
  const orvo = launch(home)
  await press(orvo, 'Try again', ['Quit', 'Try again', 'Set data aside and restart', 'Copy diagnostics'])
  expect(await orvo.exited).toBe(0)
  const successor = await successorIn(home)
  onTestFinished(successor.end)
  // The count may return to 0 a moment after the successor is found, hence the poll.
  await expect.poll(() => JSON.parse(readFileSync(ledger, 'utf8')).consecutiveFailures).toBe(0)
})

test.each(['emptied', 'deleted'])('a database that was %s is not taken for a new one', async loss => {
  const home = newHome()
  await startOnce(home)
  // The folder shows earlier use, so an absent or zero-byte database must count as a loss and not
  // as a first start.
  mkdirSync(join(home, 'data/rollouts/one'), { recursive: true })
  const database = join(home, 'data/app.sqlite')
  if (loss === 'emptied') writeFileSync(database, '')
  else rmSync(database)
  expect(await press(launch(home), 'Quit', WITHOUT_READING)).toContain('It looks damaged.')
})

/** Leaves a task called "Bread" with one message. */
function storeTask(home: string): void {
  const db = openDb({ path: join(home, 'data/app.sqlite') })
  const [id, threadId] = [randomUUID(), randomUUID()]
  const people = {
    userEntityId: LOCAL_USER_ID,
    agentEntityId: LOCAL_AGENT_ID,
    createdByEntityId: LOCAL_USER_ID,
  }
  startConversation(db, { id, threadId, title: 'Bread', cwd: home, ...people })
  const parts: MessagePart[] = [{ v: 1, type: 'text', text: 'How long does it rise?' }]
  appendMessage(db, { conversationId: id, authorId: LOCAL_USER_ID, parts })
  closeDb(db)
}

/** Overwrites a page of a table; a small table has no other. */
function damage(home: string, table: string): void {
  const path = join(home, 'data/app.sqlite')
  const db = openDb({ path })
  const { rootpage } = db.prepare('SELECT rootpage FROM sqlite_schema WHERE name = ?').get(table) ?? {}
  const pageBytes = Number(db.prepare('PRAGMA page_size').get()?.page_size)
  // Closed before the raw write, so that SQLite does not write over the damage from its own cache.
  closeDb(db)
  const file = openSync(path, 'r+')
  // SQLite numbers its pages from 1: with pages of 4096 bytes, root page 5 begins at (5 - 1) *
  // 4096 = 16384. Filled with x, it is no valid b-tree page.
  writeSync(file, Buffer.alloc(pageBytes, 'x'), 0, pageBytes, (Number(rootpage) - 1) * pageBytes)
  closeSync(file)
}

const DAMAGED_READ_ONLY = 'Orvo opened your data read-only, so nothing can be changed. It looks damaged.'
const tasksIn = (page: Page) => page.getByRole('navigation', { name: 'Tasks' })

test('damage that shows only at work hides no task, and the data can be opened read-only', async () => {
  const home = newHome()
  await startOnce(home)
  storeTask(home)
  // Damage to messages lets the start succeed, so it turns up in the window; damage to
  // queued_turns, in the next test, stops the start at a box.
  damage(home, 'messages')
  const orvo = await startOrvo({ home })
  onTestFinished(orvo.end)
  await tasksIn(orvo.page).getByText('Bread').waitFor()
  await orvo.page.getByText('Part of your data is damaged and cannot be read.').waitFor()
  // Here the button is in the window and not in a box, and it takes a restart: the process exits
  // with 0 and its successor opens read-only.
  await orvo.page.getByRole('button', { name: 'Open read-only' }).click()
  expect(await orvo.exited).toBe(0)
  const successor = await successorIn(home)
  onTestFinished(successor.end)
  await successor.page.getByText(DAMAGED_READ_ONLY).waitFor()
  await tasksIn(successor.page).getByText('Bread').waitFor()
})

test('damage to the list of tasks is found at the start', async () => {
  const home = newHome()
  await startOnce(home)
  storeTask(home)
  damage(home, 'queued_turns')
  const orvo = launch(home)
  expect(await press(orvo, 'Open read-only', ALL)).toContain('It looks damaged.')
  // From the box the same process goes on to open the window, so no successor is looked for.
  const page = await orvo.pageAt(INTERFACE)
  await tasksIn(page).getByText('Bread').waitFor()
  await page.getByText(DAMAGED_READ_ONLY).waitFor()
})

test('damaged settings and a damaged ledger cost a person nothing but what was damaged', async () => {
  const home = newHome()
  const settings = join(home, 'data/settings.json')
  writeFileSync(settings, '{"model": {"tier"')
  writeFileSync(join(home, 'data/boot-ledger.json'), 'x')
  const orvo = await startOrvo({ home })
  onTestFinished(orvo.end)
  await untilReady(orvo.page)
  // The broken text is kept under another name, while the settings file itself is valid again,
  // with the tier at auto.
  expect(readFileSync(`${settings}.damaged`, 'utf8')).toBe('{"model": {"tier"')
  expect(JSON.parse(readFileSync(settings, 'utf8'))).toMatchObject({ model: { tier: 'auto' } })
})

test("somebody's own folder is neither used as the data folder nor touched", async () => {
  const home = newHome()
  mkdirSync(join(home, 'data/runtime'))
  for (const file of ['thesis.txt', 'runtime/notes.txt']) writeFileSync(join(home, 'data', file), 'mine')
  const orvo = launch(home)
  expect(await press(orvo, 'Quit', ['Quit', 'Copy diagnostics'])).toContain('already holds files')
  expect(await orvo.exited).toBe(1)
  const left = readdirSync(join(home, 'data'), { recursive: true })
  expect(left.sort()).toEqual(['runtime', 'runtime/notes.txt', 'thesis.txt'])
})

// One moment lies early, when the log reports the ledger step; the other is when the start is
// complete.
test.each(['"boot-ledger","ms"', 'boot.ready'])('a start that is quit at %s has not failed', async moment => {
  const home = newHome()
  const orvo = launch(home)
  // Polled every 5 ms to quit close to the moment; with a slower poll the start could be well past
  // the early one.
  await expect.poll(orvo.printed, { interval: 5 }).toContain(moment)
  expect(await orvo.quit()).toBe(0)
  const ledger = JSON.parse(readFileSync(join(home, 'data/boot-ledger.json'), 'utf8'))
  expect(ledger.consecutiveFailures).toBe(0)
})

test('on a full disk a person can still read what they have', async ({ skip }) => {
  const home = newHome()
  const data = join(home, 'data')
  // A file system of 64 MB in memory, laid over the data folder alone, can be filled without
  // filling the real disk.
  const mount = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=64m', 'tmpfs', data])
  if (mount.status !== 0) skip('Only root can make a small disk, and only on Linux.')
  // Lazy, so that it is detached even while something still has a file open in it.
  onTestFinished(() => void spawnSync('umount', ['--lazy', data]))
  await startOnce(home)
  // dd writes until the disk is full and then fails, so its status is not checked.
  spawnSync('dd', ['if=/dev/zero', `of=${join(data, 'film')}`, 'bs=4k'])

  const orvo = launch(home)
  // The file in which the window's engine tells its debug port needs room too.
  symlinkSync(join(home, 'port'), join(data, 'Partitions/orvo-app/DevToolsActivePort'))
  const withoutSettingAside = ALL.filter(label => label !== 'Set data aside and restart')
  expect(await press(orvo, 'Open read-only', withoutSettingAside)).toMatch(
    /^The local database could not be opened. There is no space left on the disk./,
  )
  const page = await orvo.pageAt(INTERFACE)
  await page.getByText('nothing can be changed. There is no space left on the disk.').waitFor()
  expect(await orvo.quit()).toBe(0)

  // With room again, an ordinary start and quit must work on the same data.
  rmSync(join(data, 'film'))
  await startOnce(home)
})
