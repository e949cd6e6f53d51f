/*
 * Runs a DesktopNotifier on the fake platform and checks the calls which that platform recorded.
 * The notifier reads preferences and window anew at each call, so a test changes them between two
 * calls and sees the effect at once.
 */
import { expect, test } from 'vitest'
import type { Notices } from '../../platform/contract.ts'
import { fakePlatform } from '../../platform/fake.ts'
import { DesktopNotifier } from './desktop-notifier.ts'

type Notice = Parameters<Notices['show']>[0]

async function start() {
  const platform = fakePlatform()
  const window = await platform.windows.open({
    width: 1,
    height: 1,
    minWidth: 1,
    minHeight: 1,
    bridge: '',
    developerTools: false,
    look: { titleBar: 'inset', background: '' },
  })
  const preferences = { approvalRequested: true, turnCompleted: true, sound: false }
  let opened = true
  const notifier = new DesktopNotifier({
    notices: platform.notices,
    preferences: () => preferences,
    window: () => (opened ? window : undefined),
  })
  // A recorded call is its name followed by its arguments; the name is cut off here.
  const called = (name: string) => platform.calls.filter(([call]) => call === name).map(([, ...args]) => args)
  return {
    notifier,
    window,
    preferences,
    called,
    notices: () => called('notices.show').map(([notice]) => notice as Notice),
    setOpened: (is: boolean) => {
      opened = is
    },
  }
}

test('a question is always shown, an end only to a person who is away', async () => {
  const { notifier, window, preferences, notices } = await start()
  // Dropped, as the window is in front; the same call is shown once focused is false.
  notifier.turnCompleted('task', 'Tidy up', 'finished')
  notifier.approvalRequested('task', 'run rm a')
  window.focused = false
  notifier.turnCompleted('task', 'Tidy up', 'finished')
  // Changed in place, because the notifier's getter returns this very object. Neither call below
  // adds a notice, which leaves two.
  Object.assign(preferences, { approvalRequested: false, turnCompleted: false })
  notifier.turnCompleted('task', 'Tidy up', 'finished')
  notifier.approvalRequested('task', 'run rm a')
  expect(notices()).toMatchObject([
    { title: 'Orvo needs an answer', body: 'run rm a', silent: true },
    { title: 'Orvo finished', body: 'Tidy up' },
  ])
})

test('a click leads to the task', async () => {
  const { notifier, window, notices, called } = await start()
  notifier.approvalRequested('task', 'run rm a')
  window.minimised = true
  notices()[0]?.onClick?.()
  expect(window.minimised).toBe(false)
  expect(called('window.focus')).toHaveLength(1)
  expect(called('page.send')).toEqual([['app:navigate', { path: '/conversation/task' }]])
})

test('the number of waiting tasks is shown when it changes, and once there is a window', async () => {
  const { notifier, called, setOpened } = await start()
  setOpened(false)
  notifier.setWaitingCount(3)
  setOpened(true)
  // Draws the 3 that was kept while no window was there. Repeating 3 then does nothing, and 0
  // clears both. The badge needs no window, hence three badges against two titles.
  notifier.showWaitingCount()
  notifier.setWaitingCount(3)
  notifier.setWaitingCount(0)
  expect(called('window.setTitle')).toEqual([['Orvo (3)'], ['Orvo']])
  expect(called('notices.setBadge')).toEqual([['3'], ['3'], ['']])
})
