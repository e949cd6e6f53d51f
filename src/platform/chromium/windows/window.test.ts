/*
 * Drives the main window in a real headless engine and checks closing, crashes, painting, the
 * title, permissions, shortcuts and refused options. Each test starts its own engine on a scratch
 * folder through `startWeb`, which also ends it. Two sides act on the same page: the platform's
 * own `Window` and `Page` objects, and Playwright, connected through the debugging port, in the
 * role of the person. The engine's effects arrive later, so tests wait for them with `eventually`.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Page } from '../../contract.ts'
import { asPerson, engineOf, eventually, inPage, openWindow, startWeb } from '../web.fixture.ts'

/**
 * Resolves at the first `loading` event that reports an end. Call it straight after `reload`,
 * before that event can arrive, or it waits for a later load.
 */
const loaded = (page: Page) => new Promise<void>(resolve => page.on('loading', ({ on }) => on || resolve()))

test('a close can be prevented, and the page then lives on untouched', async () => {
  const seen: string[] = []
  const web = startWeb({ windowsGone: () => seen.push('windows-gone') })
  const window = await openWindow(web, { '/': '<title>Page</title>', '/two': '<a href=/>x</a>' })
  const { page } = window
  window.on('closing', closing => {
    seen.push('closing')
    closing.prevent()
  })
  window.on('closed', () => seen.push('closed'))
  page.on('destroyed', () => seen.push('destroyed'))
  page.setNavigationRule(() => true)
  await page.load('app://app/two')
  // Leaving a document is no close.
  await inPage(page, "document.querySelector('a').click()")
  await eventually(() => expect(page.title).toBe('Page'))
  page.reload()
  await loaded(page)
  expect(seen).toEqual([])

  const person = await asPerson(web)
  // A mark on this document's global object. A reload would lose it, so finding it again below
  // proves that the prevented closes left the document alone.
  await inPage(page, 'window.alive = true')
  // With `runBeforeUnload` the page gets its `beforeunload` dialog, which `answerDialog` turns
  // into `closing`. A plain close would skip that question.
  void person.close({ runBeforeUnload: true })
  await eventually(() => expect(seen).toEqual(['closing']))
  window.close()
  expect(web.windowsMayClose()).toBe(false)
  // One from the person's close, one from `window.close()` and one from `windowsMayClose()`. The
  // last two raise it synchronously, so nothing has to be waited for.
  expect(seen).toEqual(['closing', 'closing', 'closing'])
  expect(await inPage(page, 'return window.alive')).toBe(true)

  window.clear('closing')
  void person.close({ runBeforeUnload: true })
  // The first three entries are the prevented closes. `ended` raises `closed` before it calls
  // `gone`, so `windows-gone` comes last.
  await eventually(() => expect(seen.slice(3)).toEqual(['destroyed', 'closed', 'windows-gone']))
  expect(window.destroyed).toBe(true)
  await expect(page.load('app://app/')).rejects.toMatchObject({ code: 'CLOSED' })
  await expect(page.run('1')).rejects.toMatchObject({ code: 'CLOSED' })
  // Neither call reports anything on a closed window; the test passes if they do not throw.
  window.show()
  page.send('up', 1)
})

test('a click on the icon in the dock, for which the engine opens a page of its own, counts as bringing the window back', async () => {
  let activated = 0
  const web = startWeb({ activated: () => activated++ })
  await openWindow(web, {})
  const browser = (await asPerson(web)).context().browser()
  const session = await browser?.newBrowserCDPSession()
  await session?.send('Target.createTarget', { url: 'chrome://newtab/', newWindow: true })
  await eventually(() => expect(activated).toBe(1))
})

test('a crashed page can be loaded again; a crashed engine takes the window with it and asks to quit', async () => {
  const seen: string[] = []
  const web = startWeb({ quit: () => seen.push('quit') })
  const window = await openWindow(web, { '/': '<title>Page</title>' })
  const { page } = window
  await page.load('app://app/')
  page.on('gone', ({ reason, exitCode }) => seen.push(`gone ${reason} ${typeof exitCode}`))
  window.on('closed', () => seen.push('closed'))

  const person = await asPerson(web)
  const session = await person.context().newCDPSession(person)
  // The crash takes away the process that would answer, so the command is not awaited and its
  // failure is ignored.
  void session.send('Page.crash').catch(() => {})
  await eventually(() => expect(seen).toEqual(['gone crashed number']))
  await page.load('app://app/')
  expect(await inPage(page, "return api.ask('x').catch(error => error.message)")).toBe('Nothing answers x.')

  // Emptied in place, because the listeners hold this same array.
  seen.length = 0
  // The engine ends unasked, so `gone` gets `lost` as true and calls `quit` instead of
  // `windowsGone`.
  process.kill(engineOf(join(web.root, 'Partitions/orvo-app')), 'SIGKILL')
  await eventually(() => expect(seen).toEqual(['gone engine-gone number', 'closed', 'quit']))
})

