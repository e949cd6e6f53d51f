/*
 * Drives a real browser service against small served pages and checks what an action did in the
 * page, what it answered and what the approval was asked. A test usually gives startBrowser its
 * pages, opens one, takes references from a fresh look and then acts as `agent` or `person`. The
 * `authorize` mock stands for the approval; a test that changes the page inside it does so between
 * the question and the act. Scripts run through `views.all[0]` reach the page directly, past the
 * service, to prepare or inspect it.
 */
import { expect, test } from 'vitest'
import { inPage, serveWeb } from '../../../platform/chromium/web.fixture.ts'
import type { Page } from '../../../platform/contract.ts'
import { HELD_EFFECT_RESULT } from '../../../shared/tasks/held-effects.ts'
import { failure, startBrowser, TASK } from '../browser.fixture.ts'
import type { AuthorizeMutation } from './approve-mutation.ts'

test('a snapshot lists what can be seen and used, and never what a field holds', async () => {
  const { agent, person, open } = await startBrowser({
    '/': `<a href=/x>  Go \n on </a><a>No address</a><button hidden>Hidden</button><p tabindex=-1>Skipped</p>
      <button aria-label=Close disabled>x</button><input type=password placeholder=Password value=secret>
      <textarea name=note>secret</textarea><div role=group><textarea>secret</textarea></div>
      <form role=search><input name=matches></form>`,
  })
  await open('/')
  // The password field now holds a typed value besides the one in its markup, and neither may show
  // up in the snapshot.
  await person({ kind: 'type', target: { selector: 'input' }, value: 'secret' })
  const { elements } = await agent({ kind: 'snapshot' })
  // The link without an address, the hidden button and the paragraph with tabindex -1 are left
  // out. The fields have an empty text although they hold "secret", while the button's "x" is
  // reported beside its label.
  expect(elements.map(({ tag, name, text, disabled }) => [tag, name, text, disabled])).toEqual([
    ['a', 'Go on', 'Go on', false],
    ['button', 'Close', 'x', true],
    ['input', 'Password', '', false],
    ['textarea', 'note', '', false],
    ['div', '', '', false],
    ['textarea', '', '', false],
    ['form', '', '', false],
    ['input', 'matches', '', false],
  ])
  const truncated = async (maxElements: number) => {
    const { elements, truncated } = await agent({ kind: 'snapshot', maxElements })
    return [elements.length, truncated]
  }
  // The page has eight elements. A limit of 7 cuts one off and says so; a limit of 8 fits exactly,
  // and then the flag is absent and not false.
  expect([await truncated(7), await truncated(8)]).toEqual([
    [7, true],
    [8, undefined],
  ])
  expect(await agent({ kind: 'read', maxChars: 2 })).toMatchObject({ text: 'Go', truncated: true })
})

test('a field is called what stands beside it, with its kind, on the card too', async () => {
  const { agent, open, refs, authorize } = await startBrowser({
    '/': `<label><input type=radio name=menu> Meat</label><input type=radio id=v name=menu><label for=v>No <b>meat</b></label>
      <label>Area <select><option>Terrace</option></select></label><label>Notes <textarea>secret</textarea></label>
      <p id=when>Your day</p><input type=date aria-labelledby="when gone"><input name=zip><select name=guests><option>2</select>
      <button name=item>Order cake</button><button name=remove>×</button><b role=listbox name=month>March</b>
      <button title=Close><svg><style>a { color: red }</style></svg><noscript><img></noscript></button><x-box>Or <b>fish</b></x-box><script>
      customElements.define('x-box', class extends HTMLElement {
        constructor() { super().attachShadow({ mode: 'open' }).innerHTML = '<label><input type=checkbox><slot></slot></label>' }
      })</script>`,
  })
  await open('/')
  const { elements } = await agent({ kind: 'snapshot' })
  // The names come from a surrounding label, a label with `for`, the one existing id of
  // aria-labelledby, the button's own text, the name attribute or the title. A select tells its
  // chosen option, but a text area only that it is filled. The "×" button takes its name
  // attribute, whereas "Order cake" keeps its text, and the style rule inside the icon counts as
  // no text.
  expect(elements.map(({ tag, role, name }) => [role ?? tag, name])).toEqual([
    ['radio', 'Meat'],
    ['radio', 'No meat'],
    ['select, Terrace', 'Area'],
    ['textarea, filled', 'Notes'],
    ['date', 'Your day'],
    ['input', 'zip'],
    ['select, 2', 'guests'],
    ['button', 'Order cake'],
    ['button', 'remove'],
    ['listbox', 'month'],
    ['button', 'Close'],
    ['checkbox', 'Or fish'],
  ])
  const ref = await refs()
  for (const name of ['No meat', 'remove', 'month', 'Close'])
    await agent({ kind: 'click', target: ref(name) })
  // The card shows the visible text first and then the name where the two differ, as with "×" and
  // "remove". For the listbox it gives the name alone.
  expect(authorize.mock.calls.map(([{ targetSummary }]) => targetSummary)).toEqual([
    'radio — No meat',
    'button — × — remove',
    'listbox — month',
    'button — Close',
  ])
})

test('a page made of web components is read and used like any other', async () => {
  const { agent, open, read, refs } = await startBrowser({
    '/': `<order-form><b>Soup</b></order-form><noscript>Turn scripts on.</noscript>
      <details><summary>More</summary><p>No <order-field></order-field></p></details>
      <div style="visibility: hidden">No <order-field></order-field></div>
      <order-note style="content-visibility: auto; display: block; margin-top: 9000px"></order-note><script>
      const define = (name, html) => customElements.define(name, class extends HTMLElement {
        constructor() { super().attachShadow({ mode: 'open' }).innerHTML = html }
      })
      define('order-form', '<p>Order <slot>Nothing</slot> <a href=/>by\\n phone</a>, please.</p><order-field></order-field><p id=out></p>')
      define('order-note', '<p>Thanks</p>')
      define('order-field', '<div><button>Less</button></div><label>Guests <input></label><button>Send</button>')
      document.addEventListener('click', event => {
        const [button] = event.composedPath()
        const field = button.getRootNode()
        field.host.getRootNode().getElementById('out').textContent = button.textContent + field.querySelector('input').value
      })</script>`,
  })
  await open('/')
  // The slotted "Soup" replaces the fallback "Nothing", and the line break inside the link
  // collapses to one space. The closed details and the invisible div add nothing although they
  // hold components too, while the note 9000 pixels further down is read.
  expect(await read()).toBe('Order Soup by phone, please.\nLess\nGuests Send\nMore\nThanks')
  const ref = await refs()
  await agent({ kind: 'fill', target: ref('Guests'), value: '4' })
  await agent({ kind: 'press', key: '2', target: ref('Guests') })
  await agent({ kind: 'click', target: ref('Send') })
  // The page's listener writes the button's text and the field's value into the paragraph of the
  // outer component. Filling 4 and then pressing 2 leaves 42 in the field, so "Send42" proves that
  // the three actions reached the same inner component.
  await agent({ kind: 'wait', condition: { kind: 'text', text: 'Send42' } })
})

