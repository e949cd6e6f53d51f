/*
 * Creates a thousand tasks and measures two things in the search palette over them: opening it,
 * and narrowing a search by one more letter. Each is compared with a key in a bare input. Both go
 * through `withPalette`, which opens the palette, hands over the time that took and closes it
 * again.
 */
import { setWindowSize } from '../../tests/harness/page/interface.ts'
import { startReadyOrvo } from '../../tests/harness/ready-orvo.ts'
import { compare } from '../runner.ts'
import { bareKey, keyToPaint } from './key-to-paint.ts'

const TASKS = 1000
const SUBJECTS = ['menu', 'memo', 'invoices', 'ovens', 'flour', 'rents', 'suppliers']

const orvo = await startReadyOrvo({ fixture: 'reply' })
const { page } = orvo
const field = page.getByRole('combobox', { name: 'Search tasks' })
try {
  for (let n = 0; n < TASKS; n++)
    await orvo.createTask({ title: `The ${SUBJECTS[n % SUBJECTS.length]} of week ${n}` })
  // Starts the measuring from a freshly loaded page that has all the tasks behind it.
  await page.reload()
  await setWindowSize(page, 1200, 800)

  const against = { baseline: () => bareKey(page), target: { times: 3 }, rounds: 15 }
  await compare({
    what: `opening the palette over ${TASKS} tasks, against a key in a bare text field`,
    ours: () => withPalette(async opened => opened),
    ...against,
  })
  await compare({
    what: 'a key in the palette, against the same',
    ours: () =>
      withPalette(async () => {
        // Filling in the first letters and waiting for their results stays outside the measured
        // time; only the third letter counts.
        await field.fill('me')
        await page.getByRole('group', { name: 'Results' }).waitFor()
        return keyToPaint(page, 'n', `document.querySelector('[role=option]').textContent.includes(': men')`)
      }),
    ...against,
  })
} finally {
  await orvo.end()
}

async function withPalette(measure: (openedMs: number) => Promise<number>): Promise<number> {
  const ms = await measure(
    await keyToPaint(page, 'ControlOrMeta+k', `document.querySelector('[role=option]')`),
  )
  await field.fill('')
  await field.press('Escape')
  // An option still in the document would meet the next opening's condition in its first frame.
  await field.waitFor({ state: 'detached' })
  return ms
}
