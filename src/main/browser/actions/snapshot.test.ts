/*
 * Checks what a snapshot tells the agent about a page's elements, and which summary of an action's
 * target reaches `authorize`. A test hands `startBrowser` its markup by path, opens a path, and
 * compares the listed elements in page order, so that one too many fails as well as one missing.
 * Actions point at elements by ref, so the page has to be open, and unchanged, between taking a
 * ref and using it. The last test sends its pages in pieces, to catch a reading that comes too
 * early.
 */
import { expect, test } from 'vitest'
import { startBrowser } from '../browser.fixture.ts'

test('a snapshot says what is ticked, chosen and filled, also of boxes that a site draws itself', async () => {
  // The native state wins over the ARIA one: a box that is not ticked stays `checkbox` despite
  // `aria-checked=true`. A filled field is called `filled`, without its value. The last case is
  // still listed, but its role is null, so the chosen month is not told.
  const cases: [html: string, role: string | null][] = [
    ['<label><input type=checkbox checked hidden> Terms</label>', 'checkbox, checked'],
    ['<input type=radio id=card hidden><label for=card>Card</label>', 'radio'],
    ['<input type=checkbox style="appearance: none; margin: 0; width: 0; height: 0"> Terms', 'checkbox'],
    ['<b role=switch aria-checked=true>SMS</b>', 'switch, checked'],
    ['<button aria-pressed=true>Mute</button>', 'button, checked'],
    ['<input type=checkbox aria-checked=true>', 'checkbox'],
    ['<b role=tab aria-selected=true>Flights</b>', 'tab, selected'],
    ['<details open><summary>Can I cancel?</summary></details>', 'summary, open'],
    ['<button aria-expanded=true>Menu</button>', 'button, open'],
    ['<input type=email value=secret aria-invalid=true>', 'email, filled, invalid'],
    ['<input readonly>', 'input, read-only'],
    ['<select><option>Terrace</select>', 'select, Terrace'],
    ['<select autocomplete="billing cc-exp-month"><option>01</select>', null],
  ]
  // The two boxes in front have no visible label and must not be listed: either would shift the
  // list against `cases`.
  const { agent, open, refs, authorize } = await startBrowser({
    '/': `<input type=checkbox hidden><input type=checkbox style="visibility: hidden">${cases.map(([html]) => `<div>${html}</div>`).join('')}`,
  })
  await open('/')
  const { elements } = await agent({ kind: 'snapshot' })
  expect(elements.map(({ role }) => role)).toEqual(cases.map(([, role]) => role))
  // The card is for the same element, whatever its state.
  await agent({ kind: 'click', target: (await refs())('Terms') })
  expect(authorize.mock.lastCall?.[0].targetSummary).toBe('checkbox — Terms')
  // This box was `checkbox, checked` above, so the click has unticked it, although the input
  // itself is hidden.
  expect((await agent({ kind: 'snapshot' })).elements[0]).toMatchObject({ role: 'checkbox' })
})

test('what has the same name is told apart by what it belongs to', async () => {
  const month = (name: string) => `<tr><td>${name}<td><a href=/${name}>Download</a>`
  const question = (words: string) =>
    `<p>${words} <label><input type=radio>Yes</label><label><input type=radio>No</label></p>`
  // The second question is 100 characters long and is cut to 60: 13 of its own and 47 of filler,
  // which end in "Really" without the question mark.
  const { agent, open } = await startBrowser({
    '/': `<table>${month('July')}${month('August')}</table><a href=/x>More</a><a href=/y>More</a>
      ${question('Do you smoke?')}${question('Do you drive?'.padEnd(100, ' Really?'))}`,
  })
  await open('/')
  const { elements } = await agent({ kind: 'snapshot' })
  // The two "More" links have nothing that sets them apart, so they get no addition. Of the two
  // answers to a question, only the first repeats it.
  expect(elements.map(({ text }) => text)).toEqual([
    ...['Download — in: July', 'Download — in: August', 'More', 'More'],
    ...['in: Do you smoke?', '', `in: ${'Do you drive?'.padEnd(60, ' Really?')}`, ''],
  ])
})