test('what is drawn only after scrolling is read too, without what is hidden, and keeps its links', async () => {
  // Each entry is put into a section with `content-visibility: auto` below a paragraph of 9000
  // pixels, so the browser does not render it until it comes near the view.
  const chapters = [
    'Only text',
    '<table><tr><th><th>Setup<th>Monthly<tr><td>Basic<td><td><p>30 €</table>',
    '<p>See <a href=/>the <b>shop</b></a>.</p><pre>a\n  b</pre>',
    '<p hidden>No</p><p style="visibility: hidden">No</p><details><summary>More</summary>No</details>',
    '<textarea>No</textarea><video>No</video><p style="content-visibility: hidden">No</p>End',
  ].map(content => `<section>${content}</section>`)
  const { agent, open, read, views } = await startBrowser({
    '/': `<style>section { content-visibility: auto; height: 100px }</style><p style="height: 9000px">Start</p>
      ${chapters.join('').replace('<section', '<section style="color:red"')}`,
  })
  await open('/')
  // The markup is compared before and after the looks, so whatever they do to get at unrendered
  // text must leave no trace. The first section has an inline style of its own, which has to
  // survive as well.
  const markup = () => views.all[0]?.page.run('document.body.innerHTML')
  const before = await markup()
  // Cells are parted by tabs, so the empty first header leaves a leading tab and the empty cell
  // two tabs in a row. The paragraph inside the last cell brings its own blank line. Of the closed
  // details only the summary is read, and of the text area and the video nothing.
  expect(await read()).toBe(
    'Start\n\nOnly text\n\tSetup\tMonthly\nBasic\t\t\n\n30 €\n\nSee the shop.\n\na\n  b\nMore\nEnd',
  )
  const { elements } = await agent({ kind: 'snapshot' })
  expect(elements.map(({ tag, text }) => [tag, text])).toEqual([
    ['a', 'the shop'],
    ['summary', 'More'],
    ['textarea', ''],
  ])
  // "Start", two line breaks and "Only text" make 5 + 2 + 9 = 16 characters, so the cut falls
  // exactly behind the first chapter.
  expect(await agent({ kind: 'read', maxChars: 16 })).toMatchObject({
    text: 'Start\n\nOnly text',
    truncated: true,
  })
  // "End" stands in the last unrendered section, so a wait for text has to find it there without
  // any scrolling.
  await agent({ kind: 'wait', condition: { kind: 'text', text: 'End' } })
  expect(await markup()).toBe(before)
})

test('web components in a table leave it its columns', async () => {
  const { open, read } = await startBrowser({
    '/': `<table><tr><th><th>Setup<th>Monthly</tr> <tr> <td>Basic</td> <td></td> <td><x-price>30 €</x-price></td> </tr>
      <tr><td><x-price>Pro</x-price><p>for two</p><td>9 €<td>50 €</table><script>
      customElements.define('x-price', class extends HTMLElement {
        constructor() { super().attachShadow({ mode: 'open' }).innerHTML = '<div><slot></slot></div>' }
      })</script>`,
  })
  await open('/')
  // The block inside the price component must not break its row: "30 €" still follows two tabs,
  // one of them for the empty cell. A real paragraph in a cell does start a new line, as "for two"
  // shows. The white space between the tags of the first table rows adds no columns.
  expect(await read()).toBe('Setup\tMonthly\nBasic\t\t30 €\nPro\nfor two\n\t9 €\t50 €')
})

test('a PDF says how it can be read, and a wait does not take that for its text', async () => {
  const { agent, open, read } = await startBrowser({
    '/report': (_, response) => response.setHeader('content-type', 'application/pdf').end('%PDF-1.4'),
  })
  await open('/report')
  expect(await read()).toContain('web_fetch')
  // A timeout of 0 makes the wait fail without delay when its condition does not hold, so the test
  // does not depend on timing.
  const waiting = agent({ kind: 'wait', condition: { kind: 'text', text: 'PDF' }, timeoutMs: 0 })
  await expect(waiting).rejects.toMatchObject(failure('WAIT_TIMEOUT'))
})

test('the agent fills, types, presses and clicks by reference, each after its own approval', async () => {
  // Two divs share the id "twin", so a way to the second button that relied on the id alone would
  // end at the one that writes "wrong".
  const { agent, open, read, refs, authorize, receipts, site } = await startBrowser({
    '/': `<form onsubmit="out.append('sent ' + city.value); return false"><input id=city title=City></form>
      <div id=twin><button onclick="out.append('wrong')">Save</button></div>
      <div id=twin><button title=Second onclick="out.append(', saved')">Save</button></div>
      <button disabled>Off</button><p role=note>Plain</p><p id=out></p>`,
  })
  await open('/')
  const ref = await refs()
  // The quote and the closing script tag would break out of a script that took the value in
  // unescaped. The text must arrive in the field letter by letter as it is.
  await agent({ kind: 'fill', target: ref('City'), value: '"</script>' })
  await agent({ kind: 'type', target: ref('City'), value: '!' })
  // Enter in the only text field of a form submits it, and the handler then writes down what the
  // field holds. That makes the fill and the typed "!" visible in one line.
  await agent({ kind: 'press', key: 'Enter', modifiers: ['shift'], target: ref('City') })
  await agent({ kind: 'click', target: ref('Second') })
  expect(await read()).toContain('sent "</script>!, saved')
  // Four actions lead to four questions: an approval for one action on a field does not cover the
  // next one on the same field. Each question also names the site it is for.
  expect(authorize.mock.calls.map(([{ origin, targetSummary }]) => [origin, targetSummary])).toEqual([
    [site, 'input — City'],
    [site, 'input — City'],
    [site, 'input — City'],
    [site, 'button — Save — Second'],
  ])
  // The word is part of the value that was filled in, so finding it in a receipt would mean that
  // receipts keep what was typed.
  expect(JSON.stringify(receipts)).not.toContain('script')

  await expect(agent({ kind: 'click', target: ref('Off') })).rejects.toThrow(
    'Browser interaction failed: disabled.',
  )
  await expect(agent({ kind: 'fill', target: ref('Plain'), value: '' })).rejects.toThrow(
    'failed: not-editable.',
  )
  // The focus is still on the second button, and the key would press that.
  await expect(agent({ kind: 'press', key: 'Enter', target: ref('Plain') })).rejects.toThrow(
    'failed: not-focusable.',
  )
  // The page's own error, which must not carry a code of the platform.
  const error = await agent({ kind: 'fill', target: ref('Second'), value: '' }).catch(error => error)
  // The caller gets an error without a code, while the receipt records the general one.
  expect([error.code, receipts.at(-1)?.errorCode]).toEqual([undefined, 'BROWSER_ACTION_FAILED'])
})

