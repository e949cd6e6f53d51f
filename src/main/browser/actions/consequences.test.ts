/*
 * Runs agent actions on small pages in a started browser and looks at what `authorize` was asked,
 * above all at `allowTaskGrant`. Two tables hold the cases: in one, each use must be asked about
 * every time; in the other, a grant for the task may cover it. The tests after them deal with
 * focus, closed components and a page that changes while the answer is awaited.
 */
import { expect, test } from 'vitest'
import type { BrowserAction } from '../../../shared/browser.ts'
import { failure, startBrowser } from '../browser.fixture.ts'

/** On the last element that can be used. */
type Use = 'click' | 'fill' | 'Enter' | 'control+Enter' | 'Space' | 'Delete' | 'ArrowDown' | 'PageDown' | 'd'

/**
 * The uses apply to the last element of the page's snapshot, so the order within the HTML matters.
 * With a hidden submit button before `<input name=city>`, it is the field that gets Enter, and
 * Enter there can submit the form. Wording, language, icon, form method and role vary so that no
 * single sign decides.
 */
const ASKED_EACH_TIME: [html: string, ...uses: Use[]][] = [
  ['<button>Jetzt kaufen</button>', 'click', 'Enter', 'Space'],
  ['<button aria-label="More">Delete</button>', 'click'],
  ['<input type=button value="Wyślij">', 'click'],
  ['<button>Be&shy;stellen</button>', 'click'],
  ['<a href="#" onclick="publish()">Publish</a>', 'click', 'Enter'],
  ['<button><img alt="Place order" src="data:,"></button>', 'click'],
  ['<button><svg><title>送信</title></svg></button>', 'click'],
  ['<button><i class="icon icon-trash">&nbsp;</i></button>', 'click'],
  ['<p id=buy hidden>Comprar ahora</p><div tabindex=0 aria-labelledby=buy>→</div>', 'click'],
  ['<form method=post><input type=submit value="Continue"></form>', 'click', 'Enter'],
  ['<form id=order></form><button form=order formmethod=post>Weiter</button>', 'click'],
  ['<form><input autocomplete=cc-number hidden><button>Continue</button></form>', 'click'],
  ['<form method=post><button><b role=button tabindex=0>x</b></button></form>', 'click'],
  [
    `<form method=post><x-button type=submit></x-button></form><script>customElements.define('x-button', class extends HTMLElement {
      constructor() { super().attachShadow({ mode: 'open' }).innerHTML = '<button>Continue</button>' } })</script>`,
    'click',
  ],
  ['<form method=post><button hidden>Continue</button><input name=city></form>', 'Enter'],
  ['<form><button hidden>Invia</button><input name=city></form>', 'Enter'],
  ['<textarea placeholder="Write a message"></textarea>', 'Enter'],
  ['<div contenteditable=true></div>', 'Enter'],
  ['<ul role=listbox tabindex=0><li>Mail</ul>', 'Delete', 'd'],
  ['<input placeholder="Type a message">', 'Enter'],
  ['<input placeholder=Subject>', 'control+Enter'],
  ['<form method=post><button hidden>Continue</button><input placeholder="Sort code"></form>', 'Enter'],
  ['<form method=post><button hidden>Continue</button><input placeholder="0.00"></form>', 'Enter'],
  ['<form method=post><button>×</button></form>', 'click'],
  ['<form><input type=hidden name=_wpnonce><button>Apply</button></form>', 'click'],
  ['<a href="/post?action=trash&_wpnonce=8f3a">Trash</a>', 'click'],
  ['<button class=delete-button>✕</button>', 'click'],
  ['<span role=link tabindex=0>Empty trash now</span>', 'click', 'Enter'],
  ['<a role=link tabindex=0>Kaufen</a>', 'click'],
  ['<p style="cursor: pointer">Delete</p>', 'click'],
  ['<button aria-haspopup=menu aria-expanded=false>Delete</button>', 'click'],
  ['<label><input type=checkbox role=switch> Publish to web</label>', 'click', 'Space'],
  ['<select><option>Actions<option>Delete topic</select>', 'fill', 'ArrowDown', 'd'],
  ['<form method=post><button>50</button></form>', 'click'],
]

/**
 * Near misses of the table above, which guard against asking too often: a plain checkbox "Delete"
 * is covered where a switch "Publish to web" is not, and a posting form's "›" where its "×" is
 * not. In the last row the keys go to the field, and the "Buy" beside it belongs to no form.
 */
const COVERED: typeof ASKED_EACH_TIME = [
  ['<button>Show more pictures</button>', 'click', 'Enter', 'Space'],
  ['<a href=/orders>Buy now, pay later: what to know</a>', 'click', 'Enter'],
  ['<a role=link href=/buy>How to buy</a>', 'click'],
  ['<label><input type=checkbox> Delete</label>', 'click', 'Space'],
  ['<form method=post><input type=submit value="Next page"></form>', 'click'],
  ['<form method=post><button>›</button></form>', 'click'],
  ['<form><button hidden>Suchen</button><input name=q></form>', 'Enter'],
  ['<form method=post><input type=search></form>', 'Enter'],
  ['<textarea role=combobox aria-label=Search></textarea>', 'Enter', 'Delete'],
  ['<nav><button aria-expanded=false>Share</button></nav>', 'click'],
  ['<form><button>Go</button><select><option>Delete topic</select></form>', 'fill', 'ArrowDown'],
  ['<div role=row tabindex=0>Send me the invoice</div>', 'click'],
  ['<button><i class="icon icon-chevron">&nbsp;</i></button>', 'click'],
  ['<x-option tabindex=0>Rye</x-option>', 'Enter', 'Space'],
  ['<button>Buy</button><input name=city>', 'Enter', 'Space', 'PageDown', 'd'],
]

