/*
 * These tests drive a real page against small local servers and check what it reports and what it
 * asks before it navigates. Each test opens a window, sets a rule where it needs one, and records
 * the page's events in an array that is compared with the exact expected sequence. A page's events
 * and questions may come after the call that caused them, so most checks are retried through
 * `eventually`. The arrays are emptied in place between steps because the listeners and rules keep
 * pushing to the same ones.
 */
import { expect, test } from 'vitest'
import type { Page } from '../../contract.ts'
import { eventually, inPage, openWindow, serveWeb, startWeb } from '../web.fixture.ts'

/** Records what a page reports, in order. */
function record(page: Page): string[] {
  const seen: string[] = []
  page.on('navigating', ({ sameDocument }) => seen.push(sameDocument ? 'moved' : 'navigating'))
  page.on('arrived', () => seen.push('arrived'))
  page.on('loading', ({ on }) => seen.push(on ? 'loading' : 'loaded'))
  // A failure becomes one string, for example "ERR_EMPTY_RESPONSE -324 page", so that its place
  // among the other steps is compared too.
  page.on('load-failed', ({ code, name, top }) => seen.push(`${name} ${code} ${top ? 'page' : 'frame'}`))
  return seen
}

test('a page leaves only where the rule lets it, and a refusal leaves it exactly as it was', async () => {
  const redirects: Record<string, string> = {
    '/moved': '/secret',
    '/mail': 'mailto:someone@example.com',
    '/file': 'file:///etc/passwd',
  }
  const web = await serveWeb(({ url = '' }, answer) => {
    const location = redirects[url]
    // An address outside the table gets status 200 and its own path as title, which is how the
    // last step recognises `/open`.
    answer.writeHead(location ? 302 : 200, { 'content-type': 'text/html', ...(location && { location }) })
    answer.end(`<title>${url}</title>`)
  })
  const { page } = await openWindow(startWeb(), { '/': '<title>Home</title><form id=form></form>' })
  const asked: string[] = []
  page.setNavigationRule(({ url, top }) => {
    asked.push(`${url}${top ? '' : ' in a frame'}`)
    // Only `/secret` is refused here. The rule answers true for `mailto:`, `about:blank` and the
    // address with a user name, yet the page must stay for those as well.
    return !url.includes('/secret')
  })
  await page.load('app://app/')
  // A global lives only as long as its document, so finding it again at the end proves that no
  // refusal replaced or reloaded the page.
  await inPage(page, 'window.alive = true')
  const seen = record(page)

  const withName = web.replace('//', '//user:word@')
  const refused: [script: string, asked: string[]][] = [
    [`location.href = '${web}/secret'`, [`${web}/secret`]],
    [`form.action = '${web}/secret'; form.submit()`, [`${web}/secret?`]],
    [`location.href = '${withName}/'`, [`${withName}/`]],
    ["location.href = 'mailto:someone@example.com'", ['mailto:someone@example.com']],
    ["location.href = 'about:blank'", ['about:blank']],
    [
      `const frame = document.createElement('iframe'); frame.src = '${web}/secret'; document.body.append(frame)`,
      [`${web}/secret in a frame`],
    ],
  ]
  for (const [script, question] of refused) {
    asked.length = 0
    await inPage(page, script)
    await eventually(() => expect(asked).toEqual(question))
  }
  expect(seen).toEqual([])

  for (const [path, target] of Object.entries(redirects)) {
    asked.length = 0
    await inPage(page, `location.href = '${web}${path}'`)
    // A redirect is asked about as a second question: `/moved` gives first its own address, then
    // `/secret` resolved against the server. Absolute targets such as `mailto:` pass through `new
    // URL` with the base ignored.
    await eventually(() => expect(asked).toEqual([web + path, new URL(target, web).href]))
  }
  expect(await inPage(page, 'return window.alive')).toBe(true)
  expect(page.url).toBe('app://app/')

  await inPage(page, `location.href = '${web}/open'`)
  await eventually(() => expect(page.title).toBe('/open'))
  expect(page.url).toBe(`${web}/open`)
})