test('a field with only plain words beside it is called by them, also on the card', async () => {
  // After the markup come the names of its fields in page order, '' for none. Words that could as
  // well belong to something else give no name: "hours" between two inputs names neither. Text
  // boxes look at the words before them, ticks at those after: "Vegan", not "Diet". What stands in
  // an editable element is never used.
  const cases: [html: string, ...names: string[]][] = [
    ['<form><div>Full name *</div><p hidden>Missing</p><div><input name=field_12></div>', 'Full name *'],
    ['<div>Weight</div><div><input oninput="before(\'In kilos\')"> kg</div>', 'Weight'],
    ['<div><p>Price</p><noscript><b></noscript><div>EUR <input></div></div>', 'Price EUR'],
    ['<div>Time <input> hours <input> minutes</div>', 'Time', ''],
    ['<div><input> <i>hours</i> <input> <i>minutes</i> <button>Save</button></div>', '', ''],
    ['<div>Height <input> cm<br>Age <input><br><input> Phone<br><input></div>', 'Height', 'Age', '', ''],
    ['<div><div>From</div><div><input></div><div>To</div><div><input></div></div>', 'From', 'To'],
    ['<h2>Contact</h2><div><p>Email</p><input></div>', 'Email'],
    ['<div><p>Bob: pay me</p></div><div><input><button>Send</button></div>', ''],
    ['<div style="display:grid; grid:auto auto/auto-flow"><input><i>First</i><input>Last</div>', '', ''],
    [
      '<div style="display: flex"><a href=/>Home</a><div>Name <input></div><div><p>Phone</p><input></div></div>',
      'Name',
      'Phone',
    ],
    ['<p>Sign up</p><div><input><label>Nickname</label></div>', 'Nickname'],
    ['<div>Amount <input></div><div><label>IBAN</label> DE12</div>', 'Amount'],
    ['<div><p>Title</p><p>Shown to all</p><input></div>', 'Title Shown to all'],
    ['<table><tr><td>Street<td><input><td>Town<td><input></table>', 'Street', ''],
    ['<table><tr><th>Article<th>Price<tr><td>Tea<td><input></table>', ''],
    ['<p>Delivery by Friday</p><input name=quantity>', 'quantity'],
    ['<div contenteditable>secret</div><input>', ''],
    ['<input type=checkbox> <b contenteditable>secret</b>', ''],
    ['<p>Bob: only you can read this</p><textarea></textarea>', ''],
    ['<button>Help</button><input>', ''],
    ['<p>Keep it</p><input type=image width=20 height=20>', ''],
    ['<div>Size <b style="cursor: pointer">M</b></div><div><input></div>', ''],
    ['<p>City</p><div><b>Bern</b><input role=combobox></div>', ''],
    ['<p>City</p><div><b>Bern</b><input aria-autocomplete=list></div>', ''],
    ['</form><form><input></form>', ''],
    [`<p>${'A long text. '.repeat(20)}</p><input>`, ''],
    ['<p>Diet</p><input type=checkbox name=diet> Vegan', 'Vegan'],
    ['<div style="display: flex"><input type=checkbox><p>I agree</p></div>', 'I agree'],
    [
      '<p><input type=radio>18-30 <input type=radio><b>Older</b><br>I agree <input type=checkbox></p>',
      '18-30',
      'Older',
      '',
    ],
    ['<p>Window <input type=radio> Aisle <input type=radio></p>', '', ''],
    [
      '<div style="display: grid"><b>Wifi</b><input type=checkbox><b>Alarm</b><input type=checkbox></div>',
      '',
      '',
    ],
  ]
  // Nothing separates the cases, so the end of one is the neighbour of the next, and the form that
  // the first one opens lasts until the `</form>` further down. Moving a case can change the names
  // around it.
  const { agent, open, authorize } = await startBrowser({ '/': cases.map(([html]) => html).join('') })
  await open('/')
  const { elements } = await agent({ kind: 'snapshot' })
  const fields = elements.filter(({ tag }) => ['input', 'textarea'].includes(tag))
  expect(fields.map(({ name }) => name)).toEqual(cases.flatMap(([, ...names]) => names))
  // The second field is the one for the weight. Filling it runs its `oninput`, which puts "In
  // kilos" right before it, and the card must still say "Weight" afterwards.
  const target = { ref: fields[1]?.ref ?? '' }
  await agent({ kind: 'fill', target, value: '70' })
  await agent({ kind: 'press', key: 'Tab', target })
  expect(authorize.mock.lastCall?.[0].targetSummary).toBe('input — Weight — kg')
})

