import { expect, onTestFinished, test, vi } from 'vitest'
import { failure, redirectTo, startBrowser, TASK } from '../browser.fixture.ts'

test('open, back, forward and reload answer with the page that they led to', async () => {
  const { agent, open, site } = await startBrowser()
  expect((await agent({ kind: 'reload' })).tabs).toMatchObject([{ url: '', loading: false }])
  await open('/one')
  await expect(agent({ kind: 'back' })).rejects.toMatchObject(failure('NO_HISTORY'))
  await open('/two')
  expect((await open('/two#part')).tabs).toMatchObject([{ url: `${site}/two#part` }])
  await agent({ kind: 'back' })
  expect((await agent({ kind: 'back' })).tabs).toMatchObject([
    { title: '/one', canGoBack: false, loading: false },
  ])
  expect((await agent({ kind: 'forward' })).tabs).toMatchObject([{ title: '/two', canGoForward: true }])

  await expect(agent({ kind: 'open', url: 'https://nowhere.invalid/' })).rejects.toMatchObject({
    code: 'NAVIGATION_FAILED',
    message: 'Browser navigation failed (-105): ERR_NAME_NOT_RESOLVED.',
  })
  expect((await open('/three')).tabs).toMatchObject([{ title: '/three' }])
})

test('a reload does not send a form once more', async () => {
  let orders = 0
  const { agent, open, refs, read, views } = await startBrowser({
    '/': '<form method=post action=/ordered><button>Buy</button></form>',
    '/ordered': ({ method }, response) => response.end(method === 'POST' ? `Order ${++orders}` : 'Orders'),
  })
  await open('/')
  await agent({ kind: 'click', target: (await refs())('Buy') })
  await expect(agent({ kind: 'reload' })).rejects.toMatchObject(failure('FORM_SENT_AGAIN'))
  await open('/next')
  await agent({ kind: 'back' })
  await expect(agent({ kind: 'reload' })).rejects.toMatchObject(failure('FORM_SENT_AGAIN'))
  expect(await read()).toBe('Order 1')
  // As sites do that guard against this themselves.
  await views.all[0]?.page.run("history.replaceState(null, '', location.href)")
  await agent({ kind: 'reload' })
  expect(await read()).toBe('Orders')
})

test('a reload by the agent waits for the answer to a form, and one by the person does not', async () => {
  const waits = [1000, 20_000]
  const { agent, person, open, read, site, views } = await startBrowser({
    '/': '<form method=post action=/ordered>',
    '/ordered': (_, response) => void setTimeout(() => response.end('Ordered'), waits.shift()),
  })
  const order = async () => {
    await open('/')
    const left = waits.length
    await views.all[0]?.page.run('document.forms[0].submit()')
    await expect.poll(() => waits.length).toBe(left - 1)
  }
  await order()
  await expect(agent({ kind: 'reload' })).rejects.toMatchObject(failure('FORM_SENT_AGAIN'))
  expect(await read()).toBe('Ordered')
  await order()
  expect((await person({ kind: 'reload' })).tabs).toMatchObject([{ url: `${site}/` }])
})

test('a load that hangs ends well when it is stopped, and is not taken for the next one', async () => {
  let requests = 0
  const { service, person, open } = await startBrowser({
    '/hang': () => requests++,
    '/': '<a href=/hang>x</a>',
  })
  const hanging = open('/hang')
  await expect.poll(() => requests).toBe(1)
  service.stop(TASK)
  await hanging

  await open('/')
  await person({ kind: 'click', target: { selector: 'a' } })
  await expect.poll(() => requests).toBe(2)
  expect((await open('/next')).tabs).toMatchObject([{ title: '/next', loading: false }])
})

test('when a page does not finish loading, the agent is told whether there is anything to read', async () => {
  const hang = vi.fn()
  // Written by a script: the engine asks for other pictures before it has read the text in front of them.
  const page = 'Bread 3.20<script>document.write("<img src=/hang>")</script>'
  const { open, read, site, views } = await startBrowser({ '/': page, '/hang': hang })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  let requests = 0
  for (const [path, message] of [
    ['/', 'Browser navigation timed out. The tab shows what has come of the page: read it.'],
    ['/hang', 'Browser navigation timed out.'],
  ] as const) {
    const failed = expect(open(path)).rejects.toMatchObject({ code: 'NAVIGATION_TIMEOUT', message })
    const reached = () => [hang.mock.calls.length, views.all[0]?.page.url]
    await expect.poll(reached).toEqual([++requests, `${site}/`])
    vi.advanceTimersByTime(30_000)
    await failed
    expect(await read()).toBe('Bread 3.20')
  }
})