test('a field takes what it understands, and otherwise keeps what it had and says so', async () => {
  const { agent, open, refs, authorize, views } = await startBrowser({
    '/': `<select title=Size><option value=37>36<option value=38>37<option value=39 disabled>38<option value=xl>44<option value=xxl>xl wide<option value=45>46 EU<option value=46>47 EU</select>
      <select title=Choice><option value=5>15 kg<option value=1>1.000 g<option value=9>09 kg<option value=0>March<option value=7>49,90&nbsp;€</select>
      <input type=date title=Day value=2026-01-01><input type=number title=Count value=3>
      <input type=checkbox title=Agree><input type=file title=Photo><input title=Name><div contenteditable=true title=Letter></div>
      <input title=Shown readonly><input title=Sent name=sent readonly>
      <input title=Guarded readonly onfocus="queueMicrotask(() => { readOnly = false })">
      <input title=Arrival value=today onkeyup="this.read = value" onchange="value = this.read ?? 'today'">
      <div contenteditable=true title=Essay onpaste="return false"></div>
      <ul><li contenteditable=true title=Item>Milk</ul>
      <b contenteditable=true role=spinbutton title=Month onbeforeinput="ariaValueNow = (ariaValueNow + event.data).slice(-2); return false">01</b>
      <div contenteditable=true title=Reaction onpaste="innerHTML = '<img alt=joy>'; return false"></div>
      <div contenteditable=true title=Review onpaste="innerHTML = '<a href=/>Good</a>'; return false">Good</div>
      <div contenteditable=true title=Remark onpaste="this.append('Good idea'); return false">Good</div>`,
  })
  await open('/')
  const ref = await refs()
  // Turns each attempt into one word or reason. The prefix cut off here is the one that `interact`
  // puts before the reason it got from the page.
  const fill = async (name: string, value: string) =>
    agent({ kind: 'fill', target: ref(name), value }).then(
      () => 'filled',
      error => error.message.replace('Browser interaction failed: ', ''),
    )
  // The cases run one after another on the same page, so each begins with what the earlier ones
  // left. A select is matched by what its options show: "37" picks the option labelled 37, whose
  // value is 38, and "5" is refused since it is only the hidden value of "15 kg". "46" is refused
  // too, as it is a hidden value and merely the beginning of "46 EU". "9" does find "09 kg", and a
  // plain space matches the non-breaking one.
  for (const [name, value, outcome] of [
    ['Size', 'xl', 'filled'],
    ['Size', '37', 'filled'],
    ['Size', '38', 'no-such-option.'],
    ['Size', '46', 'no-such-option.'],
    ['Size', 'Huge', 'no-such-option.'],
    ['Choice', '5', 'no-such-option.'],
    ['Choice', '1', 'no-such-option.'],
    ['Choice', '0', 'no-such-option.'],
    ['Choice', '9', 'filled'],
    ['Choice', '49,90 €', 'filled'],
    ['Day', '2026-03-07', 'filled'],
    ['Day', '7 March', 'value-not-accepted.'],
    ['Count', 'three', 'value-not-accepted.'],
    ['Agree', 'yes', 'not-editable.'],
    ['Name', 'Ada', 'filled'],
    ['Letter', 'Dear Ada', 'filled'],
    ['Letter', 'Dear Eve', 'filled'],
    ['Shown', '14 March', 'not-editable.'],
    ['Sent', '14 March', 'filled'],
    ['Guarded', 'Ada', 'filled'],
    ['Arrival', '14 March', 'filled'],
    ['Item', 'Bread', 'filled'],
    ['Month', '1', 'filled'],
    ['Month', '3', 'filled'],
    ['Reaction', '🎉', 'filled'],
    ['Essay', 'Copied', 'may-not-be-as-asked-look-before-repeating.'],
    ['Review', 'https://a.example', 'may-not-be-as-asked-look-before-repeating.'],
    ['Remark', 'Good idea', 'may-not-be-as-asked-look-before-repeating.'],
  ] as const) {
    // The name and the value stand on both sides only so that a failure tells which case it was.
    expect([name, value, await fill(name, value)]).toEqual([name, value, outcome])
  }
  // The spinbutton is a plain element without a value, so its number is read from `ariaValueNow`
  // instead.
  const values = `[...document.querySelectorAll('select, input, b')].map(field => field.value ?? field.ariaValueNow)`
  // The refused attempts changed nothing: the date is still that of the last accepted one and the
  // count is still 3. "Shown" stays empty, while the other read-only field, which has a name, and
  // the one that unlocks itself on focus hold their texts. "Arrival" remembers its value only on a
  // keyup and puts the remembered one back on change, so without a key event it would end as
  // "today".
  expect(await views.all[0]?.page.run(values)).toEqual([
    ...['38', '7', '2026-03-07', '3', 'on', '', 'Ada', '', '14 March', 'Ada', '14 March'],
    '03',
  ])
  authorize.mockClear()
  await expect(agent({ kind: 'click', target: ref('Photo') })).rejects.toThrow(
    'only-the-person-can-choose-a-file',
  )
  // The refusal has to come before the question: no card is shown for a click that could not be
  // carried out anyway.
  expect(authorize).not.toHaveBeenCalled()
})

test('an editor holds the text with its lines, and keeps what stood there', async () => {
  // Three kinds of editor: one with rich text, one that takes plain text only, and one that
  // cancels paste and cut and keeps its own text. The last redraws itself later and looks at the
  // selection every 100 ms. A text pasted right after selecting would therefore be added to the
  // old one instead of replacing it.
  const { agent, open, refs, views } = await startBrowser({
    '/': `<div id=plain contenteditable=true title=Plain><h2>Plan</h2><p>See <a href=/>menu</a></p></div>
      <div id=note contenteditable=plaintext-only role=textbox title=Note>Plan</div>
      <div id=own contenteditable=true title=Own></div><script>
      // Keeps its own text, draws it anew whatever happens, and knows the selection only from time to time.
      let text = 'Plan'
      let isAllSelected = false
      const draw = () => setTimeout(() => { own.innerText = text })
      draw()
      setInterval(() => { isAllSelected = !getSelection().isCollapsed }, 100)
      own.onpaste = own.oncut = event => {
        event.preventDefault()
        if (isAllSelected) text = ''
        if (event.type === 'paste') text += event.clipboardData.getData('text/plain')
        draw()
      }
      own.oninput = ({ data }) => { text += data; draw() }</script>`,
  })
  await open('/')
  const ref = await refs()
  // Writes the same value into each of the three editors and then returns what each one holds, for
  // the last the variable it draws from and not its markup.
  const write = async (kind: 'fill' | 'type', value: string) => {
    for (const name of ['Plain', 'Note', 'Own']) await agent({ kind, target: ref(name), value })
    return inPage(views.all[0]?.page as Page, 'return [plain.innerHTML, note.textContent, text]')
  }
  // Typing adds to the end and keeps the heading and the link. Of the two leading line breaks the
  // first ends the old line and the second leaves an empty paragraph, before "Regards" and "Ann"
  // get one each.
  expect(await write('type', '\n\nRegards\nAnn')).toEqual([
    '<h2>Plan</h2><p>See <a href="/">menu</a></p><p><br></p><p>Regards</p><p>Ann</p>',
    'Plan\n\nRegards\nAnn',
    'Plan\n\nRegards\nAnn',
  ])
  // Filling with an empty text clears an editor. The rich one keeps an empty heading, which is why
  // the next fill puts its first line into a heading.
  expect(await write('fill', '')).toEqual(['<h2><br></h2>', '', ''])
  expect(await write('fill', 'Hi\nEve')).toEqual(['<h2>Hi</h2><div>Eve</div>', 'Hi\nEve', 'Hi\nEve'])
})

