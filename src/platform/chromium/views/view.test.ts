/*
 * Drives views in a running engine against a small local site and checks them from several sides:
 * the pixels and input of the window as the person has it, scripts run in the page, and spies on
 * the desktop's dialogs and clipboard. `openView` is enough where a test needs only a page;
 * `showView` builds on it, attaches the view to a window with an interface, and connects
 * Playwright to play the person. Pictures and input arrive asynchronously, so results are mostly
 * polled for rather than read once.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page as PersonsPage } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import type { Page } from '../../contract.ts'
import type { EnginePage } from '../pages/page.ts'
import { asPerson, eventually, inPage, openWindow, serveWeb, startWeb } from '../web.fixture.ts'

/**
 * The view covers x 200 to 600 and y 100 to 400 of the window, so (595, 395) lies just inside its
 * lower right corner and (605, 395) just outside.
 */
const BOUNDS = { x: 200, y: 100, width: 400, height: 300 }
const WHITE = [255, 255, 255]
/**
 * Listens on the window in the capture phase, so an event that reaches the interface is noted in
 * `heard` before an element further in can stop it.
 */
const INTERFACE = `<body style="background: white"><script>
  heard = []
  for (const name of ['keydown', 'keyup', 'mousedown', 'click', 'wheel', 'input', 'paste'])
    addEventListener(name, () => heard.push(name), true)
</script>`

/** A view that may go anywhere, and a site that serves these documents. */
async function openView(documents: Record<string, string>) {
  const web = startWeb()
  const site = await serveWeb(({ url = '' }, response) => {
    // Never answered, so a navigation to it stays pending until something else ends it.
    if (url === '/hang') return
    // For other addresses this is `false`, and spreading `false` adds no header.
    const download = url === '/download' && { 'content-disposition': 'attachment' }
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', ...download })
    // An address without a document gets a page titled with its own path, so a test can tell from
    // the title where it landed: `/next` is titled `/next`.
    response.end(documents[url] ?? `<title>${url}</title>`)
  })
  const view = await (await web.profiles.open('persist:task')).newView()
  view.page.setNavigationRule(() => true)
  return { web, site, view, page: view.page }
}

/** The same, showing its first document in a window. */
async function showView(document: string) {
  // `/echo` tells its parent where it was clicked, in its own coordinates.
  const opened = await openView({
    '/': document,
    '/blue': '<body style="background: blue">',
    '/echo': `<script>onclick = ({ x, y }) => parent.postMessage([x, y], '*')</script>`,
  })
  const window = await openWindow(opened.web, { '/': INTERFACE })
  await window.page.load('app://app/')
  // The view is attached while it is still blank, and a blank one is not drawn, so it appears only
  // with the load that follows.
  opened.view.setBounds(BOUNDS)
  window.attach(opened.view)
  await opened.page.load(opened.site)
  const person = await asPerson(opened.web)
  // Waits until an element follows `body` in the interface, the sign that the view's surface is in
  // place. A click before that would land on the interface.
  await person.waitForFunction('document.documentElement.lastElementChild !== document.body')
  /** Clicks where the person sees an element of the view. */
  const click = async (id: string) => {
    // An element with an id is also a global of its page, so the bare id serves as an expression
    // here.
    const { x, y } = (await inPage(
      opened.page,
      `return ${id}.getBoundingClientRect().toJSON()`,
    )) as typeof BOUNDS
    // The page gives a position within the view, and the corner of the bounds turns it into one in
    // the window. The 5 pixels get off the element's edge: one at (8, 8) is clicked at (213, 113).
    await person.mouse.click(BOUNDS.x + x + 5, BOUNDS.y + y + 5)
  }
  return { ...opened, window, person, click }
}

