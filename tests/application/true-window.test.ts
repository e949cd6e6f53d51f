/*
 * Drives windows and dialogs on a display, with the keyboard and mouse of a person, and is limited
 * to Linux. Most of it uses startWeb, which gives the window layer without the rest of the
 * application; one test starts Orvo whole. The display's environment has to reach the process at
 * its start, so the display is started first. Focus, size and dialogs change some time after a
 * call, hence the polling. The two helpers at the end keep pressing keys, one to disturb a dialog
 * and the other to answer it.
 */
import { readlinkSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { askPerson } from '../../src/platform/chromium/views/page-dialogs.ts'
import { asPerson, engineOf, openWindow, startWeb } from '../../src/platform/chromium/web.fixture.ts'
import { startOrvo } from '../harness/orvo.ts'
import { browserWithFlag } from '../harness/outside-world.ts'
import { type Display, startDisplay, startScreen, startWaylandDesktop } from '../harness/page/display.ts'
import { untilReady } from '../harness/page/interface.ts'
import { tempFolder } from '../harness/temp-folder.ts'

/**
 * The two ids are indexes into the buttons, and the tests rely on them: Return answers with
 * defaultId, 1, and Escape with cancelId, 0.
 */
const BOX = {
  title: '',
  message: 'Trouble',
  detail: '',
  buttons: ['Quit', 'Copy'],
  defaultId: 1,
  cancelId: 0,
}

test.runIf(process.platform === 'linux')('closing the window on a real display ends Orvo', async () => {
  const display = await startDisplay()
  onTestFinished(display.end)
  const orvo = await startOrvo({ env: { ...display.env, ORVO_E2E_WINDOW_MODE: '' } })
  onTestFinished(orvo.end)
  await untilReady(orvo.page)
  // With runBeforeUnload the page closes as it does for a person, and the call does not wait for
  // the closing. The exit code below is what tells that it went through.
  await orvo.page.close({ runBeforeUnload: true })
  expect(await orvo.exited).toBe(0)
})

test.runIf(process.platform === 'linux')(
  'a window that fills the screen can be hidden, and comes back',
  async () => {
    const display = await startDisplay()
    onTestFinished(display.end)
    // The debug port is set in those tests here that call asPerson, which reaches the window from
    // outside. Port 0 lets the system choose a free one.
    const web = startWeb({ env: { ...process.env, ...display.env, ORVO_E2E_DEBUG_PORT: '0' } })
    const window = await openWindow(web, { '/': '<p>' })
    window.show()
    const person = await asPerson(web)
    const session = await person.context().newCDPSession(person)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'fullscreen' } })
    // Hiding has to begin from a window that really fills the screen, so the change is awaited
    // first.
    await expect.poll(() => window.fullScreen).toBe(true)

    // Asked of the browser rather than of our window object, so that the test sees the state the
    // window really has.
    const state = async () => (await session.send('Browser.getWindowForTarget')).bounds.windowState
    window.hide()
    await expect.poll(state).toBe('minimized')
    window.show()
    // It comes back as an ordinary window, not filling the screen again.
    await expect.poll(state).toBe('normal')
  },
)

test.runIf(process.platform === 'linux')(
  'a window that was left on a screen which is gone comes back',
  async () => {
    const screen = await startScreen()
    onTestFinished(screen.end)
    const web = startWeb({ env: { ...process.env, ...screen.env } })
    const window = await openWindow(web, { '/': '<p>' }, { x: 3000, y: 100 })
    // The stored place is taken over as it is. Only after the page has loaded is the window
    // expected at the corner of the screen that exists.
    expect(window.bounds).toMatchObject({ x: 3000, y: 100 })
    await window.page.load('app://app/')
    await expect.poll(() => window.bounds).toMatchObject({ x: 0, y: 0 })
  },
)

test.runIf(process.platform === 'linux')(
  'a window can fill a screen that is enlarged until it is smaller than the least size',
  async () => {
    const display = await startDisplay()
    onTestFinished(display.end)
    // At a factor of 5 a screen 1280 pixels wide, for example, offers a page only 256, which is
    // how a screen becomes smaller than the least size of a window.
    const ORVO_BROWSER = browserWithFlag(tempFolder(), '--force-device-scale-factor=5')
    const web = startWeb({
      env: { ...process.env, ...display.env, ORVO_BROWSER, ORVO_E2E_DEBUG_PORT: '0' },
    })
    const window = await openWindow(web, { '/': '<p>' })
    window.show()
    let settled = false
    // Listens before the window is maximized, or the event could pass unnoticed and the poll would
    // wait in vain.
    window.on('resized', () => {
      settled = true
    })
    const person = await asPerson(web)
    const session = await person.context().newCDPSession(person)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } })
    await expect.poll(() => settled).toBe(true)
    // Read only after the resizing has settled: a least size enforced afterwards could have taken
    // the window out of the maximized state.
    expect((await session.send('Browser.getWindowForTarget')).bounds.windowState).toBe('maximized')
  },
)

// The first case removes a single link from the engine's temporary folder and leaves its
// neighbours there.
test.runIf(process.platform === 'linux').each([
  ['of old links', 'SingletonCookie'],
  ['of everything', ''],
])('a dialog opens also once the system has cleared the temporary folder %s', async (_case, cleared) => {
  const display = await startDisplay()
  onTestFinished(display.end)
  const web = startWeb({ env: { ...process.env, ...display.env } })
  await openWindow(web, { '/': '<p>' })
  const profile = join(web.root, 'Partitions/orvo-app')
  const engine = engineOf(profile)
  // In the profile, SingletonSocket is only a link to a socket in a temporary folder. Its target
  // therefore leads to the folder that a system may clear while the engine still runs.
  rmSync(join(dirname(readlinkSync(join(profile, 'SingletonSocket'))), cleared), { recursive: true })

  const chosen = web.desktop.dialogs.chooseFolder({ title: 'A folder', button: 'Choose' })
  await expect.poll(display.activeTitle).toContain('A folder')
  expect(await answerWith('Escape', display, chosen)).toBe(null)
  // The dialog must come from the engine that was already running, not from a second one on the
  // same profile.
  expect(engineOf(profile)).toBe(engine)
})