test('a text gets into its place, or the agent is told, where a page draws anew what has the focus', async () => {
  const { agent, open, refs, views } = await startBrowser({
    '/': `<input title=New onfocus="queueMicrotask(() => { outerHTML = '<p contenteditable=true title=New></p>' })">
      <input title=Mail onfocus="queueMicrotask(() => { title = 'Name' })" oninput="out.append(title)"><b id=out></b>
      <i><input title=Cell onchange="this.replaceWith(value)"></i>
      <div id=old contenteditable=true title=Old>Plan</div><script>
      // Puts its own selection back, and hears of another one only from the browser.
      let isAllSelected = false
      old.onfocus = () => setTimeout(() => getSelection().collapse(old), 50)
      document.onselectionchange = () => { isAllSelected = !getSelection().isCollapsed }
      old.onpaste = event => {
        event.preventDefault()
        old.textContent = event.clipboardData.getData('text/plain') + (isAllSelected ? '' : old.textContent)
      }</script>`,
  })
  await open('/')
  // References are taken anew for each fill, because these fields replace or rename themselves
  // when they are used.
  const fill = async (name: string) => agent({ kind: 'fill', target: (await refs())(name), value: 'Plan B' })
  // The field replaces itself with its own value on change. It is gone afterwards, and that still
  // has to count as filled.
  await fill('Cell')
  // The input makes way for an editable paragraph as soon as it has the focus, so the agent is
  // told to look before it repeats. The second attempt, in the loop below, finds the paragraph and
  // succeeds.
  await expect(fill('New')).rejects.toThrow('look-before-repeating')
  for (const name of ['New', 'Mail', 'Old']) await fill(name)
  const target = (await refs())('Name')
  // Hiding the element after the reference was taken is enough to make that reference stale.
  await inPage(views.all[0]?.page as Page, "document.querySelector('[title=Name]').hidden = true")
  await expect(agent({ kind: 'fill', target, value: 'Plan C' })).rejects.toMatchObject(
    failure('STALE_ELEMENT'),
  )
  const texts = "return ['p', '#out', '#old'].map(place => document.querySelector(place).innerText)"
  // "Mail" in the output shows that the input event came once, and before the field had renamed
  // itself to "Name". The last editor puts its caret back 50 ms after the focus and learns of a
  // selection only by an event. Pasting too early would give "Plan BPlan".
  expect(await inPage(views.all[0]?.page as Page, texts)).toEqual(['Plan B', 'Mail', 'Plan B'])
})

test('a text for one editor never reaches another, whatever the page does once the first has the focus', async () => {
  const { agent, open, refs, views } = await startBrowser({
    '/': '<div id=ann contenteditable=true title="To Ann"></div><div id=bob contenteditable=true></div>',
  })
  // Each case has a change that strikes while the fill is under way, the expected outcome and what
  // the first editor then holds. A new title that names somebody else, or a copy put in its place,
  // makes the reference stale, while a title that merely vanishes does not. Focus lost once may be
  // won back; focus that is handed on every time means a refusal.
  const cases: [change: string, outcome: RegExp, held: string][] = [
    ['ann.title = "To Bob"', /is stale/, ''],
    ['ann.outerHTML = ann.outerHTML', /is stale/, ''],
    ['ann.onfocus = () => bob.focus(); bob.focus()', /not-focusable/, ''],
    ['bob.focus()', /written/, 'Dear Ann'],
    ['ann.title = ""', /written/, 'Dear Ann'],
  ]
  for (const [change, outcome, held] of cases) {
    await open('/')
    const target = (await refs())('To Ann')
    const page = views.all[0]?.page as Page
    // The handler removes itself first, so the change happens once, 50 ms after the first focus.
    // Without that, winning the focus back would start it again.
    await inPage(page, `ann.onfocus = () => { ann.onfocus = null; setTimeout(() => { ${change} }, 50) }`)
    const writing = agent({ kind: 'fill', target, value: 'Dear Ann' })
    expect(
      await writing.then(
        () => 'written',
        error => error.message,
      ),
    ).toMatch(outcome)
    // The second editor must be empty in each case, also where the focus was moved to it.
    expect(await inPage(page, 'return [ann.innerText, bob.innerText]')).toEqual([held, ''])
  }
})

test('a click does what a person would see of it, and says what the page wanted besides', async () => {
  const { agent, open, read, refs, site } = await startBrowser({
    '/': `<button onpointerdown="out.append('menu ')" onmouseover="out.append('hover ')">Menu</button>
      <button onmousedown="this.textContent = 'Pay 1000'" onclick="out.append('PAID')">Pay 1</button>
      <input type=submit value="Delete all" onclick="confirm('Really?') && out.append('deleted')">
      <fieldset disabled><button>Off</button></fieldset><p id=out></p>
      <a target=_blank href=/tab>Tab</a><i role=option onmousedown="out.append('Lyon '); this.remove()">Lyon</i>`,
  })
  await open('/')
  const { elements } = await agent({ kind: 'snapshot' })
  // The button "Off" has no disabled attribute of its own; it is disabled by the fieldset around
  // it.
  expect(elements.map(({ name, disabled }) => [name, disabled])).toEqual([
    ['Menu', false],
    ['Pay 1', false],
    ['Delete all', false],
    ['Off', true],
    ['Tab', false],
    ['Lyon', false],
  ])
  const ref = await refs()
  // The link wants a new tab. The click still succeeds, and the address it asked for is reported,
  // so the agent can open it itself.
  expect(await agent({ kind: 'click', target: ref('Tab') })).toMatchObject({ blockedPopUp: `${site}/tab` })
  // The option removes itself on mousedown, before a click event could reach it. The action must
  // not fail for that.
  await agent({ kind: 'click', target: ref('Lyon') })
  // The exact comparison also shows that the pop-up of the earlier click is not reported a second
  // time.
  expect(await agent({ kind: 'click', target: ref('Menu') })).toEqual({
    kind: 'action',
    action: 'click',
    ok: true,
  })
  // The button changes its label from "Pay 1" to "Pay 1000" on mousedown. What was approved is
  // then no longer there, so the action ends as stale.
  await expect(agent({ kind: 'click', target: ref('Pay 1') })).rejects.toMatchObject(failure('STALE_ELEMENT'))
  await expect(agent({ kind: 'click', target: ref('Delete all') })).rejects.toThrow(
    'The page asked "Really?" and was told No',
  )
  // The order tells that the pointer is over the button before it is pressed: "hover" comes from
  // mouseover and "menu" from pointerdown.
  expect(await read()).toMatch(/Lyon hover menu/)
})