test('our own loads ask nobody, and report each step once and in order', async () => {
  const { page } = await openWindow(startWeb(), { '/': '<title>One</title>', '/two': '<title>Two</title>' })
  // Any question at all throws, because navigations that the caller starts need no permission.
  page.setNavigationRule(({ url }) => {
    throw new Error(`asked about ${url}`)
  })
  const seen = record(page)
  const whole = ['navigating', 'loading', 'arrived', 'loaded']
  const expectSteps = async (steps: string[], url: string, ways: [back: boolean, forward: boolean]) => {
    await eventually(() => expect(seen).toEqual(steps))
    expect([page.url, page.canGoBack, page.canGoForward]).toEqual([url, ...ways])
    seen.length = 0
  }
  await page.load('app://app/')
  // The blank document that every page starts with does not count as history, so the first load
  // leaves no way back.
  await expectSteps(whole, 'app://app/', [false, false])
  await page.load('app://app/two?a=%2F')
  await expectSteps(whole, 'app://app/two?a=%2F', [true, false])
  page.goBack()
  await expectSteps(whole, 'app://app/', [false, true])
  page.goForward()
  await expectSteps(whole, 'app://app/two?a=%2F', [true, false])
  page.reload()
  await expectSteps(whole, 'app://app/two?a=%2F', [true, false])
  // Only the fragment differs, so no new document loads: the engine returns no loader id, `load`
  // does not wait for an end, and a single `moved` is reported.
  await page.load('app://app/two?a=%2F#part')
  await expectSteps(['moved'], 'app://app/two?a=%2F#part', [true, false])
})

test('a load that fails names the network’s error, and the page lives on', async () => {
  const dead = await serveWeb(({ socket }) => socket.destroy())
  const { page } = await openWindow(startWeb(), { '/': '<title>Home</title>' })
  const seen = record(page)
  const failures: [url: string, name: string, code: number][] = [
    // The window's engine is kept off the network, and does not even look the name up.
    ['https://nowhere.invalid/', 'ERR_PROXY_CONNECTION_FAILED', -130],
    [`${dead}/`, 'ERR_EMPTY_RESPONSE', -324],
    [`${dead.replace('http', 'https')}/`, 'ERR_SSL_PROTOCOL_ERROR', -107],
    ['http://127.0.0.1:1/', 'ERR_UNSAFE_PORT', -312],
  ]
  for (const [url, name, code] of failures) {
    await expect(page.load(url)).rejects.toThrow(name)
    // The failure comes before `arrived` because the error page then commits as a document of its
    // own. `page.url` still gives the address that failed, not that of the error page.
    await eventually(() =>
      expect(seen).toEqual(['navigating', 'loading', `${name} ${code} page`, 'arrived', 'loaded']),
    )
    expect(page.url).toBe(url)
    seen.length = 0
  }
  await page.load('app://app/')
  expect(page.title).toBe('Home')
})

test('a link that saves a file ends its own load, and not that of a page that is still under way', async () => {
  let sendImage = () => {}
  const web = await serveWeb(({ url }, response) => {
    // The image's response is held open until `sendImage` is called, which keeps `/slow` loading
    // for as long as the test needs.
    if (url === '/image') sendImage = () => response.end()
    else response.end(`<a download href=/file id=file>File</a>${url === '/slow' ? '<img src=/image>' : ''}`)
  })
  const { page } = await openWindow(startWeb(), {})
  page.setNavigationRule(() => true)
  const refused = () => new Promise(resolve => page.once('download-refused', resolve))
  await page.load(web)
  const seen = record(page)
  await inPage(page, 'file.click()')
  // There is no `arrived`, since a download never replaces the document.
  await eventually(() => expect(seen).toEqual(['navigating', 'loading', 'loaded']))

  const slow = page.load(`${web}/slow`)
  // Throws until the new document has its image. The document before it has none, so this also
  // waits for `/slow` to take its place.
  await eventually(() => inPage(page, 'if (!document.images[0]) throw 0'))
  // `refused()` comes first in the list so that its listener is in place before the click.
  await Promise.all([refused(), inPage(page, 'file.click()')])
  expect(page.isLoading).toBe(true)
  sendImage()
  await slow
  expect(page.isLoading).toBe(false)
})