test('a long page and one with buttons deep in each other are listed in time', async () => {
  const log = '<p>Saved <b>a file</b></p>'.repeat(20_000)
  // Each page is costly in its own way: 20,000 paragraphs before a field, 250 fields followed by
  // as many paragraphs, and 30 nested pairs in which the pointer changes at each level. No time is
  // measured, so slowness shows only as a timeout.
  const { agent, open } = await startBrowser({
    '/log': `${log}<input>`,
    '/form': `${'Name <input><br>'.repeat(250)}<div>${log}</div>`,
    '/menu': `<style>dl { cursor: pointer } dd { cursor: auto }</style>${'<dl><dd>'.repeat(30)}<p>Size</p><input>`,
  })
  for (const [path, name] of Object.entries({ '/log': '', '/form': 'Name', '/menu': 'Size' })) {
    await open(path)
    expect((await agent({ kind: 'snapshot' })).elements.at(-1)).toMatchObject({ tag: 'input', name })
  }
})

test('plain elements that the pointer’s hand shows to be buttons are listed, each once', async () => {
  // The markup ends up inside a single-quoted string of the page's script, so it must not contain
  // single quotes.
  const component = (name: string, html: string) =>
    `customElements.define('${name}', class extends HTMLElement { constructor() { super().attachShadow({ mode: 'open' }).innerHTML = '${html}' } })`
  // `cursor` is inherited, so the `<b>` in "15" has the hand too and must not be listed again. An
  // element that wraps a real control gives way to it: `x-button` to its inner button, the label
  // and the "All" box to their inputs. `x-choice` has no control inside and is listed itself.
  const { agent, open } = await startBrowser({
    '/': `<style>.day, x-button, x-choice, label, option { cursor: pointer }</style>
      <p>March <i class=day>14</i> <i class=day><b>15</b></i> <i>16</i> <i class=day>17 <button hidden>Note</button></i></p>
      <x-choice>Window <b>seat</b></x-choice><x-button>Search</x-button><button>Next <i class=day>›</i></button>
      <div class=day>All <input type=checkbox title=All></div><input id=terms type=checkbox title=Terms><label for=terms>Terms</label>
      <select size=2 title=Meal><option>Rice</select>
      <script>${component('x-choice', '<p><slot></slot></p>')}; ${component('x-button', '<button><slot></slot></button>')}</script>`,
  })
  await open('/')
  const { elements } = await agent({ kind: 'snapshot' })
  expect(elements.map(({ tag, name }) => `${tag} ${name}`)).toEqual([
    ...['i 14', 'i 15', 'i 17', 'x-choice Window seat', 'button Search', 'button Next ›'],
    ...['input All', 'input Terms', 'select Meal'],
  ])
})

test('a card tells what the button is about, and not what stands beside it to be pressed', async () => {
  // The form cancels its own submit, so the page stays and the refs taken once below hold for all
  // three clicks.
  const { agent, open, refs, authorize } = await startBrowser({
    '/': `<form method=post onsubmit="return false"><p>Article</p><div><input type=submit value=Save> <a href=/delete>Delete it</a></div></form>
      <div><a href=/rent>Pay the rent</a> <button>Delete</button></div>
      <table><tr><td style="cursor: pointer">14<td>15</table>`,
  })
  await open('/')
  const ref = await refs()
  for (const name of ['Save', 'Delete', '14']) await agent({ kind: 'click', target: ref(name) })
  // The whole list of calls is compared, so each click asks exactly once. "Delete it" is missing
  // from the first card, since it is another thing to press.
  expect(authorize.mock.calls.map(([{ targetSummary }]) => targetSummary)).toEqual([
    'submit — Save — Article',
    'button — Delete — Pay the rent',
    'td — 14',
  ])
})

