/*
 * Runs the window rules together against a fake platform: navigation, permissions, the interface's
 * own addresses, and who may ask on a channel. The first test follows one tab through hardening,
 * registration and messages, and its steps build on each other; the two tables below it try single
 * addresses and permissions.
 */
import { expect, test } from 'vitest'
import type { Sender } from '../../platform/contract.ts'
import { fakePlatform } from '../../platform/fake.ts'
import { BRAND } from '../../shared/brand.ts'
import { createAppUrlCheck, createSenderValidator, hardenApp, invokeGuard, WindowRegistry } from './index.ts'

const isAppUrl = createAppUrlCheck(true)

test('a tab of the task browser follows the rules of its task, and may ask nothing of us', async () => {
  const { app, messages, outside, profiles, calls } = fakePlatform()
  const windowRegistry = new WindowRegistry()
  // Has to come before the tab is made, because the rules are attached when a page announces
  // itself.
  hardenApp(app, { windowRegistry, isAppUrl, openUrl: outside.openUrl })
  const tab = await (await profiles.open('persist:orvo-browser-1')).newView()
  windowRegistry.registerView('browser-tab', tab)
  expect(tab.page.mayNavigate({ url: 'https://example.org/', top: true })).toBe(false)
  // Until then the interface's rules hold. They open only the known hosts in the person's own browser.
  expect(tab.page.mayNavigate({ url: BRAND.supportUrl, top: true })).toBe(false)
  // One call, though two navigations were refused: example.org was handed on as well, but its host
  // is not on the list.
  expect(calls.filter(([name]) => name === 'outside.openUrl')).toEqual([
    ['outside.openUrl', BRAND.supportUrl],
  ])
  tab.page.setNavigationRule(() => true)
  expect(tab.page.mayNavigate({ url: 'https://example.org/', top: true })).toBe(true)

  let rejected = 0
  const handleInvoke = invokeGuard({
    messages,
    validateSender: createSenderValidator(windowRegistry, isAppUrl),
    onSenderRejected: () => rejected++,
  })
  const stop = handleInvoke('clipboard:write-text', payload => payload)
  // The default frame is a top frame at the interface's own address, so the first refusal can only
  // come from the tab's kind: 'page' where the channel expects 'app'.
  const ask = (frame: Sender['frame'] = { url: 'app://app/', top: true }) =>
    messages.ask('clipboard:write-text', { page: tab.page, frame }, 'x')
  await expect(ask()).rejects.toThrow(/^rejected$/)
  expect(rejected).toBe(1)
  // The registry keeps one record for each page id, so this replaces the tab's record and the same
  // page now counts as 'app'.
  windowRegistry.registerView('main', tab)
  expect(await ask()).toBe('x')
  await expect(ask({ url: 'app://app/', top: false })).rejects.toThrow(/^rejected$/)
  await expect(ask({ url: 'https://example.org/', top: true })).rejects.toThrow(/^rejected$/)

  expect(() => handleInvoke('clipboard:write-text', () => {})).toThrow('duplicate invoke registration')
  expect(() => handleInvoke('clipboard:read-text', () => {})).toThrow('unknown invoke channel')
  // This name is missing from the channel map too; the message shows that the forbidden names are
  // checked first.
  expect(() => handleInvoke('app:open_file', () => {})).toThrow('a deleted capability: "app:open_file"')
  stop()
  await expect(ask()).rejects.toThrow('Nothing answers')
})

// Scheme and host must match as a whole, so app.example is refused, and another port is another
// origin.
test.each([
  ['app://app/settings', true, true],
  ['app://app.example/', false, false],
  ['http://localhost:5173/a', false, true],
  ['http://localhost:5174/', false, false],
  ['data:text/html,x', false, false],
  ['', false, false],
])(
  '%s belongs to the interface of an installed application: %s, of a developer: %s',
  (url, installed, developed) => {
    const env = { ORVO_RENDERER_URL: 'http://localhost:5173/' }
    expect([createAppUrlCheck(true, env)(url), createAppUrlCheck(false, env)(url)]).toEqual([
      installed,
      developed,
    ])
  },
)

// The row with no media needs the length check, since every() is true for an empty list.
test.each([
  ['media', ['audio'], true],
  ['media', ['video'], false],
  ['media', ['audio', 'video'], false],
  ['media', [], false],
  ['clipboard-sanitized-write', [], true],
  ['clipboard-read', [], false],
] as const)('the interface asks for %s %j, and gets it: %s', (permission, media, granted) => {
  const { app, outside, profiles } = fakePlatform()
  hardenApp(app, { windowRegistry: new WindowRegistry(), isAppUrl, openUrl: outside.openUrl })
  // Making a page is what puts the permission rule on its profile.
  profiles.app.newPage()
  expect(profiles.app.mayUse({ permission, media: [...media], url: 'app://app/' })).toBe(granted)
})