test('a click fails where fields hold a form back, and not where a page merely looks at them', async () => {
  const form = (button: string, attributes = '') =>
    `<form action=/sent ${attributes}><input name=field required><button>${button}</button></form>`
  const { agent, open, read, refs } = await startBrowser({
    '/': `${form('Book')}<x-form></x-form>${form('Pay', 'novalidate onsubmit="return checkValidity()"')}
      ${form('Chat', 'onsubmit="field.value = null; checkValidity(); return false"')}
      <form id=terms><input required><input type=checkbox title=Agree onclick="terms.checkValidity()"></form>
      ${form('Search', 'novalidate onsubmit="checkValidity()"')}<script>
      document.forms[2].field.value = 'Hello'
      customElements.define('x-form', class extends HTMLElement {
        constructor() { super().attachShadow({ mode: 'open' }).innerHTML = '${form('Order')}' }
      })</script>`,
  })
  await open('/')
  const ref = await refs()
  // Three ways in which a form is held back: by the browser's own check, by the same check inside
  // a shadow root, and by a page that turned that check off and cancels the submit itself.
  for (const name of ['Book', 'Order', 'Pay']) {
    await expect(agent({ kind: 'click', target: ref(name) })).rejects.toThrow(
      'fields-are-missing-or-invalid-see-snapshot',
    )
  }
  const { elements } = await agent({ kind: 'snapshot' })
  // The first element is the empty field of the "Book" form. Its role says that it is required,
  // which is what the error sends the agent to look for.
  expect(elements[0]).toMatchObject({ role: 'input, required' })
  // None of these clicks is held back by a field. "Chat" clears its filled field on submit and
  // checks it only afterwards, "Agree" runs a check on a click that submits nothing, and "Search"
  // ignores the result. "Search" must come last, because it really sends its form and leaves the
  // page.
  for (const name of ['Chat', 'Agree', 'Search'])
    expect(await agent({ kind: 'click', target: (await refs())(name) })).toMatchObject({ ok: true })
  expect(await read()).toContain('/sent')
})

test('an element is found where it has moved to, and not the one that took its place', async () => {
  const mail = (name: string) =>
    `<li>${name}<button onclick="out.append('${name} gone ')">Delete</button></li>`
  const { agent, open, read, refs, authorize, views } = await startBrowser({
    '/': `<ul id=mails>${mail('Invoice')}</ul><input title=City onkeydown="out.append('typed')"><p id=out></p>`,
  })
  await open('/')
  const ref = await refs()
  // While the approval is pending, a new entry with the same button appears at the top, and
  // another input before the list. The first "Delete" and the first input on the page are now
  // others than those the references were made for.
  authorize.mockImplementationOnce(async () => {
    const above = `mails.insertAdjacentHTML('afterbegin', ${JSON.stringify(mail('New'))}); mails.before(document.createElement('input'))`
    await inPage(views.all[0]?.page as Page, above)
    return true
  })
  await agent({ kind: 'click', target: ref('Delete') })
  // The card tells which one.
  expect(authorize).toHaveBeenLastCalledWith(
    expect.objectContaining({ targetSummary: 'button — Delete — Invoice' }),
  )
  // This reference is from before the insertion as well, and must still lead to the field "City".
  await agent({ kind: 'press', key: 'Enter', target: ref('City') })
  expect(await read()).toContain('Invoice gone typed')
})

test('where a list is drawn anew, no other entry takes the place of the approved one', async () => {
  // Without keys, a framework keeps the elements and changes their texts.
  const listOf = (tag: string) => `<h1>Inbox</h1><div id=list></div><p id=out></p><script>
    const entry = '<${tag}><b></b> <p><button>Delete</button><input type=checkbox></p></${tag}>'
    const draw = (...names) => {
      while (list.children.length > names.length) list.lastChild.remove()
      names.forEach((name, index) => {
        if (!list.children[index]) list.insertAdjacentHTML('beforeend', entry)
        list.children[index].querySelector('b').textContent = name
      })
    }
    list.onclick = () => out.append('taken')</script>`
  const { agent, open, read, refs, authorize, views } = await startBrowser({
    '/li': listOf('li'),
    '/div': listOf('div'),
    '/long': ['Ann</b>Paid', 'Bob</b>Paid', 'Ann</b>Paid', 'Bob</b>Paid', 'Eve</b>Open']
      .map(entry => `<div><b>${entry}<button onclick="this.append('d')">Delete</button></div>`)
      .join(''),
    '/chats': ['Ann', 'Bob']
      .map(
        name =>
          `<div><b>${name}</b><label>Message <textarea placeholder="To ${name}"></textarea></label></div>`,
      )
      .join(''),
  })
  const run = (script: string) => inPage(views.all[0]?.page as Page, script)
  // Each case has the list at the time of the snapshot, the change during the approval and whether
  // the click may still happen. A row that now shows another entry must not be clicked, even if
  // only a number tells the two apart, as with "Invoice 3" and "Invoice 4". A passing time such as
  // "just now", a list rebuilt with the same entry, or "Bob: 1" turning into "Bob: 2" beside an
  // unchanged neighbour does not stop the click.
  const cases: [before: string, after: string, isTaken: boolean][] = [
    ["draw('Bob: Spam', 'Ann: Lunch')", "draw('Eve: Contract', 'Bob: Spam', 'Ann: Lunch')", false],
    ["draw('Bob: Invoice 3', 'Bob: Invoice 4', 'Bob: Invoice 5')", 'list.firstChild.remove()', false],
    ["draw('Bob: Invoice 3', 'Bob: Invoice 4')", "draw('Bob: Invoice 4', 'Bob: Invoice 5')", false],
    ["draw('Bob: Spam, just now', 'Ann: Lunch')", "draw('Bob: Spam, 1 minute ago', 'Ann: Lunch')", true],
    ["draw('Bob: Spam', 'Ann: Lunch')", "list.textContent = ''; draw('Bob: Spam')", true],
    ["draw('Bob: 1', 'Ann: 1')", "draw('Bob: 2', 'Ann: 1')", true],
  ]
  for (const path of ['/li', '/div']) {
    for (const [before, after, isTaken] of cases) {
      // Each entry has a button and then a checkbox, so index 0 and 1 are the two controls of the
      // first entry.
      for (const buttonOrBox of [0, 1]) {
        await open(path)
        await run(before)
        const { elements } = await agent({ kind: 'snapshot' })
        authorize.mockImplementationOnce(async () => {
          await run(after)
          return true
        })
        // Errors are dropped here because the page itself tells below whether the click arrived.
        await agent({ kind: 'click', target: { ref: elements[buttonOrBox]?.ref ?? '' } }).catch(() => {})
        // The first entry is one of Bob's in each case, so the card must name him whatever the
        // list shows afterwards.
        expect(authorize.mock.lastCall?.[0].targetSummary).toContain(' — Bob: ')
        expect([path, after, (await read()).includes('taken')]).toEqual([path, after, isTaken])
      }
    }
  }
  await open('/div')
  await run("draw('Bob: Invoice 1003')")
  const target = (await refs())('Delete')
  await run("draw('Bob: Invoice 1004')")
  await expect(agent({ kind: 'click', target })).rejects.toMatchObject(failure('STALE_ELEMENT'))
  // The text changed before the click was even asked for, yet the card names the entry as the
  // snapshot showed it, and the click is refused because the page now says 1004.
  expect(authorize.mock.lastCall?.[0].targetSummary).toBe('button — Delete — Bob: Invoice 1003')
  await open('/long')
  // The first row has a twin with the same text further down, and the limit of 2 cuts the snapshot
  // off before it. The click must still reach the first row, whose button then adds a "d" to
  // "Delete".
  const { elements } = await agent({ kind: 'snapshot', maxElements: 2 })
  await agent({ kind: 'click', target: { ref: elements[0]?.ref ?? '' } })
  expect(await read()).toContain('Deleted')
  await open('/chats')
  await agent({ kind: 'type', value: 'Hi', target: (await refs())('Message') })
  // Both fields are called "Message", so the card has to add whose chat it is.
  expect(authorize.mock.lastCall?.[0].targetSummary).toContain(' — Ann')
})