/** What the person sees at a point of the window, with each channel rounded to off or on. */
async function colourAt(person: PersonsPage, x: number, y: number): Promise<unknown> {
  const png = await person.screenshot({ clip: { x, y, width: 1, height: 1 } })
  // The PNG's bytes are written into the script as a list of numbers and decoded in the person's
  // page. Rounding absorbs the small errors of JPEG, so [254, 0, 0] still counts as red.
  return person.evaluate(`(async () => {
    const context = new OffscreenCanvas(1, 1).getContext('2d')
    context.drawImage(await createImageBitmap(new Blob([Uint8Array.from([${png.join()}])])), 0, 0)
    return [...context.getImageData(0, 0, 1, 1).data.slice(0, 3)].map(value => value > 127 ? 255 : 0)
  })()`)
}

/**
 * Resolves at the first `loading` event that says loading is over, so call it before the
 * navigation starts, or that event may be missed.
 */
const loaded = (page: Page) => new Promise<void>(resolve => page.on('loading', ({ on }) => on || resolve()))

test('an attached view shows in its bounds, over navigations, until it is detached or the interface reloads', async () => {
  const { window, view, page, site, person } = await showView('<body style="background: red">')
  const expectColour = (colour: number[]) => expect.poll(() => colourAt(person, 595, 395)).toEqual(colour)
  await expectColour([255, 0, 0])
  expect(await colourAt(person, 605, 395)).toEqual(WHITE)
  // The same server under another host name counts as another site, so the pictures have to last
  // over a change of site too.
  await page.load(`${site.replace('127.0.0.1', 'localhost')}/blue`)
  await expectColour([0, 0, 255])
  expect(await page.capture()).toMatchObject({ width: 400, height: 300 })

  // Reloading the interface takes the view away although it stays attached. The next `setBounds`
  // brings it back, even with the same bounds.
  await window.page.load('app://app/')
  await expectColour(WHITE)
  view.setBounds(BOUNDS)
  await expectColour([0, 0, 255])

  window.detach(view)
  await expectColour(WHITE)
  // A detached page no longer takes its size from the bounds: with a width of 1 the capture is
  // still 1280 by 800.
  view.setBounds({ ...BOUNDS, width: 1 })
  expect(await page.capture()).toMatchObject({ width: 1280, height: 800 })
})

test('a page is up to date when its hidden window comes back, and when it shows again after a rest', async () => {
  const { window, view, page, person, web } = await showView('<body style="background: red">')
  const expectColour = async (colour: number[]) => {
    const person = await asPerson(web)
    await expect.poll(() => colourAt(person, 595, 395)).toEqual(colour)
    // While Playwright is connected, the window counts as seen.
    await person.context().browser()?.close()
  }
  const paint = (colour: string) => inPage(page, `document.body.style.background = '${colour}'`)
  // Closes the connection that `showView` left open, which would keep the window from counting as
  // hidden further down.
  await person.context().browser()?.close()
  await expectColour([255, 0, 0])

  const { session } = window.page as EnginePage
  const { windowId } = await session.send('Browser.getWindowForTarget')
  const setState = (windowState: 'minimized' | 'normal') =>
    session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
  await setState('minimized')
  // The paint has to wait for this. Sent while the window still counted as shown, the blue could
  // arrive in the ordinary way and prove nothing about coming back.
  await expect.poll(() => (window.page as EnginePage).hidden).toBe(true)
  await paint('blue')
  await setState('normal')
  await expectColour([0, 0, 255])

  const visibility = () => page.run('document.visibilityState')
  // Faked before the detach, so that a timer started by it can be run ten seconds forward at once.
  vi.useFakeTimers()
  window.detach(view)
  vi.advanceTimersByTime(10_000)
  vi.useRealTimers()
  await expect.poll(visibility).toBe('hidden')
  await paint('lime')
  window.attach(view)
  await expectColour([0, 255, 0])
  expect(await visibility()).toBe('visible')

  // A Mac's engine does so by itself whenever it lays out the page's own window.
  await (page as EnginePage).session.send('Emulation.setVisibleSize', { width: 200, height: 150 })
  // The visible size is now 200 by 150, yet the colour is read near the corner of a view of 400 by
  // 300, so the picture has to cover the full bounds again.
  await paint('yellow')
  await expectColour([255, 255, 0])
})

