/*
 * Measures how long it takes to go from one screen to another by keyboard, with a data folder that
 * holds many files, saved tasks and facts. The files are stored before the application starts on
 * that folder, the rest is added through the running application. Each change of screen is then
 * made once unmeasured and compared with a key in a bare input.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { goTo, setWindowSize } from '../../tests/harness/page/interface.ts'
import { startReadyOrvo } from '../../tests/harness/ready-orvo.ts'
import { storeFiles } from '../../tests/harness/stored-data.ts'
import { compare } from '../runner.ts'
import { bareKey, keyToPaint } from './key-to-paint.ts'

// As many as each query answers.
const FILES = 500
const SAVED_TASKS = 200
const FACTS = 500

/** Each change of screen: the route it starts from, the control that is pressed there, and words of the next screen. */
const CHANGES = [
  { to: `${FILES} files`, from: '/', control: 'Library', shows: 'Note 49' },
  { to: `${SAVED_TASKS} saved tasks`, from: '/files', control: 'Workflows', shows: 'Run when you want it' },
  { to: 'the settings', from: '/files', control: 'Settings', shows: 'Notification sound' },
  { to: 'the connections', from: '/customize/settings', control: 'Connections', shows: 'Google Calendar' },
  { to: `${FACTS} facts`, from: '/customize/connections', control: 'Memory', shows: 'You said' },
  { to: 'the usage', from: '/customize/memory', control: 'Usage', shows: 'Last month' },
]

const home = mkdtempSync(join(tmpdir(), 'orvo-home-'))
/**
 * Chosen here because the files are stored under this id before the task exists; the task is
 * created with the same id later.
 */
const conversationId = crypto.randomUUID()
await storeFiles(join(home, 'data'), conversationId, FILES)
const orvo = await startReadyOrvo({ home })
const { page } = orvo
try {
  await orvo.createTask({ id: conversationId, title: 'Notes' })
  for (let n = 0; n < SAVED_TASKS; n++) {
    await orvo.mutate('savedTasks.save', { conversationId, title: `Task ${n}`, instruction: 'Again.' })
  }
  for (let n = 0; n < FACTS; n++) await orvo.mutate('memories.commit', { summary: `Fact number ${n}.` })
  await setWindowSize(page, 1200, 800)

  for (const { to, from, control, shows } of CHANGES) {
    async function change(): Promise<number> {
      await goTo(page, from)
      // The words must be gone from the starting screen, or the condition below would hold before
      // the new screen is there.
      await page.getByText(shows).first().waitFor({ state: 'detached' })
      // The control only gets the focus here, so the time starts with the Enter key and leaves out
      // finding it.
      await page.getByRole('navigation').getByText(control, { exact: true }).last().focus()
      return keyToPaint(page, 'Enter', `document.querySelector('main').textContent.includes('${shows}')`)
    }
    // The first time loads the screen and its data.
    await change()
    await compare({
      what: `going to ${to}, against a key in a bare text field`,
      ours: change,
      // The bare input is added to whichever screen the last change ended on, and removed again.
      baseline: () => bareKey(page),
      target: { times: 3 },
      rounds: 15,
    })
  }
} finally {
  await orvo.end()
  // The folder goes last, once the application that uses it has ended.
  rmSync(home, { recursive: true, force: true, maxRetries: 10 })
}