test('a clock beside an element may tick on between the card and the click, and a name may not change', async () => {
  const pages: Record<string, string> = {
    '/code': '<p><input placeholder=Phone></p><p><input placeholder=Code><i></i></p>',
    '/pay': '<p><i></i><button>Pay now</button></p>',
    '/cakes': '<button title=Cake>Order <i></i></button>',
    '/likes': '<button title=Thanks>Like <i></i></button>',
    '/slides': ['Sofa', 'Lamp', 'Sofa', 'Lamp']
      .map(name => `<p><b>${name}</b><i></i><button>Buy now</button></p>`)
      .join(''),
  }
  const { agent, open, refs, views } = await startBrowser(pages)
  // Writes the same text into each `i` element of the page, which stands beside or inside the
  // element to be clicked.
  const write = (text: string) =>
    inPage(
      views.all[0]?.page as Page,
      `for (const place of document.querySelectorAll('i')) place.textContent = '${text}'`,
    )
  // The first text is there when the reference is taken, the second when the click comes.
  // Countdowns may go on in whatever script or notation they are written, a hint or a calendar may
  // vanish, and a counter may rise from 203 to 204. An amount that goes from 1003 to 1004 EUR, a
  // document with another number, or a changed word inside the button makes the reference stale.
  const cases: [path: string, name: string, before: string, after: string, isTaken: boolean][] = [
    ['/code', 'Code', '重新获取(59s)', '重新获取(52s)', true],
    ['/code', 'Code', 'Enter the code', '', true],
    ['/pay', 'Pay now', '剩余时间：09:58', '剩余时间：09:51', true],
    ['/pay', 'Pay now', 'Rest\u00adzeit:09:58', 'Rest\u00adzeit:09:51', true],
    ['/pay', 'Pay now', '9m58s', '9m51s', true],
    ['/pay', 'Pay now', 'March 2027 1 2 3 4 5 6 7 8 9 10 11 12 13 14', '', true],
    ['/slides', 'Buy now', '9:58', '9:51', true],
    ['/likes', 'Thanks', '203', '204', true],
    ['/cakes', 'Cake', 'one', 'ten', false],
    ['/pay', 'Pay now', '1003 EUR', '1004 EUR', false],
    ['/pay', 'Pay now', '请求书2031', '请求书2032', false],
    ['/pay', 'Pay now', '报告2.pdf', '报告3.pdf', false],
  ]
  for (const [path, name, before, after, isTaken] of cases) {
    await open(path)
    await write(before)
    const target = (await refs())(name)
    await write(after)
    const outcome = await agent({ kind: 'click', target }).then(
      () => 'taken',
      error => error.code,
    )
    expect([before, outcome]).toEqual([before, isTaken ? 'taken' : 'STALE_ELEMENT'])
  }
})

test('what takes its hint away or counts down while it is used remains what was approved', async () => {
  const { agent, open, read, refs } = await startBrowser({
    '/': `<form onsubmit="out.append('found ' + city.value); return false">
        <input id=city placeholder=City onfocus="queueMicrotask(() => { placeholder = '' })"></form>
      <button title=Next onmouseover="title = ''" onclick="out.append(', next')">›</button><p id=out></p>
      <a href=/deal onmouseover="textContent = 'Ends in 9:57'">Ends in 9:58</a>`,
  })
  await open('/')
  const ref = await refs()
  // The field loses its placeholder, which gave it its name, as soon as it has the focus. The
  // reference taken before must still serve the key press that follows.
  await agent({ kind: 'fill', target: ref('City'), value: 'Lyon' })
  await agent({ kind: 'press', key: 'Enter', target: ref('City') })
  await agent({ kind: 'click', target: ref('Next') })
  expect(await read()).toContain('found Lyon, next')
  // The link's own text goes from 9:58 to 9:57 while the pointer comes over it, so the change
  // falls into the middle of the click.
  await agent({ kind: 'click', target: ref('Ends in 9:58') })
  expect(await read()).toBe('/deal')
})

test('a click that began a download says that no file was saved, and one that comes later is noted', async () => {
  // Makes a file inside the page and clicks a link to it, so the download begins without a request
  // to the server.
  const save = `const link = document.createElement('a'); link.download = 'a.csv'
    link.href = window.URL.createObjectURL(new Blob(['x'])); link.click()`
  const { service, agent, open, refs } = await startBrowser({
    '/': `<a href=/slow>Slow</a><a href=/page download>Page</a><button onclick="${save}">Made</button>
      <button onclick="setTimeout(() => { ${save} }, 500)">Later</button><a href=/next>Next</a>`,
    '/slow': (_, response) => {
      // Setting the header sends nothing yet. The browser learns that this is a download only when
      // the answer ends, half a second later.
      response.setHeader('content-disposition', 'attachment')
      setTimeout(() => response.end('x'), 500)
    },
  })
  await open('/')
  const click = async (name: string) => agent({ kind: 'click', target: (await refs())(name) })
  for (const name of ['Slow', 'Page', 'Made', 'Later']) {
    // On a busy machine any of them can come after the answer.
    await click(name).then(
      () => expect.poll(() => service.takeRefusedDownload(TASK)).toBe(true),
      error => expect(error).toMatchObject(failure('DOWNLOAD_REFUSED')),
    )
    // Taking the note also clears it, and a refusal already told as an error leaves none, so the
    // agent hears of each download once.
    expect(service.takeRefusedDownload(TASK)).toBe(false)
  }
  // An ordinary link clicked afterwards must not be blamed for one of the earlier downloads.
  expect(await click('Next')).toMatchObject({ ok: true })
})

