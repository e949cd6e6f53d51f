import { expect, test } from 'vitest'
import { inPage, openWindow, serveWeb, startWeb } from '../web.fixture.ts'

test('every request of the interface reaches the handler, with its address as it was written', async () => {
  const web = startWeb()
  const { page } = await openWindow(web, {})
  const asked: string[] = []
  const stop = web.scheme.serve(async ({ method, url }) => {
    asked.push(`${method} ${url}`)
    // Must reach the page as a 500 with no headers and an empty body, not as a failed request.
    if (url.endsWith('/broken')) throw new Error('No')
    const headers = { 'content-type': 'text/html', 'x-own': 'yes' }
    return { status: url.endsWith('/teapot') ? 418 : 200, headers, body: Buffer.from('<p>Grüße') }
  })
  await page.load('app://app/a%2Fb/?c=%C3%BC')
  const answers = await inPage(
    page,
    `const answers = []
    for (const [path, method] of [['/teapot', 'POST'], ['/broken', 'GET']]) {
      const answer = await fetch(path, { method })
      answers.push([answer.status, answer.headers.get('x-own'), await answer.text()])
    }
    return answers`,
  )
  expect(answers).toEqual([
    [418, 'yes', '<p>Grüße'],
    [500, null, ''],
  ])
  // The browser asks for a favicon by itself, so those requests are left out.
  expect(asked.filter(request => !request.includes('favicon'))).toEqual([
    'GET app://app/a%2Fb/?c=%C3%BC',
    'POST app://app/teapot',
    'GET app://app/broken',
  ])
  expect(await inPage(page, 'return isSecureContext')).toBe(true)

  stop()
  // With no handler left the request is failed, not answered with an error status.
  await expect(page.load('app://app/')).rejects.toThrow('ERR_FAILED')
})

test('headers of a development server are changed before the page sees them', async () => {
  const web = startWeb()
  const { page } = await openWindow(web, {})
  const origin = await serveWeb((_, answer) => {
    answer.writeHead(200, { 'Content-Type': 'text/html', 'Content-Security-Policy': "script-src 'none'" })
    answer.end('<title>Stopped</title><script>document.title = "Ran"</script>')
  })
  await page.load(origin)
  expect(await page.run('document.title')).toBe('Stopped')
  // The server wrote this name in capitals; the change is given lower-case names.
  web.scheme.rewriteHeaders(origin, ({ 'content-security-policy': _, ...others }) => others)
  await page.load(origin)
  expect(await page.run('document.title')).toBe('Ran')
  // Its socket for what is edited is such a request too.
  const other = await serveWeb((_, answer) => void answer.end())
  // Opaque is what a successful `no-cors` request to another origin yields; a blocked one would
  // reject.
  expect(await inPage(page, `return (await fetch('${other}', { mode: 'no-cors' })).type`)).toBe('opaque')
})