test.runIf(process.platform === 'linux')('who types in the window answers no dialog over it', async () => {
  const display = await startDisplay()
  onTestFinished(display.end)
  const web = startWeb({ env: { ...process.env, ...display.env, ORVO_E2E_DEBUG_PORT: '0' } })
  const window = await openWindow(web, { '/': '<textarea>' })
  // The page has to be loaded before its text field can be clicked and typed into.
  await window.page.load('app://app/')
  window.show()
  const field = (await asPerson(web)).getByRole('textbox')
  const { dialogs } = web.desktop
  // Long enough for the dialog to come back to the front meanwhile.
  const typeLetter = () => display.type('Dear Anna, how are you?\n'.repeat(5))

  const question = { type: 'confirm', url: 'https://site/', message: 'Sure?' } as const
  const asked = askPerson(dialogs, { ...question, frameId: '', hasBrowserHandler: true })
  await expect.poll(display.activeTitle).toBe('site')
  // The letter has five line ends, and a line end is a press of Return, which would push a focused
  // button.
  await typeLetter()
  // To "OK".
  await display.press('Tab')
  // The click goes to the window under the dialog, as from a person who wants to go on writing
  // there.
  await display.click(field)
  await typeLetter()
  // The question is still open, and Escape answers it with false. A Return that had reached "OK"
  // would have answered it before.
  expect(await answerWith('Escape', display, asked)).toBe(false)

  const chosen = dialogs.chooseFolder({ title: 'A folder', button: 'Choose' })
  await expect.poll(display.activeTitle).toBe('A folder')
  await display.click(field)
  await addLines(display)
  expect(await answerWith('Escape', display, chosen)).toBe(null)
})

test.runIf(process.platform === 'linux')('Escape cancels a dialog that is still loading', async () => {
  const display = await startDisplay()
  onTestFinished(display.end)
  const { dialogs } = startWeb({ env: { ...process.env, ...display.env } }).desktop
  // The spy has to be in place before the box is asked for, as the text could be written at any
  // time after that.
  const written = vi.spyOn(process.stderr, 'write')
  // Keys are pressed from the first moment, without waiting for a title as the other tests do. The
  // 0 is the cancelId of the box.
  expect(await answerWith('Escape', display, dialogs.message(BOX))).toBe(0)
  // There the text goes when no box can be shown.
  expect(written.mock.calls.join()).not.toContain(BOX.message)
})

test.runIf(process.platform === 'linux')(
  'a dialog that Wayland leaves behind the window comes back when the person presses something there',
  async () => {
    const desktop = await startWaylandDesktop()
    onTestFinished(desktop.end)
    const web = startWeb({ env: { ...process.env, ...desktop.env } })
    const window = await openWindow(web, { '/': '<p>' })
    await window.page.load('app://app/')
    window.show()
    await expect.poll(() => window.focused).toBe(true)

    const chosen = web.desktop.dialogs.chooseFolder({ title: 'A folder', button: 'Choose' })
    // The window losing the focus is the sign that the dialog has opened and taken the keyboard.
    await expect.poll(() => window.focused).toBe(false)
    // Switches back to the window and leaves the dialog open behind it, which is the state to be
    // tested.
    await desktop.press('super+Tab')
    await expect.poll(() => window.focused).toBe(true)
    // The first click may come before the dialog has loaded, and one too many would press a button there.
    const clickWindow = async () => {
      if (window.focused) await desktop.click()
      return window.focused
    }
    // Two seconds between the clicks give the dialog time to come forward. With a shorter interval
    // a second click could land on it.
    await expect.poll(clickWindow, { interval: 2000 }).toBe(false)
    await addLines(desktop)
    expect(await answerWith('Escape', desktop, chosen)).toBe(null)
  },
)

test.runIf(process.platform === 'linux')(
  'one box can follow another on Wayland, and text be copied between',
  async () => {
    const desktop = await startWaylandDesktop()
    onTestFinished(desktop.end)
    const { dialogs, clipboard } = startWeb({ env: { ...process.env, ...desktop.env } }).desktop
    // The second round shows that neither the first box nor the copying after it keeps another box
    // from opening and being answered.
    for (let boxes = 0; boxes < 2; boxes++) {
      expect(await answerWith('Return', desktop, dialogs.message(BOX))).toBe(1)
      await clipboard.writeText('x')
    }
  },
)

/** As a person does who still types in the window while a dialog takes the keyboard. */
async function addLines({ press }: Pick<Display, 'press'>): Promise<void> {
  // One after the other, so that the presses are spread over some time and some of them meet the
  // dialog while it is coming forward.
  for (let lines = 0; lines < 20; lines++) await press('Return')
}

/** Presses a key until the dialog is answered: one that has not painted yet hears no key. */
async function answerWith<T>(key: string, { press }: Pick<Display, 'press'>, answer: Promise<T>): Promise<T> {
  let answered = false
  // finally passes on the result as well as a failure. If the dialog fails, the race below rejects
  // and the loop ends with that error instead of pressing for ever.
  const answering = answer.finally(() => {
    answered = true
  })
  while (!answered) {
    await press(key)
    // An answer ends the wait at once; otherwise the key is pressed again after 100 milliseconds.
    await Promise.race([answering, sleep(100)])
  }
  return answer
}
