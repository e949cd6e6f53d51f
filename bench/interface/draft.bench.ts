/*
 * Measures how long a letter takes to appear in the message field when it already holds a very
 * long draft, and compares that with a plain textarea laid over the page. Both sides focus their
 * field first and then share `keyInDraft`, which acts on whatever has the focus.
 */
import type { Page } from 'playwright-core'
import { setWindowSize, untilReady } from '../../tests/harness/page/interface.ts'
import { messageField } from '../../tests/harness/page/task-screen.ts'
import { startReadyOrvo } from '../../tests/harness/ready-orvo.ts'
import { compare } from '../runner.ts'
import { keyToPaint } from './key-to-paint.ts'

const DRAFT_CHARS = 200_000
const LINE = 'Weigh the flour twice, let the dough rest overnight, and note the time in the log.\n'

const orvo = await startReadyOrvo({ fixture: 'reply' })
const { page } = orvo
try {
  await untilReady(page)
  await setWindowSize(page, 1200, 800)
  await compare({
    what: `a key in a draft of ${DRAFT_CHARS / 1000} KB, against the same in a field to which nothing listens`,
    async ours() {
      await messageField(page).focus()
      return keyInDraft(page)
    },
    async baseline() {
      // Width and font are copied from the real field so that both wrap the same text alike. The
      // page reaches the new element through its id, as the global `bare`.
      await page.evaluate(`{
        const { width, font } = getComputedStyle(document.querySelector('textarea'))
        document.body.insertAdjacentHTML('beforeend', '<textarea id=bare rows=10 style="position: fixed; top: 0"></textarea>')
        Object.assign(bare.style, { width, font })
        bare.focus()
      }`)
      const ms = await keyInDraft(page)
      await page.evaluate('bare.remove()')
      return ms
    },
    target: { times: 3 },
    rounds: 15,
  })
} finally {
  await orvo.end()
}

/** Types into the field that has the focus, once it holds the draft. */
async function keyInDraft(page: Page): Promise<number> {
  // `repeat` drops the fraction: 200,000 / 83 gives 2409 lines, or 199,947 characters, and the key
  // has landed at 199,948. Setting the whole value also discards the letter of the round before.
  const draft = LINE.repeat(DRAFT_CHARS / LINE.length)
  // React overwrites the element's own setter, and would take the text for one that it knows.
  await page.evaluate(`{
    const { set } = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')
    set.call(document.activeElement, ${JSON.stringify(draft)})
    document.activeElement.dispatchEvent(new Event('input', { bubbles: true }))
  }`)
  return keyToPaint(page, 'n', `document.activeElement.value.length === ${draft.length + 1}`)
}