test('stop ends a load that hangs, without a failure', async () => {
  const web = await serveWeb(() => {})
  const { page } = await openWindow(startWeb(), {})
  const seen = record(page)
  const loading = page.load(web)
  // Stopping waits for `loading`, so there is a load under way to abort. The server never answers,
  // so nothing else would end it.
  page.once('loading', () => page.stop())
  await expect(loading).rejects.toThrow('ERR_ABORTED')
  await eventually(() => expect(seen).toEqual(['navigating', 'loading', 'loaded']))
})

test('whatever a page does to open a window, the rule is told and none appears', async () => {
  const { page } = await openWindow(startWeb(), {
    '/': `<a id=plain href=/plain>x</a><a id=blank target=_blank href=/blank>x</a>
      <a id=stopped target=_blank href=/stopped onclick="event.stopPropagation()">x</a>
      <form id=form target=_blank action=/form><input name=action><input name=target></form><iframe srcdoc="<a target=_blank href='/inner'>x</a>"></iframe>`,
  })
  const opened: string[] = []
  page.setNewWindowRule(url => opened.push(url))
  await page.load('app://app/')
  const seen = record(page)
  const click = (options: string) =>
    `plain.dispatchEvent(new MouseEvent('click', { cancelable: true, bubbles: true, ${options} }))`
  // The form's fields are named `action` and `target`, which hide the form's own properties of
  // those names from scripts; the address must still come out right.
  const ways: [script: string, url: string][] = [
    ["return String(window.open('/opened'))", 'app://app/opened'],
    ['blank.click()', 'app://app/blank'],
    ['stopped.click()', 'app://app/stopped'],
    ['form.requestSubmit()', 'app://app/form?action=&target='],
    ["frames[0].document.querySelector('a').click()", 'app://app/inner'],
    [click('ctrlKey: true'), 'app://app/plain'],
    [click('shiftKey: true'), 'app://app/plain'],
  ]
  for (const [script, url] of ways) {
    opened.length = 0
    await inPage(page, script)
    await eventually(() => expect(opened).toEqual([url]))
  }
  expect(seen).toEqual([])
})

test('a frame from another site is held to the same rules, and its failure is told', async () => {
  const web = await serveWeb(({ url = '', headers }, answer) => {
    answer.setHeader('content-type', 'text/html')
    // The same server under another host name, with the port taken from the request, makes the
    // frame a different site.
    const other = `http://localhost:${headers.host?.split(':')[1]}`
    answer.end(
      url === '/'
        ? `<iframe src="${other}/frame"></iframe>`
        : `<a id=away target=_blank href=/window>x</a><script>away.click(); location.href = 'mailto:a@example.com'</script>`,
    )
  })
  const { page } = await openWindow(startWeb(), {})
  const asked: string[] = []
  // `push` returns the new length, which is above zero, so the rule records the question and
  // allows everything.
  page.setNavigationRule(({ url, top }) => asked.push(`${new URL(url).pathname} ${top}`) > 0)
  page.setNewWindowRule(url => asked.push(`${new URL(url).pathname} in a window`))
  await page.load(web)
  await eventually(() =>
    expect(asked).toEqual(['/frame false', '/window in a window', 'a@example.com false']),
  )
  const seen = record(page)
  await inPage(page, "document.querySelector('iframe').src = 'http://localhost:1/'")
  // Port 1 gives ERR_UNSAFE_PORT in the top frame, but for a frame only the general error of the
  // interception is reported. The frame's navigation raises no `navigating` or `loading` on the
  // page.
  await eventually(() => expect(seen).toEqual(['ERR_FAILED -2 frame']))
})