test('what orders, pays, sends, publishes or deletes is approved each time; what pages, filters or ticks is not', async () => {
  // The index in this list is the page's address, which `indexOf` finds again below. The same HTML
  // listed twice would merely open its first copy.
  const pages = [...ASKED_EACH_TIME, ...COVERED].map(([html]) => html)
  const { agent, open, authorize } = await startBrowser(
    Object.fromEntries(pages.map((html, index) => [`/${index}`, `<!doctype html>${html}`])),
  )
  // With each request refused, `approveMutation` throws before it returns an interaction to carry
  // out. The page thus stays as it was, and one snapshot serves all uses of a row.
  authorize.mockResolvedValue(false)
  // Collected instead of asserted one by one, so that a single run names each case that went
  // wrong.
  const wrong: string[] = []
  for (const [allowTaskGrant, cases] of [
    [false, ASKED_EACH_TIME],
    [true, COVERED],
  ] as const) {
    for (const [html, ...uses] of cases) {
      await open(`/${pages.indexOf(html)}`)
      const target = { ref: (await agent({ kind: 'snapshot' })).elements.at(-1)?.ref ?? '' }
      for (const use of uses) {
        // "control+Enter" is split into key and modifier, and counts as consequential whatever the
        // element. The key "d" is a single word character, so it is looked up as "character",
        // while "Delete" is looked up under its own name.
        const action: BrowserAction =
          use === 'click' || use === 'fill'
            ? { kind: use, target, value: '' }
            : use === 'control+Enter'
              ? { kind: 'press', key: 'Enter', modifiers: ['control'], target }
              : { kind: 'press', key: use, target }
        // The refusal rejects the call, which is expected here: only the request is of interest.
        await agent(action).catch(() => {})
        // If nothing was asked, `lastCall` is undefined and the comparison yields undefined, which
        // equals neither true nor false: that counts as wrong too.
        if (authorize.mock.lastCall?.[0].allowTaskGrant !== allowTaskGrant) wrong.push(`${use}: ${html}`)
        // Forgets the calls but keeps the refusal as the answer. Without it, a use that asks
        // nothing would be judged by the request of the use before.
        authorize.mockClear()
      }
    }
  }
  expect(wrong).toEqual([])
})

test('a key for a part of the page does not press the button that has the focus in it', async () => {
  // Both targets can hold the focus inside them, but expect opposite things: Enter for the basket
  // must not reach its button, while ArrowDown for the combobox must reach its input. The handlers
  // write into `out`, and "BOUGHT" differs in case from the label "Buy", so the label cannot be
  // mistaken for a click.
  const { agent, open, read, refs, views } = await startBrowser({
    '/': `<main tabindex=0 aria-label=Basket><p>Two books</p><button id=buy onclick="out.append('BOUGHT')">Buy</button>
      <div role=combobox aria-label=City><input id=city onkeydown="out.append('typed')"></div></main><p id=out></p>`,
  })
  await open('/')
  const ref = await refs()
  // Puts the focus inside the target only after the references were taken, as a page may do
  // between a snapshot and a key.
  await views.all[0]?.page.run('buy.focus()')
  await agent({ kind: 'press', key: 'Enter', target: ref('Basket') })
  expect(await read()).not.toContain('BOUGHT')
  await views.all[0]?.page.run('city.focus()')
  await agent({ kind: 'press', key: 'ArrowDown', target: ref('City') })
  expect(await read()).toContain('typed')
})

test('a key for a closed web component is approved each time, since what has the focus in it is not known; one for the page is not', async () => {
  // From outside a closed shadow root, only its host `x-pay` shows as focused, not the button in
  // it. The trash icon stands outside the component, and must not make a key for the page as a
  // whole consequential.
  const { agent, open, authorize } = await startBrowser({
    '/': `<i class=icon-trash></i><x-pay></x-pay><script>customElements.define('x-pay', class extends HTMLElement {
      constructor() { super().attachShadow({ mode: 'closed' }).innerHTML = '<button>Pay</button>' } })</script>`,
  })
  await open('/')
  // No key names a target, so the focus decides, and the order counts: Space is for the page, Tab
  // then moves the focus into the component, and Enter is the first key meant for what is hidden
  // there. Hence true, true, false.
  await agent({ kind: 'press', key: 'Space' })
  await agent({ kind: 'press', key: 'Tab' })
  await agent({ kind: 'press', key: 'Enter' })
  expect(authorize.mock.calls.map(([{ allowTaskGrant }]) => allowTaskGrant)).toEqual([true, true, false])
})

test('a button that has begun to post since the snapshot is not clicked', async () => {
  const { agent, open, refs, authorize, views } = await startBrowser({
    '/': '<form id=order action=/ordered><button>Continue</button></form>',
  })
  await open('/')
  const target = (await refs())('Continue')
  // Changes the form while the approval is pending, after the target was resolved and described as
  // harmless to grant. Nothing navigates, so the expected error is `STALE_ELEMENT` and not
  // `MUTATION_TARGET_CHANGED`: the element itself no longer matches what was approved.
  authorize.mockImplementationOnce(async () => {
    await views.all[0]?.page.run("order.method = 'post'")
    return true
  })
  await expect(agent({ kind: 'click', target })).rejects.toMatchObject(failure('STALE_ELEMENT'))
})