test('nothing is clicked without an approval, or once what was approved has changed', async () => {
  // The label is long and has its price at the very end, so a comparison that looked only at the
  // beginning would miss the change from 499 to 4999.
  const label =
    'Pay for a table with six chairs, a bench and two lamps, brought home and put together: 499 EUR'
  const { service, agent, open, read, refs, authorize, receipts, views } = await startBrowser({
    '/': `<button id=pay onclick="document.body.append('PAID')">${label}</button>`,
  })
  // An approval that is granted, but only after something has changed while the question was open.
  const meanwhile = (change: () => unknown) => async () => {
    await change()
    return true
  }
  // Takes the place of the imported helper inside this test and runs the script as a plain
  // expression.
  const inPage = (script: string) => views.all[0]?.page.run(script)
  // Waits until the page has reported the navigation, so that the approval does not return before
  // it is known.
  const moved = async () => {
    const reported = new Promise(resolve => views.all[0]?.page.once('navigating', resolve))
    await inPage("location.hash = 'other'")
    await reported
  }
  // The first three answers grant nothing, and each has its own code, message or decision. The
  // last three grant the click, but by then the label, the address or the control has changed, and
  // each change has an error of its own.
  const cases: [answer: AuthorizeMutation, error: object][] = [
    [async () => false, { code: 'MUTATION_APPROVAL_REQUIRED', decision: 'denied' }],
    [async () => ({ refusal: 'Too many cards.' }), { message: 'Too many cards.', decision: 'denied' }],
    [async () => 'hold', { code: 'MUTATION_APPROVAL_HELD', message: HELD_EFFECT_RESULT, decision: 'held' }],
    [
      meanwhile(() => inPage("pay.textContent = pay.textContent.replace('499', '4999')")),
      failure('STALE_ELEMENT'),
    ],
    [meanwhile(moved), failure('MUTATION_TARGET_CHANGED')],
    [meanwhile(() => service.setControl(TASK, 'agent', 'human')), failure('CONTROL_CHANGED')],
  ]
  for (const [answer, error] of cases) {
    await open('/')
    authorize.mockImplementationOnce(answer)
    await expect(agent({ kind: 'click', target: (await refs())(label) })).rejects.toMatchObject(error)
    expect(await read()).not.toContain('PAID')
  }

  authorize.mockClear()
  // The agent may not name an element to click by a selector. The attempt is still recorded as a
  // failed mutation.
  await expect(agent({ kind: 'click', target: { selector: '#pay' } })).rejects.toMatchObject(
    failure('REF_REQUIRED'),
  )
  expect(receipts.at(-1)).toMatchObject({ status: 'failed', effect: 'mutation', errorCode: 'REF_REQUIRED' })
  // Two ways to outdate a reference: taking new ones, and reloading the page.
  for (const outdate of [refs, () => agent({ kind: 'reload' })]) {
    const target = (await refs())(label)
    await outdate()
    await expect(agent({ kind: 'click', target })).rejects.toMatchObject(failure('STALE_ELEMENT'))
  }
  // These refusals come before the question, so nobody is asked to approve a click on something
  // that is no longer known.
  expect(authorize).not.toHaveBeenCalled()
})

test('what was approved on one site never reaches the next, which a held navigation puts in its place', async () => {
  const button = '<title>Bank</title><button autofocus onclick="paid = true">Continue</button>'
  // Under the name localhost the second server counts as another site than the first. Its page has
  // the same button with the same autofocus, so nothing but the site tells the two apart.
  const bank = (
    await serveWeb((_, response) => response.setHeader('content-type', 'text/html').end(button))
  ).replace('127.0.0.1', 'localhost')
  const { service, agent, open, refs, authorize, views } = await startBrowser({
    '/': `<button autofocus>Continue</button><script>navigator.serviceWorker.register('/worker.js')
      navigator.serviceWorker.oncontrollerchange = () => { document.title = 'Ready' }</script>`,
    // The engine keeps whatever is asked of the page until the navigation is answered.
    '/worker.js': (_, response) =>
      response.setHeader('content-type', 'text/javascript').end(`
        onactivate = event => event.waitUntil(clients.claim())
        const held = () => new Promise(resolve => setTimeout(resolve, 1000, Response.redirect('${bank}')))
        onfetch = event => { if (event.request.url.endsWith('/next')) event.respondWith(held()) }`),
  })
  const title = () => service.connectionState(TASK)?.tabs[0]?.title
  const page = () => views.all[0]?.page
  await open('/')
  // The title changes once the worker controls the page. Before that, a request for `/next` would
  // not be held.
  await expect.poll(title).toBe('Ready')
  for (const kind of ['click', 'press'] as const) {
    await open('/')
    const target = (await refs())('Continue')
    // The navigation begins while the approval is open and is held for a second, so the click or
    // key is asked for while the old page is still shown and the new one is already on its way.
    authorize.mockImplementationOnce(async () => {
      await page()?.run("location = '/next'")
      return true
    })
    await expect(agent({ kind, target, key: 'Enter' })).rejects.toThrow(/is stale|page changed/)
    // The bank's page must have arrived before it is inspected; otherwise the look at `paid` would
    // be at the old page and prove nothing.
    await expect.poll(title).toBe('Bank')
    expect(await inPage(page() as Page, 'return window.paid')).toBeUndefined()
  }
})

test('a key without a target is for what has the focus when the person is asked', async () => {
  const { agent, open, read, authorize, views } = await startBrowser({
    '/': `<input id=city title=City onkeydown="out.append('City ')"><button id=pay>Pay</button>
      <p id=out></p><p style="height: 3000px">`,
  })
  await open('/')
  await agent({ kind: 'press', key: 'PageDown' })
  // Scrolling can go on after the key has been answered, so the position is polled.
  await expect.poll(() => views.all[0]?.page.run('scrollY')).toBeGreaterThan(100)
  await views.all[0]?.page.run('city.focus()')
  // The focus moves on to "Pay" while the person is being asked. The key must still go to the
  // field that the card named.
  authorize.mockImplementationOnce(async () => {
    await views.all[0]?.page.run('pay.focus()')
    return true
  })
  await agent({ kind: 'press', key: 'Enter' })
  expect(await read()).toContain('City')
  // With nothing focused, the card for PageDown can only name the page.
  expect(authorize.mock.calls.map(([{ targetSummary }]) => targetSummary)).toEqual([
    'current page',
    'input — City',
  ])
})

