/*
 * Checks the pages for remembered facts and for usage, above all that a failed load is told apart
 * from an empty result. Both tests use one app, started before the first and ended after the last,
 * and each breaks and mends a table of its own. The order inside a test matters: the first load,
 * then the data, then the figures derived from it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { goTo } from '../harness/page/interface.ts'
import { flawsOf } from '../harness/page/screen-checks.ts'
import { button } from '../harness/page/task-screen.ts'
import { type ReadyOrvo, startReadyOrvo } from '../harness/ready-orvo.ts'
import { breakTable, runSql } from '../harness/stored-data.ts'

let orvo: ReadyOrvo
beforeAll(async () => {
  orvo = await startReadyOrvo({ fixture: 'reply' })
})
afterAll(() => orvo.end())

test('facts are taught, found and forgotten, and a list that failed is never called empty', async () => {
  const { page } = orvo
  const mend = breakTable(orvo.root, 'memory_docs')
  await goTo(page, '/customize/memory')
  await page.getByRole('alert').getByText('Memory could not be read.').waitFor()
  // Read once the alert is up, when a wrong claim of emptiness would stand beside it.
  expect(await page.getByText(/No memories yet|0 facts/).count()).toBe(0)
  mend()
  await button(page, 'Try again').click()
  await page.getByText('No memories yet').waitFor()

  const draft = page.getByRole('textbox', { name: 'What should Orvo remember?' })
  // The first and the last are the same fact once line breaks and outer spaces are evened out, so
  // three entries make two facts.
  for (const fact of ['I bake\nrye bread.', 'We close on Mondays.', ' I bake rye bread. ']) {
    await draft.fill(fact)
    await button(page, 'Remember').click()
    // The field empties when the fact has been taken, so the next one is not typed over it.
    await expect.poll(() => draft.inputValue()).toBe('')
  }
  const facts = page.getByRole('main').getByRole('listitem')
  await page.getByRole('textbox', { name: 'Search remembered facts' }).fill('rye')
  // The text runs together because textContent puts nothing between the fact, its origin and the
  // button's label.
  await expect
    .poll(() => facts.allTextContents())
    .toEqual(['I bake rye bread.You said · Used in new tasksForget'])
  // The number counts the whole memory, not the matches: the search for rye shows one fact of two.
  await page.getByText('2 facts').waitFor()
  expect(await flawsOf(page)).toEqual([])

  // The search is still on, so there is a single row and a single button to press. What remains is
  // the fact about Mondays.
  await button(page, 'Forget').click()
  await page.getByText('No matching memories').waitFor()
  await page.getByText('1 fact', { exact: true }).waitFor()
})

test('usage is split by who paid and read by keyboard, and a failure never says that nothing was spent', async () => {
  const { page } = orvo
  // Gives the page's figures in the order they appear, amounts and request counts by turns.
  const figures = () => page.getByRole('definition').allTextContents()
  const range = (name: string) => page.getByRole('radio', { name })
  await goTo(page, '/customize/usage')
  await page.getByText('No usage recorded yet').waitFor()

  const now = Date.now()
  // Written straight into the database while the page is open. 1,500,000 millionths are $1.50 and
  // 250,000 are $0.25, $1.75 together; 12,000 and 345 tokens read as 12k.
  runSql(
    orvo.root,
    `INSERT INTO usage_events (id, at, model, input_tokens, micro_usd, source)
     VALUES ('a', ${now}, 'large', 12000, 1500000, 'included'), ('b', ${now}, 'large', 345, 250000, 'own_key')`,
  )
  // An arrow key moves a group of radio buttons on to its next choice, and the new range loads the
  // rows just written.
  await range('7 days').press('ArrowRight')
  await expect
    .poll(figures)
    .toEqual(['$1.75', '2 requests', '$1.50', '1 request', '$0.25', '1 request', '$1.75 · 12k tokens'])
  await page.keyboard.press('Tab')
  await page.getByText(/^\d{4}-\d\d-\d\d · \$1\.75$/).waitFor()
  expect(await flawsOf(page)).toEqual([])

  const mend = breakTable(orvo.root, 'usage_events')
  // A range not yet shown has to be loaded, and so meets the broken table.
  await range('Last month').click()
  await page.getByRole('alert').getByText('Usage could not be loaded.').waitFor()
  // Unknown amounts read as dashes, since a zero would claim that nothing was spent.
  expect(await figures()).toEqual(['—', '', '—', '', '—', ''])
  expect(await page.getByText('Nothing was spent').count()).toBe(0)
  mend()
  await button(page, 'Try again').click()
  // The two events are from today, so last month is truly empty, and may now be called so.
  await page.getByText('Nothing was spent in this range.').waitFor()
})
