/*
 * Times the search palette over a thousand tasks, once for opening it and once for a further
 * letter in its search, each against a key in an input of its own. `keyToPaint` does the timing
 * for all three, and `withPalette` and `bareKey` restore the page after each run, so that the
 * rounds can alternate.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { setWindowSize, untilStill } from '../tests/harness/interface.ts'
import { startReadyOrvo } from '../tests/harness/ready-orvo.ts'
import { compare } from './runner.ts'

const TASKS = 1000
const SUBJECTS = ['menu', 'memo', 'invoices', 'ovens', 'flour', 'rents', 'suppliers']

const orvo = await startReadyOrvo({ fixture: 'reply' })
const { page } = orvo
const field = page.getByRole('combobox', { name: 'Search tasks' })
try {
  for (let n = 0; n < TASKS; n++)
    await orvo.createTask({ title: `The ${SUBJECTS[n % SUBJECTS.length]} of week ${n}` })
  await page.reload()
  await setWindowSize(page, 1200, 800)

  const against = { baseline: bareKey, target: { times: 3 }, rounds: 15 }
  await compare({
    what: `opening the palette over ${TASKS} tasks, against a key in a bare text field`,
    // Hands the opening time straight back, as nothing else is to be measured.
    ours: () => withPalette(async opened => opened),
    ...against,
  })
  await compare({
    what: 'a key in the palette, against the same',
    ours: () =>
      withPalette(async () => {
        // Two subjects, menu and memo, contain these letters. The n that follows leaves only menu,
        // so the first option can show that the search has caught up.
        await field.fill('me')
        await page.getByRole('group', { name: 'Results' }).waitFor()
        return keyToPaint('n', `document.querySelector('[role=option]').textContent.includes(': men')`)
      }),
    ...against,
  })
} finally {
  await orvo.end()
}

/** The milliseconds from a key press to the end of the first frame in which the condition holds. */
async function keyToPaint(key: string, condition: string): Promise<number> {
  await untilStill(page)
  // A key falls anywhere between two frames; without this it would always come right after one.
  await sleep(100 + Math.random() * 17)
  // `void` keeps this call from waiting for the promise, which cannot resolve before the key is
  // pressed. The listener sits in the capture phase and passes over Control and Meta, so a
  // shortcut is timed from its letter.
  await page.evaluate(`void (globalThis.painted = new Promise(resolve => {
    addEventListener('keydown', function onKey({ key, timeStamp }) {
      if (key === 'Control' || key === 'Meta') return
      removeEventListener('keydown', onKey, true)
      const onFrame = () =>
        ${condition} ? scheduler.postTask(() => resolve(performance.now() - timeStamp), { priority: 'user-blocking' }) : requestAnimationFrame(onFrame)
      requestAnimationFrame(onFrame)
    }, true)
  }))`)
  await page.keyboard.press(key)
  // Waits in the page for the promise and brings back its number.
  return page.evaluate<number>('painted')
}

async function withPalette(measure: (openedMs: number) => Promise<number>): Promise<number> {
  // The selector alone serves as the condition: null until the first option exists, an element
  // afterwards.
  const ms = await measure(await keyToPaint('ControlOrMeta+k', `document.querySelector('[role=option]')`))
  await field.fill('')
  await field.press('Escape')
  // Without this wait the next opening could find an option of the palette that is just closing.
  await field.waitFor({ state: 'detached' })
  return ms
}

async function bareKey(): Promise<number> {
  await page.evaluate(`document.body.insertAdjacentHTML('beforeend', '<input id=bare style="position: fixed; top: 0">')
    bare.focus()`)
  // The value has to be exactly one letter, which is why each run gets a new, empty input.
  const ms = await keyToPaint('n', `bare.value === 'n'`)
  await page.evaluate('bare.remove()')
  return ms
}
