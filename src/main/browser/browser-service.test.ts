/*
 * Drives `BrowserService` through the life of its browsers: connecting, sharing, losing and
 * closing them, and what becomes of their tabs, pop-ups, downloads and icons. Most of what it
 * checks is read from `connectionState` or from the states sent to `onStateChanged`. Changes that
 * a page or the engine brings about arrive as events after the call has returned, so those are
 * polled for.
 */
import { existsSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { expect, test, vi } from 'vitest'
import { engineOf } from '../../platform/chromium/web.fixture.ts'
import { fakePlatform } from '../../platform/fake.ts'
import type { BrowserState } from '../../shared/browser.ts'
import { WindowRegistry } from '../windows/index.ts'
import { failure, startBrowser, TASK } from './browser.fixture.ts'
import { BrowserService } from './browser-service.ts'

/**
 * The cookie has no expiry, which makes it a session cookie: one that browsers normally drop when
 * they close. The test wants it kept.
 */
const SIGN_IN: Record<string, RequestListener> = {
  '/sign-in': (_, response) => response.setHeader('set-cookie', 'user=ada').end('Welcome'),
  '/who': ({ headers }, response) => response.end(headers.cookie ?? 'nobody'),
}

test('a sign-in stays with its task, outlasts the browser, and goes when the session is cleared', async () => {
  const { service, open, read, folder } = await startBrowser(SIGN_IN)
  const who = (taskId?: string) => open('/who', taskId).then(() => read(taskId))
  await open('/sign-in')
  expect(await who('other')).toBe('nobody')
  // Not awaited: the next use must wait for the closing browser by itself.
  void service.disconnect(TASK)
  // `disconnect` takes the task out of the map at once, so this needs a new connect, which
  // `#transition` queues behind the close.
  expect(await who()).toBe('user=ada')
  await service.disconnect(TASK)
  // No browser is open any more, and the stored data must go all the same.
  await service.disconnect(TASK, { clearSession: true })
  expect(existsSync(folder)).toBe(false)
})

test('connects at the same time share one browser, and a removal or a quit meanwhile leaves none', async () => {
  const { service, folder } = await startBrowser()
  // All three start before a browser exists. The second connect finds what the first has opened,
  // and the disconnect, queued last, closes it with its second `#close`.
  const [one, two] = await Promise.all([
    service.connect(TASK),
    service.connect(TASK),
    service.disconnect(TASK, { clearSession: true }),
  ])
  expect(one).toMatchObject({ control: 'agent', tabs: [{ id: two.activeTabId, url: '', active: true }] })
  expect([service.connectionState(TASK), existsSync(folder)]).toEqual([null, false])

  await service.dispose()
  // `#open` checks `#disposed` before anything else, so a disposed service starts no further
  // browser.
  await expect(service.connect(TASK)).rejects.toThrow('Browser unavailable: disposed.')
})

test('a killed engine fails the running action at once, and the next use starts another', async () => {
  let hanging = false
  // The handler never answers, so the load hangs until the engine is killed.
  const { service, open, folder } = await startBrowser({ '/hang': () => (hanging = true) })
  const states: BrowserState[] = []
  service.onStateChanged(TASK, state => states.push(state))
  const opening = open('/hang')
  // Without this, the kill could come before the navigation has begun.
  await expect.poll(() => hanging).toBe(true)
  process.kill(engineOf(folder), 'SIGKILL')
  await expect(opening).rejects.toMatchObject(failure('TASK_DISCONNECTED'))
  expect([service.connectionState(TASK), states.at(-1)?.tabs]).toEqual([null, []])
  await open('/again')
  // The listener from before the kill still hears of the new browser, since listeners are kept
  // apart from the tasks.
  expect(states.at(-1)?.tabs).toMatchObject([{ title: '/again' }])
})

test('of the browsers that nobody uses, eight stay open: those with a question, and those used last', async () => {
  const { profiles } = fakePlatform()
  const service = new BrowserService({
    profiles,
    windowRegistry: new WindowRegistry(),
    host: { attach() {}, attachBehind() {}, detach() {} },
    authorizeMutation: async () => true,
    onReceipt() {},
    isBusy: taskId => taskId === 'busy' || taskId === 'last',
    hasOpenCards: taskId => taskId === 'asking',
  })
  // Seven idle ones and "asking" make eight, just the limit. "last" becomes the ninth when its
  // turn ends, although `isBusy` still says yes.
  const idle = Array.from({ length: 7 }, (_, index) => `idle ${index}`)
  const tasks = ['busy', 'shown', 'handed over', 'asking', ...idle, 'last']
  for (const task of tasks) await service.connect(task)
  service.setVisible('shown', true)
  service.setControl('handed over', 'takeover', 'human')
  // Showing and hiding counts as use, so "idle 1" moves behind "idle 6". Ending its turn does the
  // same for "idle 0", which leaves "idle 2" as the one used longest ago. "asking" is older still,
  // but sorts last for its open question.
  for (const visible of [true, false]) service.setVisible('idle 1', visible)
  const states: BrowserState[] = []
  service.onStateChanged('idle 2', state => states.push(state))
  // The event comes a moment before the task is called idle.
  for (const task of ['shown', 'idle 0', 'last']) service.endTurn(task)
  // No wait is needed: `disconnect` removes the task from the map before its first `await`.
  expect(tasks.filter(task => !service.connectionState(task))).toEqual(['idle 2'])
  expect(states.at(-1)?.tabs).toEqual([])
  expect((await service.connect('idle 2')).tabs).toHaveLength(1)
})

test('the pages of a turn rest a while after it has ended, and wake when the agent needs them again', async () => {
  const { service, agent, open, site, views } = await startBrowser()
  const visibility = () => Promise.all(views.all.map(({ page }) => page.run('document.visibilityState')))
  await open('/a')
  await agent({ kind: 'open', url: `${site}/b`, newTab: true })
  // The fake clock must be in place before `endTurn` starts its timer, and gone before
  // `expect.poll`, which needs real time to pass.
  vi.useFakeTimers()
  service.endTurn(TASK)
  vi.advanceTimersByTime(10_000)
  vi.useRealTimers()
  await expect.poll(visibility).toEqual(['hidden', 'hidden'])
  // Even listing the tabs wakes both pages, not just the active one.
  await agent({ kind: 'tabList' })
  await expect.poll(visibility).toEqual(['visible', 'visible'])
})

test('there is always an active tab, and the pane shows exactly that one', async () => {
  const { service, agent, site, host } = await startBrowser()
  // Mirrors what the pane attaches and detaches, so a view left behind shows up as a second title.
  const attached = new Set<unknown>()
  host.attach.mockImplementation(view => attached.add(view))
  host.detach.mockImplementation(view => attached.delete(view))
  const shown = () => [...attached].map(view => (view as { page: { title: string } }).page.title)
  await agent({ kind: 'open', url: `${site}/a` })
  expect(await agent({ kind: 'screenshot' })).toMatchObject({ width: 1280, height: 800 })
  service.setBounds(TASK, { x: -5, y: 0, width: 500, height: 400 })
  service.setVisible(TASK, true)
  await agent({ kind: 'open', url: `${site}/b`, newTab: true })
  const { tabs } = await agent({ kind: 'open', url: `${site}/c`, newTab: true })
  // A tab opened while the pane is shown takes the pane's size; before any bounds were set it was
  // 1280 by 800.
  expect(await agent({ kind: 'screenshot' })).toMatchObject({ width: 500, height: 400 })
  // This is "/b", in the background, so the pane keeps showing "/c". The next close names no tab
  // and takes the active one.
  await agent({ kind: 'tabClose', tabId: tabs[1]?.id })
  expect(shown()).toEqual(['/c'])
  await agent({ kind: 'tabClose' })
  expect(shown()).toEqual(['/a'])
  expect((await agent({ kind: 'tabClose' })).tabs).toMatchObject([{ url: '', active: true }])
  expect(() => service.activeUrl(TASK)).toThrow('no page to open yet')
  service.setVisible(TASK, false)
  expect(shown()).toEqual([])
})

test('a pop-up opens as a tab only for the person, and a tab that closes itself is gone', async () => {
  const { service, person, open, touch } = await startBrowser({
    '/': `<a target=_blank href=/pop-up>xxx</a><button onclick="window.open('file:///etc/passwd')">y</button>
      <script>setInterval(() => window.open('/pop-up'), 50)</script>`,
    '/pop-up': '<title>Pop-up</title><button onclick="window.close()">Done</button>',
  })
  // The opener has no title, hence the bare " false" and " true" below.
  const titles = () => service.connectionState(TASK)?.tabs.map(({ title, active }) => `${title} ${active}`)
  await open('/')
  // The agent still has control here, so this click must not add a tab to the list below.
  await person({ kind: 'click', target: { selector: 'a' } })
  service.setControl(TASK, 'takeover', 'human')
  // One for each time that the person touches the page, however many it asks for.
  await touch('a')
  await expect.poll(titles).toEqual([' false', 'Pop-up true'])
  // The next click goes to the active tab, so the pop-up has to have its button by then.
  await expect.poll(() => service.connectionState(TASK)?.tabs[1]?.loading).toBe(false)
  await person({ kind: 'click', target: { selector: 'button' } })
  await expect.poll(titles).toEqual([' true'])
})

test('a download that wants a tab of its own leaves none, and the person is told where they clicked', async () => {
  const { service, agent, open, touch, site } = await startBrowser({
    '/': '<title>Bills</title><a target=_blank href=/bill>Bill</a>',
    '/bill': (_, response) => response.writeHead(200, { 'content-disposition': 'attachment' }).end('x'),
  })
  // With another tab standing first, "Bills" being active shows a return to the tab that was
  // clicked, not just to the first.
  await open('/other')
  await agent({ kind: 'open', url: site, newTab: true })
  service.setControl(TASK, 'human', 'human')
  await touch('a')
  await expect
    .poll(() => service.connectionState(TASK)?.tabs)
    .toMatchObject([{ title: '/other' }, { title: 'Bills', active: true, refusedDownload: true }])
})

test('a tab gets its icon, and keeps it as long as its document', async () => {
  const { service, open } = await startBrowser({
    '/': '<link rel=icon href="data:,"><link rel=icon href=/icon>',
    '/icon': (_, response) => response.setHeader('content-type', 'image/png; x=1').end('png'),
  })
  // The first icon is empty and gets passed over. The second loses the parameter of its content
  // type, and "png" in Base64 is "cG5n".
  await open('/')
  await expect
    .poll(() => service.connectionState(TASK)?.tabs[0]?.faviconUrl)
    .toBe('data:image/png;base64,cG5n')
  // A move to a fragment keeps the document, and so the icon; a new document starts without one.
  expect((await open('/#part')).tabs[0]?.faviconUrl).not.toBe(null)
  expect((await open('/other')).tabs[0]?.faviconUrl).toBe(null)
})
