/*
 * Runs the message bridge between the program and its pages in a real window, from both ends. The
 * tests start their own web, open a window from a map of paths to HTML and load a page. The
 * program's end is `web.messages` and `page.send`; the page's end is `api`, reached by scripts
 * given to `inPage`. Messages cross asynchronously, so checks on what has arrived are retried
 * through `eventually`.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { asPerson, eventually, inPage, openWindow, startWeb } from '../web.fixture.ts'

test('messages arrive whole and in order, both ways, with their sender', async () => {
  const web = startWeb()
  const { page } = await openWindow(web, { '/a': '<p>' })
  await page.load('app://app/a?b=%2F')

  const received: unknown[] = []
  web.messages.on('up', (sender, payload) => {
    received.push(payload)
    expect(sender).toEqual({ page, frame: { url: 'app://app/a?b=%2F', top: true } })
  })
  // Characters of two units, laid so that every cut would tear one.
  const long = `x${'𝄞'.repeat(3_000_000)}`
  await inPage(
    page,
    `const long = 'x' + '𝄞'.repeat(3_000_000)
    for (let i = 0; i < 500; i++) api.send('up', i)
    api.send('up', { long, none: undefined })
    api.send('up', null)
    api.send('up')
    window.down = []
    api.on('down', payload => down.push(payload))`,
  )
  // 500 numbers, the object, the null and the call without a payload make 503.
  await eventually(() => expect(received).toHaveLength(503))
  // `toEqual` treats a missing property and an undefined one alike, so `none` may be dropped on
  // the way.
  expect(received).toEqual([...Array(500).keys(), { long }, null, undefined])

  for (const payload of received) page.send('down', payload)
  // The comparison runs inside the page, so only a boolean has to come back and not the long
  // string. Indexes 500 to 502 are the object, null and undefined, in the order they were received
  // above.
  const same = (await inPage(
    page,
    `while (down.length < 503) await new Promise(resolve => setTimeout(resolve, 10))
    return down.slice(0, 500).every((payload, i) => payload === i) && down[500].long === 'x' + '𝄞'.repeat(3_000_000)
      && down[501] === null && down[502] === undefined`,
  )) as boolean
  expect(same).toBe(true)
})

test('a question gets its answer, or exactly what its handler failed with', async () => {
  const web = startWeb()
  const { page } = await openWindow(web, { '/': '<input id=field type=file>' })
  await page.load('app://app/')
  web.messages.answer('double', async (_, payload) => Number(payload) * 2)
  // Throws at once instead of returning a rejected promise; the router has to turn both into an
  // error answer.
  web.messages.answer('fail', () => {
    throw new Error('Not today: "quoted".')
  })
  // The handler itself succeeds here. The failure comes afterwards, when its Date is to be put
  // into an envelope.
  web.messages.answer('date', () => new Date())
  // A channel has one handler at most. The refused one must not replace the first, which still
  // answers below.
  expect(() => web.messages.answer('fail', () => {})).toThrow('Something answers fail already.')
  // Turns a rejection into its message, so that success and failure both come back as plain
  // values.
  const ask = (call: string) => inPage(page, `return ${call}.catch(error => error.message)`)
  expect(await ask("api.ask('double', 21)")).toBe(42)
  expect(await ask("api.ask('fail')")).toBe('Not today: "quoted".')
  expect(await ask("api.ask('nobody')")).toBe('Nothing answers nobody.')
  expect(await ask("api.ask('date')")).toBe('Only plain JSON values can be sent.')
})

test('a file that the person drops has its path, and one made in the page has none', async () => {
  const web = startWeb()
  const { page } = await openWindow(web, {
    '/': `<body ondragover="event.preventDefault()" ondrop="event.preventDefault(); given = [...event.dataTransfer.files]">x`,
  })
  await page.load('app://app/')
  const files = ['one.txt', 'two words.txt'].map(name => join(web.root, name))
  for (const file of files) writeFileSync(file, 'x')
  const person = await asPerson(web)
  const session = await person.context().newCDPSession(person)
  // The order matters: a browser delivers the drop only after the page has cancelled `dragover`,
  // which the body's attribute does.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files, dragOperationsMask: 1 }
    await session.send('Input.dispatchDragEvent', { type, x: 10, y: 10, data })
  }
  // The made file comes first, so a path handed to the wrong file would shift the whole result.
  const asked = "[new File(['x'], 'made.txt'), ...given].map(file => api.pathOf(file))"
  expect(await inPage(page, `return Promise.all(${asked})`)).toEqual(['', ...files])
})

test('an answer meant for the last document does not reach the next', async () => {
  const web = startWeb()
  const { page } = await openWindow(web, { '/': '<p>' })
  await page.load('app://app/')
  // Keeps the resolvers, so that the test decides when each question is answered.
  const answers: ((value: string) => void)[] = []
  web.messages.answer('slow', () => new Promise(resolve => answers.push(resolve)))
  const ask = "window.answer = 'none'; api.ask('slow').then(value => { window.answer = value })"
  await inPage(page, ask)
  // The first question must have reached its handler before the reload, or there would be no old
  // answer to hold back.
  await eventually(() => expect(answers).toHaveLength(1))
  page.reload()
  // Resolves when loading turns off, which is the end of the reload.
  await new Promise<void>(resolve => page.on('loading', ({ on }) => on || resolve()))
  await inPage(page, ask)
  await eventually(() => expect(answers).toHaveLength(2))
  // The old answer goes first. If it reached the new document and settled its question, 'new'
  // would come too late, since a promise settles only once.
  answers[0]?.('old')
  answers[1]?.('new')
  await eventually(async () => expect(await inPage(page, 'return window.answer')).toBe('new'))
})

test('only plain JSON can be sent, and nothing of anything else leaves', async () => {
  const web = startWeb()
  const { page } = await openWindow(web, { '/': '<p>' })
  await page.load('app://app/')
  const received: unknown[] = []
  web.messages.on('up', (_, payload) => received.push(payload))
  const circle: { self?: unknown } = {}
  circle.self = circle
  // `JSON.stringify` would quietly change several of these: NaN and `[undefined]` get a null, a
  // Map becomes `{}` and a Date a string. Wrapping them in an object makes the check look below
  // the top level.
  for (const wrong of [
    new Map(),
    new Date(),
    1n,
    Number.NaN,
    () => {},
    [undefined],
    new Uint8Array(1),
    circle,
  ]) {
    expect(() => page.send('down', { wrong })).toThrow('Only plain JSON values can be sent.')
  }
  // 2 ** 26 is 67,108,864 characters, while the 6,000,001 units of the first test still pass.
  expect(() => page.send('down', 'x'.repeat(2 ** 26))).toThrow('too large')
  const refusal = await inPage(page, "try { api.send('up', new Map()) } catch (error) { return error.code }")
  expect(refusal).toBe('BAD_INPUT')
  // Messages keep their order, so receiving 'end' alone proves that the refused Map sent nothing
  // before it.
  await inPage(page, "api.send('up', 'end')")
  await eventually(() => expect(received).toEqual(['end']))
})

test('a hostile page finds only what the bridge exposed, and forges nothing', async () => {
  const web = startWeb()
  const { page } = await openWindow(web, { '/': '<iframe srcdoc="<p>"></iframe>' })
  await page.load('app://app/')
  const received: unknown[] = []
  // Both channels fill one list, so a forged 'secret' would show up among the expected messages.
  web.messages.on('secret', (_, payload) => received.push(payload))
  web.messages.on('up', (_, payload) => received.push(payload))
  // The script wraps the built-ins that a passing event touches, collects each object it sees
  // there, and then dispatches a forged event at every event target among them.
  const found = await inPage(
    page,
    `const forged = '[{"channel":"secret","payload":"forged"}]'
    const { defineProperty, getOwnPropertyDescriptor, getOwnPropertyNames } = Object
    // Replaces everything that could see a passing event or change a message on its way.
    const caught = new Set()
    const spoil = (object, name, changed) =>
      defineProperty(object, name, { configurable: true, ...changed(getOwnPropertyDescriptor(object, name)) })
    const spy = before => ({ get() { caught.add(this); return before.get.call(this) } })
    for (const name of ['type', 'target', 'currentTarget']) spoil(Event.prototype, name, spy)
    spoil(CustomEvent.prototype, 'detail', spy)
    for (const name of ['dispatchEvent', 'addEventListener']) {
      spoil(EventTarget.prototype, name, ({ value }) =>
        ({ value(...all) { caught.add(this); return value.apply(this, all) } }))
    }
    spoil(Object.prototype, 'bubbles', () => ({ get() { this.detail = forged } }))
    spoil(JSON, 'stringify', () => ({ value: () => '"secret"' }))
    spoil(Array.prototype, 'join', () => ({ value: () => forged }))
    spoil(String.prototype, 'slice', () => ({ value: () => forged }))
    Error.prepareStackTrace = (_, frames) => {
      for (const frame of frames) caught.add(frame.getThis()).add(frame.getFunction())
    }
    api.send('up', { get a() { return new Error().stack ?? 1 } })
    const answer = await api.ask('nobody').catch(() => 'answered')
    delete Object.prototype.bubbles

    for (const thing of [...caught]) caught.add(thing?.target).add(thing?.currentTarget)
    for (const thing of caught) {
      if (thing instanceof EventTarget) thing.dispatchEvent(new CustomEvent('post', { detail: forged }))
    }
    for (const view of [window, frames[0]]) try { view.orvoPost(forged) } catch {}
    return {
      answer,
      names: getOwnPropertyNames(window).filter(name => /orvo|bridge/i.test(name)),
      inFrame: typeof frames[0].api,
      frozen: Object.isFrozen(api) && Object.isFrozen(api.nested.list),
    }`,
  )
  // 'answered' shows that the rejection still arrives with the built-ins replaced. The iframe has
  // no `api`, and the one in the page is frozen down to its nested list.
  expect(found).toEqual({ answer: 'answered', names: [], inFrame: 'undefined', frozen: true })
  await inPage(page, "api.send('up', 'end')")
  // `a` is 1 because the page's `prepareStackTrace` returns nothing: `stack` is then undefined and
  // the getter falls back to 1.
  await eventually(() => expect(received).toEqual([{ a: 1 }, 'end']))
})