test('the picture of a page that does not move fits its bounds after each drag', async () => {
  // Only the last 30 pixels on the right are red. A picture left from a wider pane, drawn at its
  // own width, would have blue at the point that is read, 10 pixels from the edge.
  const { view, person } = await showView(
    '<body style="background: linear-gradient(to left, red 30px, blue 0)">',
  )
  for (const width of [500, 350, 450, 300, 550, 400, 520, 330]) {
    // Each drag comes down to its final width in three steps: for 500 these are 560, 530 and 500.
    for (const step of [60, 30, 0]) {
      view.setBounds({ ...BOUNDS, width: width + step })
      // Shorter than the 100 ms after which the mirror takes a size as settled, so the three steps
      // count as one drag.
      await sleep(16)
    }
    await expect.poll(() => colourAt(person, BOUNDS.x + width - 10, 200)).toEqual([255, 0, 0])
  }
})

test('on a screen with a pixel ratio of 2 the picture is sharp, and clicks land, also in another site’s frame', async () => {
  const { page, view, site, person, click } = await showView(
    '<iframe id=frame style="position: fixed; left: 300px; top: 200px; border: 0"></iframe>',
  )
  const session = await person.context().newCDPSession(person)
  const screen = { width: 1000, height: 700, deviceScaleFactor: 2, mobile: false }
  await session.send('Emulation.setDeviceMetricsOverride', screen)
  // Placing the view again makes the mirror ask the surface for the window's pixel ratio, which is
  // now 2.
  view.setBounds(BOUNDS)
  await page.load(site.replace('127.0.0.1', 'localhost'))
  const surface = async () =>
    JSON.stringify(await session.send('DOM.getDocument', { depth: -1, pierce: true }))
  // The protocol lists attributes as a flat run of names and values. The surface holds 800 by 600
  // pixels, twice the bounds, while its style keeps it 400 wide.
  await expect.poll(surface).toContain('"width","800","height","600","style","display: block; width: 400px;"')
  expect(await page.run('[innerWidth, devicePixelRatio]')).toEqual([400, 2])

  await inPage(
    page,
    `frame.src = '${site}/echo'; await new Promise(loaded => frame.onload = loaded)
    onmessage = ({ data }) => window.clickedAt = data`,
  )
  // Clicks anew at each poll, since a click that comes too early may be lost. [5, 5] is just the
  // offset that `click` adds, so the ratio of 2 has neither doubled nor shifted the point.
  await expect.poll(() => click('frame').then(() => inPage(page, 'return window.clickedAt'))).toEqual([5, 5])
})

test('pointer, wheel, keys and the clipboard reach the view, and the interface hears none of it', async () => {
  // The form keeps the value it was sent with and returns false, so the page stays. The height
  // gives the wheel something to scroll.
  const { page, person, click, web } = await showView(`<body style="height: 3000px">
    <form onsubmit="sent = field.value; return false"><input id=field></form>
    <select id=list><option>One<option id=two>Two</select>`)
  const expectValue = (name: string, value: unknown) =>
    expect.poll(() => inPage(page, `return ${name}`)).toEqual(value)
  await click('field')
  // The `x` is there for Backspace to remove, so that an editing key is tried along with typed
  // text.
  await person.keyboard.type('Hi!x')
  await person.keyboard.press('Backspace')
  const session = await person.context().newCDPSession(person)
  // Starts a composition as an input method does. The text inserted next has to replace `ni`, not
  // follow it.
  await session.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 })
  await person.keyboard.insertText('你')
  await expectValue('field.value', 'Hi!你')
  await web.desktop.clipboard.writeText(' pasted')
  await person.keyboard.press('ControlOrMeta+v')
  await person.keyboard.press('Enter')
  await expectValue('window.sent', 'Hi!你 pasted')

  // Spied on only after the test's own write above, so the call that is found comes from the copy
  // key.
  const copy = vi.spyOn(web.desktop.clipboard, 'writeText')
  await person.keyboard.press('ControlOrMeta+a')
  await person.keyboard.press('ControlOrMeta+c')
  await eventually(() => expect(copy).toHaveBeenCalledWith('Hi!你 pasted'))

  await click('list')
  // `click` asks the page where an option is, so the list must be open and laid out before `two`
  // can be clicked.
  await expectValue("list.matches(':open') && two.getBoundingClientRect().height > 0", true)
  await click('two')
  await expectValue('list.value', 'Two')
  await person.mouse.wheel(0, 200)
  await expectValue('scrollY', 200)
  // Read last, when every kind of input above has gone through.
  expect(await person.evaluate('heard')).toEqual([])
})