test('painted comes once, also for a page that draws nothing', async () => {
  const window = await openWindow(startWeb(), { '/': '<p>Text', '/empty': '' })
  let painted = 0
  window.on('painted', () => painted++)
  await window.page.load('app://app/empty')
  // Holds only right after loading: `loaded` counts an empty page as painted 500 ms later.
  expect(painted).toBe(0)
  window.show()
  // A headless engine has no window to show.
  expect([window.visible, window.focused]).toEqual([false, false])
  await eventually(() => expect(painted).toBe(1))
  // This page does draw, but the flag belongs to the window and not to the document, so a second
  // load raises nothing.
  await window.page.load('app://app/')
  await window.page.capture()
  expect(painted).toBe(1)
})

test('the window keeps the title that it was given', async () => {
  const window = await openWindow(startWeb(), { '/': '<title>Page</title>' })
  const { page } = window
  const title = () => page.run('document.title')
  await page.load('app://app/')
  window.setTitle('Orvo (1)')
  await eventually(async () => expect(await title()).toBe('Orvo (1)'))
  await inPage(page, "document.title = 'Mine'")
  await eventually(async () => expect(await title()).toBe('Orvo (1)'))
  page.reload()
  await loaded(page)
  await eventually(async () => expect(await title()).toBe('Orvo (1)'))
})

test('the interface is granted what its rule says, and nothing else', async () => {
  const asked: unknown[] = []
  const web = startWeb()
  // Set before the window opens, since opening it is what grants the interface its permissions.
  web.profiles.app.setPermissionRule(ask => {
    asked.push(ask)
    return ask.permission === 'media'
  })
  const { page } = await openWindow(web, { '/': '<p>' })
  await page.load('app://app/')
  expect(asked).toContainEqual({ permission: 'media', media: ['audio'], url: 'app://app/' })
  const states = await inPage(
    page,
    `const states = {}
    for (const name of ['microphone', 'camera', 'clipboard-read', 'geolocation', 'notifications'])
      states[name] = (await navigator.permissions.query({ name })).state
    return states`,
  )
  expect(states).toEqual({
    microphone: 'granted',
    camera: 'denied',
    'clipboard-read': 'denied',
    geolocation: 'denied',
    notifications: 'denied',
  })
})

test.runIf(process.platform === 'linux')(
  "of the browser's own shortcuts those stay that edit text, on any keyboard, or undo an accidental zoom",
  async () => {
    const web = startWeb()
    const { page } = await openWindow(web, { '/': '<p>' })
    await page.load('app://app/')
    const person = await asPerson(web)
    // The timeout reads `defaultPrevented` only after the other listeners for the key have run.
    await person.evaluate(`{
      globalThis.left = ''
      addEventListener('keydown', event => setTimeout(() => event.defaultPrevented || (left += event.key)))
    }`)
    await person.keyboard.down('Control')
    for (const key of 'p0+1-s') await person.keyboard.press(key)
    const session = await person.context().newCDPSession(person)
    // P and C of a Russian keyboard.
    for (const [key, windowsVirtualKeyCode] of [
      ['з', 80],
      ['с', 67],
    ] as const)
      await session.send('Input.dispatchKeyEvent', {
        type: 'rawKeyDown',
        key,
        windowsVirtualKeyCode,
        modifiers: 2,
      })
    // Control itself is recorded, then 0, + and -, while p, 1, s and the key with code 80 are held
    // back. The last letter is the Cyrillic one sent with code 67, not a Latin c.
    await eventually(async () => expect(await person.evaluate('left')).toBe('Control0+-с'))
  },
)

test('wrong sizes, a missing bridge and a second window are refused', async () => {
  const web = startWeb()
  const options = {
    width: 800,
    height: 600,
    minWidth: 400,
    minHeight: 300,
    bridge: '/nowhere/bridge.js',
    developerTools: false,
    look: { titleBar: 'hidden', background: '#00000000' },
  } as const
  await expect(web.windows.open({ ...options, width: 0 })).rejects.toMatchObject({ code: 'BAD_INPUT' })
  await expect(web.windows.open({ ...options, x: 0.5, y: 1 })).rejects.toMatchObject({ code: 'BAD_INPUT' })
  // These sizes pass the check, so the missing script is what fails. The failure also resets
  // `#open`, without which the next call would be refused as a second window.
  await expect(web.windows.open(options)).rejects.toMatchObject({ code: 'FAILED' })
  const window = await openWindow(web, {})
  await expect(openWindow(web, {})).rejects.toMatchObject({ code: 'BAD_INPUT' })
  window.close()
  // `destroyed` is set just before `gone` frees the manager for another window, in the same
  // synchronous run, so the next open cannot come too early.
  await eventually(() => expect(window.destroyed).toBe(true))
  await openWindow(web, {})
})