test('a stop leaves alone the load that follows it at once', async () => {
  let requests = 0
  const { service, open } = await startBrowser({ '/hang': () => requests++ })
  // A stop is repeated for a moment, and each round meets it at another point.
  for (let round = 1; round <= 12; round++) {
    const hanging = open('/hang')
    await expect.poll(() => requests).toBe(round)
    service.stop(TASK)
    await hanging
    expect((await open('/next')).tabs).toMatchObject([{ title: '/next', loading: false }])
  }
})

test('an open right after a click answers with its own page, however far the click has come', async () => {
  const { person, open } = await startBrowser({ '/': '<title>Home</title><a href=/clicked>x</a>' })
  await open('/')
  // The two navigations race, so each round meets the click's at another point.
  for (let round = 0; round < 12; round++) {
    await person({ kind: 'click', target: { selector: 'a' } })
    expect((await open('/')).tabs).toMatchObject([{ title: 'Home', loading: false }])
  }
})

test('a back during the load that a click began goes back from that page, and answers with where it led', async () => {
  let requests = 0
  const { person, open } = await startBrowser({
    '/': '<title>Home</title><a href=/endless>x</a>',
    '/endless': '<img src=/hang>',
    '/hang': () => requests++,
  })
  await open('/')
  await person({ kind: 'click', target: { selector: 'a' } })
  await expect.poll(() => requests).toBe(1)
  expect((await person({ kind: 'back' })).tabs).toMatchObject([{ title: 'Home', loading: false }])
})

test('a reload right after a click that moves within the page answers once it has loaded', async () => {
  let loads = 0
  const { person, open } = await startBrowser({
    '/': (_, response) =>
      response.end(`<title>Load ${++loads}</title><button onclick="history.pushState(null, '', '#moved')">`),
  })
  await open('/')
  await person({ kind: 'click', target: { selector: 'button' } })
  expect((await person({ kind: 'reload' })).tabs).toMatchObject([{ title: 'Load 2', loading: false }])
})

test.each(['is read', 'was read'])(
  'a page of endless messages can be left while the first %s',
  async when => {
    const { person, open, touch, dialogs, site } = await startBrowser({
      '/': '<button onclick="for (;;) alert(1)">Go</button>',
    })
    const isRead = when === 'was read'
    const message = vi.spyOn(dialogs, 'message')
    message.mockImplementation(() => (isRead ? Promise.resolve(0) : new Promise(() => {})))
    await open('/')
    await touch('button')
    await expect.poll(() => message.mock.calls.length).toBe(isRead ? 3 : 1)
    expect(await person({ kind: 'open', url: `${site}/next` })).toMatchObject({ tabs: [{ title: '/next' }] })
  },
)

test('a sign-in may send its page on with more than an agent may ask for', async () => {
  const request = `/in?request=${'x'.repeat(10_000)}`
  const { open, site } = await startBrowser({ '/': redirectTo(request), '/in': 'Your name?' })
  expect(await open('/')).toMatchObject({ tabs: [{ url: site + request }] })
})

test('no redirect, link or download leads off the web', async () => {
  const { agent, person, open, read, site } = await startBrowser({
    '/': '<a href="http://ada:secret@localhost:1/">Home</a>',
    '/file': redirectTo('file:///etc/passwd'),
    '/name': ({ headers }, response) =>
      response.writeHead(302, { location: `http://:secret@${headers.host}/in` }).end(),
    '/download': (_, response) => response.writeHead(200, { 'content-disposition': 'attachment' }).end('x'),
  })
  await open('/')
  for (const path of ['/file', '/name']) {
    expect((await open(path)).tabs).toMatchObject([{ url: `${site}/` }])
  }
  await expect(open('/download')).rejects.toMatchObject(failure('DOWNLOAD_REFUSED'))
  await person({ kind: 'click', target: { selector: 'a' } })
  await expect(agent({ kind: 'open', url: 'file:///', newTab: true })).rejects.toMatchObject(
    failure('UNSAFE_SCHEME'),
  )
  expect([await read(), (await agent({ kind: 'tabList' })).tabs.length]).toEqual(['Home', 1])
})