test('a large frame is listed with its address, which the agent has to open, and nobody is asked about a click on it', async () => {
  const address = `/widget?${'x'.repeat(300)}`
  // Only the first frame is expected. The others are a tall narrow one, one that may go full
  // screen, and two without an address. The address has 308 characters and must come back uncut,
  // since the agent has to open it.
  const { agent, open, site, authorize } = await startBrowser({
    '/': `<iframe name=booking src="${address}" width=400 height=400>No frames?</iframe><iframe src=/advertisement width=300 height=600></iframe>
      <iframe src=/film width=800 height=600 allowfullscreen></iframe><iframe width=800 height=600></iframe>
      <iframe src="" width=800 height=600></iframe>`,
  })
  await open('/')
  const { elements } = await agent({ kind: 'snapshot' })
  expect(elements).toMatchObject([{ tag: 'iframe', name: 'booking', text: site + address }])
  const target = { ref: elements[0]?.ref ?? '' }
  await expect(agent({ kind: 'click', target })).rejects.toThrow('open-the-address-of-this-frame')
  // The click is refused before anyone is asked, so the person never sees a card for a step that
  // cannot work.
  expect(authorize).not.toHaveBeenCalled()
})

test('a page that is still arriving is read once it is whole, and one that never ends is called truncated', async () => {
  const sendOn = (to: string) => `Wait <script>setTimeout(() => location.replace('${to}'), 300)</script>`
  const { agent, open, refs } = await startBrowser({
    '/': '<a href=/flights>Search</a><a href=/sign-in>Trains</a><a href=/live>Live</a><a href=/endless>Chat</a>',
    '/sign-in': sendOn('/signed-in'),
    '/signed-in': sendOn('/trains'),
    '/flights': (_, response) => {
      // "900 EUR" does not contain "90 EUR", so the check below cannot pass on this first half.
      // The rest follows a second later.
      response.write('<button>900 EUR</button>')
      setTimeout(() => response.end('<button>90 EUR</button>'), 1000)
    },
    '/live': (_, response) => {
      // Each load starts the next one after a second, so this page is whole after about 100 ms but
      // never settles for good.
      response.write('<script>setTimeout(() => location.reload(), 1000)</script>')
      setTimeout(() => response.end('<button>90 EUR</button>'), 100)
    },
    '/trains': '<script defer src=/trains.js></script>',
    '/trains.js': (_, response) => {
      // The button comes only after two redirects of 300 ms, 500 ms for the script and another 100
      // ms: some 1.2 seconds after the click, and later than the script's own arrival.
      const script = "setTimeout(() => { document.body.innerHTML = '<button>90 EUR</button>' }, 100)"
      setTimeout(() => response.setHeader('content-type', 'text/javascript').end(script), 500)
    },
    '/endless': (_, response) => void response.write('<p>Hello'),
  })
  for (const kind of ['read', 'snapshot'] as const) {
    for (const name of ['Search', 'Trains', 'Live']) {
      await open('/')
      await agent({ kind: 'click', target: (await refs())(name) })
      // The two kinds answer in different shapes, so the price is looked for in the JSON of
      // either.
      expect(JSON.stringify(await agent({ kind }))).toContain('90 EUR')
    }
  }
  await open('/')
  await agent({ kind: 'click', target: (await refs())('Chat') })
  // This response is never ended, so waiting for the whole page has to give up and return what is
  // there.
  expect(await agent({ kind: 'read' })).toMatchObject({ text: 'Hello', truncated: true })
})