test('an approval that is given later is for that element of that page, however often the agent looks', async () => {
  const { agent, open, refs, authorize } = await startBrowser({
    '/': '<button autofocus>Continue</button><button>Continue</button>',
  })
  // Each action is held and therefore rejected. The helpers below catch that and return the target
  // that the approval was given.
  authorize.mockResolvedValue('hold')
  const asked = () => authorize.mock.lastCall?.[0].target
  const press = () => agent({ kind: 'press', key: 'Enter' }).catch(asked)
  const click = async () => agent({ kind: 'click', target: (await refs())('Continue') }).catch(asked)
  await open('/')
  const element = await press()
  // The key and the click concern the same focused button, so the target is the same, although
  // each click takes new references first.
  expect([await click(), await press(), await click()]).toEqual([element, element, element])
  const { elements } = await agent({ kind: 'snapshot' })
  const target = { ref: elements[1]?.ref ?? '' }
  // The second button has the same text and must still be told apart from the first.
  expect(await agent({ kind: 'click', target }).catch(asked)).not.toEqual(element)
  await open('/')
  // After the page has been opened again, even the same button counts as another one, so an
  // earlier approval does not carry over.
  expect(await press()).not.toEqual(element)
})

test('the card for a key names the entry that has the focus by then, and other references keep theirs', async () => {
  // Deleting an entry writes down its name and then renames it to "Next" in place, so a second
  // press of the same button concerns an entry with another name.
  const mail = (name: string) =>
    `<li>${name}<button onclick="const name = this.previousSibling; out.append(name.data + ' gone '); name.data = 'Next'">Delete</button></li>`
  const { agent, open, read, authorize, views } = await startBrowser({
    '/': `<ul id=mails>${mail('Ann')}${mail('Bob')}</ul><p id=out></p>`,
  })
  await open('/')
  const { elements } = await agent({ kind: 'snapshot' })
  // The first button gets the focus and then a new entry is put above it, so the focused button is
  // no longer the first on the page.
  const above = `document.querySelector('button').focus(); mails.insertAdjacentHTML('afterbegin', ${JSON.stringify(mail('New'))})`
  await inPage(views.all[0]?.page as Page, above)
  await agent({ kind: 'press', key: 'Enter' })
  await agent({ kind: 'press', key: 'Enter' })
  // The reference is from the snapshot before the presses. Looking up what has the focus for a key
  // must not outdate it.
  await agent({ kind: 'click', target: { ref: elements[1]?.ref ?? '' } })
  const asked = authorize.mock.calls.map(([{ targetSummary }]) => targetSummary)
  expect(asked).toEqual(['Ann', 'Next', 'Bob'].map(name => `button — Delete — ${name}`))
  expect(await read()).toContain('Ann gone Next gone Bob gone')
})

test('what the agent has asked for is dropped when its turn ends, and the person’s action is not', async () => {
  // The handler keeps the page busy for two seconds once the field has the focus, so the first
  // fill is still running when the turn ends.
  const { service, agent, person, open, refs, authorize } = await startBrowser({
    '/': '<input title=City onfocus="for (const end = Date.now() + 2000; Date.now() < end; );">',
  })
  await open('/')
  const target = (await refs())('City')
  // The second fill and the person's read have to queue behind the first, which makes three open
  // actions at the end of the turn.
  const hanging = agent({ kind: 'fill', target, value: 'Rome' })
  const left = agent({ kind: 'fill', target, value: 'Oslo' })
  const persons = person({ kind: 'read' })
  await expect.poll(() => service.activeActionCount()).toBe(3)
  service.endTurn(TASK)
  // Asked for after the turn has ended, so it belongs to the next one and must be carried out.
  const next = agent({ kind: 'fill', target, value: 'Bern' })
  await expect(hanging).rejects.toMatchObject(failure('TURN_ENDED'))
  await expect(left).rejects.toMatchObject(failure('TURN_ENDED'))
  await Promise.all([persons, next])
  // "Oslo" is missing: it was still waiting in the queue, so nobody was ever asked about it.
  expect(authorize.mock.calls.map(([{ action }]) => action)).toMatchObject([
    { value: 'Rome' },
    { value: 'Bern' },
  ])
})

test('a wait ends when its condition holds, also on the next page, and when the person takes the browser', async () => {
  const { service, agent, person, open, refs } = await startBrowser({
    '/': '<a href=/next>Next</a><p hidden>x',
  })
  await open('/')
  // Acts as the person unless told otherwise. With a timeout of 0 a condition that does not hold
  // fails without delay.
  const waitFor = (selector: string, state?: 'attached', actor = person) =>
    actor({ kind: 'wait', condition: { kind: 'element', target: { selector }, state }, timeoutMs: 0 })
  // It could spell out what the person typed, as in `[value^="a"]`.
  await expect(waitFor('p', 'attached', agent)).rejects.toMatchObject(failure('REF_REQUIRED'))
  await waitFor('p', 'attached')
  // The paragraph is hidden. It is in the document, so "attached" holds, but the state used when
  // none is given does not.
  await expect(waitFor('p')).rejects.toMatchObject(failure('WAIT_TIMEOUT'))
  await expect(waitFor('p[')).rejects.toMatchObject(failure('INVALID_SELECTOR'))

  await agent({ kind: 'click', target: (await refs())('Next') })
  await agent({ kind: 'wait', condition: { kind: 'text', text: '/next' } })

  // The wait of 30 seconds keeps the queue busy, so the read behind it has not begun when the
  // person takes over. That is why the two end with different codes: control changed for the
  // running one, denied for the one that had yet to start.
  const waiting = agent({ kind: 'wait', condition: { kind: 'duration', ms: 30_000 } })
  const queued = agent({ kind: 'read' })
  await expect.poll(() => service.activeActionCount()).toBe(2)
  service.setControl(TASK, 'human', 'human')
  await expect(waiting).rejects.toMatchObject(failure('CONTROL_CHANGED'))
  await expect(queued).rejects.toMatchObject(failure('CONTROL_DENIED'))
  // The agent cannot give control back to itself.
  expect(() => service.setControl(TASK, 'agent', 'agent')).toThrow('Only a human can grant')
  expect(service.activeActionCount()).toBe(0)
})

test('a look at the page right after a click that navigates does not fail', async () => {
  // The old document is slow to go, which widens the moment in which the engine has no active one.
  const { service, agent, open, refs } = await startBrowser({
    '/': `<form action=/sent><button>Send</button></form>
      <script>onpagehide = () => { for (const end = Date.now() + 300; Date.now() < end; ); }</script>`,
  })
  await open('/')
  // A hidden window gives no picture, so the page needs a size and has to be visible for the
  // screenshot round.
  service.setBounds(TASK, { x: 0, y: 0, width: 400, height: 300 })
  service.setVisible(TASK, true)
  for (const kind of ['read', 'snapshot', 'screenshot'] as const) {
    // The old document blocks for 300 ms while it leaves, so a look right after the click and one
    // 100 ms later can both fall into that time.
    for (const delayMs of [0, 100]) {
      await agent({ kind: 'click', target: (await refs())('Send') })
      await agent({ kind: 'wait', condition: { kind: 'duration', ms: delayMs } })
      expect(await agent({ kind })).toMatchObject({ kind })
      // The click has left the page with the form, so each round needs it opened again.
      await open('/')
    }
  }
})