test('dialogs and file fields ask the person after their own click, and never after a script’s', async () => {
  const { page, click, web } = await showView(
    `<button id=ask onclick="answer = confirm('Sure?')">Ask</button><input id=file type=file>`,
  )
  const path = join(web.root, 'chosen.txt')
  writeFileSync(path, 'x')
  const { dialogs } = web.desktop
  // 0 is the index of the first button, OK, which `askPerson` turns into `true`.
  const message = vi.spyOn(dialogs, 'message').mockResolvedValue(0)
  const chooseFiles = vi.spyOn(dialogs, 'chooseFiles').mockResolvedValue([path])
  const expectValue = (name: string, value: unknown) => expect.poll(() => page.run(name)).toEqual(value)

  await click('file')
  await expectValue('file.files[0]?.name', 'chosen.txt')
  await click('ask')
  await eventually(() => expect(message.mock.lastCall?.[0]).toMatchObject({ detail: 'Sure?' }))
  expect(await inPage(page, 'return answer')).toBe(true)

  // The same two elements, now clicked by a script: the question is answered with `false` unasked,
  // and both counts stay at the one call from the person's clicks.
  expect(await inPage(page, 'file.click(); ask.click(); return answer')).toBe(false)
  expect([message.mock.calls.length, chooseFiles.mock.calls.length]).toEqual([1, 1])
})

test('a page that says something as it leaves does leave, but not where the person wants to stay', async () => {
  const { page, click, web } = await showView(
    `<title>Old</title><button id=go onclick="location = '/next'; alert('Saved')">Go</button>
    <input id=ask onclick="onbeforeunload = event => event.preventDefault(); location = '/next'">
    <button id=sure onclick="answer = confirm('Sure?')">Sure</button>`,
  )
  // Holds the resolver of the newest dialog, so the test decides when it is answered and with
  // which button.
  let read = (_: number) => {}
  const message = vi.spyOn(web.desktop.dialogs, 'message')
  message.mockImplementation(() => new Promise(resolve => (read = resolve)))
  await click('ask')
  await expect.poll(() => message.mock.lastCall?.[0].message).toMatch(/^Leave /)
  // For a leave-page question, button 1 is Stay.
  read(1)
  // The refused navigation has to be over first, or the old title would prove nothing.
  await expect.poll(() => page.isLoading).toBe(false)
  expect(page.title).toBe('Old')
  await inPage(page, 'onbeforeunload = null')
  await click('sure')
  await expect.poll(() => message.mock.lastCall?.[0].detail).toBe('Sure?')
  read(0)
  expect(await inPage(page, 'return answer')).toBe(true)

  await click('go')
  // This message is never answered: the page has to get to `/next` while it is still open.
  await expect.poll(() => message.mock.lastCall?.[0].detail).toBe('Saved')
  await expect.poll(() => page.title).toBe('/next')
})

test('a page that moves within itself as it asks waits for the person’s answer', async () => {
  const { page, click, web } = await showView(
    `<button id=ask onclick="location = '#asked'; answer = confirm('Sure?')">Ask</button>`,
  )
  const moved = new Promise(resolve => page.once('navigating', resolve))
  // The answer is held back until `navigating` has come, so the question cannot be settled before
  // the move that is under test.
  const message = vi.spyOn(web.desktop.dialogs, 'message').mockImplementation(() => moved.then(() => 0))
  await click('ask')
  // Run before the question, `inPage` would count as the agent's, and the person would not be asked.
  await eventually(() => expect(message).toHaveBeenCalled())
  await moved
  expect(await inPage(page, 'return answer')).toBe(true)
})

test('there is no way back to the blank page, and what a page adds to the history while it loads stays', async () => {
  const { page, site } = await openView({ '/': "<script>history.pushState(0, '', '/pushed')</script>" })
  const ended = loaded(page)
  // A download brings no document, so a failed load is ignored here, and the page is still blank
  // when it is reloaded.
  await page.load(`${site}/download`).catch(() => {})
  await ended
  const reloaded = loaded(page)
  page.reload()
  await reloaded
  expect([page.url, page.canGoBack]).toEqual(['', false])
  await page.load(site)
  // One load makes two entries, `/` and the `/pushed` that its script adds. Going back therefore
  // leads to `/`, and from there no further.
  expect([page.url, page.canGoBack]).toEqual([`${site}/pushed`, true])
  page.goBack()
  await eventually(() =>
    expect([page.url, page.canGoBack, page.canGoForward]).toEqual([`${site}/`, false, true]),
  )
})

test('neither an endless loop nor a hanging navigation holds a view', async () => {
  const { page, site } = await openView({})
  // The loop starts from a timer, so that `inPage` can return before the page is blocked.
  const spin = () => inPage(page, 'setTimeout(() => { for (;;); })')
  await page.load(site)
  await spin()
  // A free page would need only 100 ms for this, so running out of 300 ms shows that the loop
  // holds it.
  await expect(
    page.run('new Promise(resolve => setTimeout(resolve, 100))', { timeoutMs: 300 }),
  ).rejects.toThrow('too long')
  // Answers only if the loop was broken off after the timeout.
  expect(await page.run('1')).toBe(1)
  await spin()
  // No script has timed out this time, so the load itself has to get past the loop.
  await page.load(`${site}/after-loop`)

  // Not awaited, as the server never answers. The `catch` keeps its failure from counting as an
  // unhandled rejection when the next load takes over.
  page.load(`${site}/hang`).catch(() => {})
  await eventually(() => expect(page.isLoading).toBe(true))
  await page.load(`${site}/after-hang`)
  expect(page.title).toBe('/after-hang')
})

test('no key closes a view, and a crashed one fails at once until it is loaded again', async () => {
  const { page, site } = await openView({
    '/': "<script>addEventListener('keydown', event => event.stopPropagation(), true)</script>",
  })
  await page.load(site)
  // Control+W is a shortcut that closes a tab. The page stops the event at its window, so no
  // listener further in can hold the key back, and the load that follows needs a view that is
  // still open.
  await page.press('w', ['control'])
  await page.load(`${site}/still-open`)

  const gone = new Promise(resolve => page.once('gone', resolve))
  ;(page as EnginePage).session.send('Page.crash').catch(() => {})
  // The crash has to be noticed first; from then on `run` rejects instead of waiting for a page
  // that cannot answer.
  await gone
  await expect(page.run('1')).rejects.toThrow('crashed')
  await page.load(`${site}/again`)
  expect(await page.run('document.title')).toBe('/again')
})

test('a sandboxed frame, which no script of ours can stop, gets an error page and no mail program', async () => {
  const { page, site } = await openView({
    '/': `<iframe sandbox="allow-scripts allow-popups" srcdoc="<script>location = 'mailto:a@example.com'</script>">`,
  })
  await page.load(site)
  const frames = async () => (await (page as EnginePage).session.send('Target.getTargets')).targetInfos
  // The address that the frame tried to open tells its error page from the `srcdoc` document it
  // began with.
  await expect.poll(frames).toContainEqual(expect.objectContaining({ url: 'mailto:a@example.com' }))
})

test('a page may send its own frames anywhere on the web, and to documents of its own making', async () => {
  const { page, site } = await openView({ '/': '<iframe name=inner src=/first></iframe>' })
  await page.load(site)
  // The page can read the frame's title only while both have the same origin. A blob address that
  // the page makes keeps that origin.
  const expectInner = (title: string) => expect.poll(() => page.run('frames[0].document.title')).toBe(title)
  // `open` finds the frame by its name and sends it on instead of making a window.
  await inPage(page, "open('/second', 'inner')")
  await expectInner('/second')
  await inPage(
    page,
    "inner.location = URL.createObjectURL(new Blob(['<title>Made</title>'], { type: 'text/html' }))",
  )
  await expectInner('Made')
  await inPage(page, "open('/third', '_self')")
  await eventually(() => expect(page.url).toBe(`${site}/third`))
})

test('a caller’s key never reaches a frame of another site, also when the page moves the focus there', async () => {
  const { page, site } = await openView({
    '/': '<input id=field onkeydown="frames[0].focus()"><iframe id=frame></iframe>',
    '/bank': `<button autofocus onkeydown="parent.postMessage('down', '*')" onkeyup="parent.postMessage('up', '*')">Pay`,
  })
  await page.load(site.replace('127.0.0.1', 'localhost'))
  await inPage(
    page,
    `heard = []; onmessage = ({ data }) => heard.push(data)
    frame.src = '${site}/bank'; await new Promise(loaded => frame.onload = loaded)`,
  )
  await inPage(page, 'field.focus()')
  // The press is still the page's own; its release, or else the next press, meets the frame.
  await page.press('Enter').catch(() => {})
  await expect(page.press('Enter')).rejects.toThrow('a frame of another site')
  // The frame would have reported a press or a release with a message, so an empty list rules out
  // both.
  expect(await inPage(page, 'return heard')).toEqual([])
})

test('a caller’s key never reaches the page that follows the one it was meant for', async () => {
  const { page, site } = await openView({
    '/': '<input id=field>',
    '/bank': '<button id=pay autofocus onclick="paid = true">Pay</button>',
  })
  await page.load(site)
  await inPage(page, 'field.focus()')
  // The condition is judged in the page: the focus is on `field`, not `other`, so the key is
  // refused.
  await expect(page.press('Enter', [], 'document.activeElement.id === "other"')).rejects.toThrow('changed')

  const { contentScript } = page as EnginePage
  // Taken before the spy replaces the method, or the mock would call itself.
  const expectKey = contentScript.expectKey.bind(contentScript)
  // Slips a navigation in between the check and the key. The condition holds on the first page,
  // but when the answer is given the bank's button already has the focus.
  vi.spyOn(contentScript, 'expectKey').mockImplementationOnce(async condition => {
    const isExpected = await expectKey(condition)
    await page.load(`${site}/bank`)
    return isExpected
  })
  await expect(page.press('Enter', [], 'document.activeElement.id === "field"')).rejects.toThrow('changed')
  // `paid` was never set, and within an array an undefined value comes back as `null`.
  expect(await inPage(page, 'return [document.activeElement.id, window.paid]')).toEqual(['pay', null])
  // The mock stood in for one call only, so this press goes through and shows that the button does
  // react to Enter.
  await page.press('Enter')
  expect(await inPage(page, 'return window.paid')).toBe(true)
})

test('a page that shows one message after another can be left', async () => {
  const { page, site } = await openView({
    '/': '<button id=go onclick="for (;;) alert(1)">',
    '/next': '<title>Next</title>',
  })
  await page.load(site)
  const gone = new Promise(resolve => page.on('gone', resolve))
  // Not awaited, since the click's handler never returns from its loop of messages. The test waits
  // for `gone` instead, the event that a crash brings too.
  page.run('document.querySelector("button").click()', { gesture: true }).catch(() => {})
  await gone
  await page.load(`${site}/next`)
  expect(page.title).toBe('Next')
})
