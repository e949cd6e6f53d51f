/*
 * Checks what a profile keeps, drops and sends, against local web servers and the folders on disk.
 * A task's name such as `persist:task-one` stands for the folder `Partitions/task-one` under the
 * root, so the tests compare what the calls return with what is left there. Several start a close,
 * an open or a removal while an earlier step still runs, so the order of calls, and which of them
 * are awaited, is part of what is tested.
 */
import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { engineOf, eventually, inPage, openWindow, serveWeb, startWeb } from '../web.fixture.ts'

test('a task’s profile keeps what it stored until it is removed', async () => {
  const web = startWeb()
  const folder = join(web.root, 'Partitions/task-one')
  const origin = await serveWeb(({ url }, answer) => {
    answer.writeHead(url === '/missing' ? 404 : 200, { 'content-type': 'image/png' })
    answer.end('x'.repeat(1000))
  })
  const profile = await web.profiles.open('persist:task-one')
  expect(await web.profiles.open('persist:task-one')).toBe(profile)
  const get = async (path: string, maxBytes: number) => {
    const { status, type, body } = await profile.fetch(origin + path, { maxBytes, timeoutMs: 10_000 })
    return [status, type, body?.length ?? null]
  }
  expect(await get('/', 1000)).toEqual([200, 'image/png', 1000])
  // The limit is inclusive: 1000 bytes pass at 1000, while at 999 the body is null but status and
  // type still arrive.
  expect(await get('/', 999)).toEqual([200, 'image/png', null])
  expect(await get('/missing', 1000)).toEqual([404, 'image/png', 1000])
  await expect(profile.fetch('file:///etc/passwd', { maxBytes: 1, timeoutMs: 1 })).rejects.toMatchObject({
    code: 'BAD_INPUT',
  })

  await profile.close()
  expect(readdirSync(folder)).toContain('Default')
  // A task's engine empties its web cache before it counts as ended, so the folder is gone once
  // the close resolves.
  expect(readdirSync(folder)).not.toContain('Caches')
  // Opened again so that the removal meets a profile in use.
  await web.profiles.open('persist:task-one')
  await web.profiles.remove('persist:task-one')
  expect(existsSync(folder)).toBe(false)
  // In turn: no prefix, a path that climbs out, an empty name, the interface's own profile, a
  // capital letter.
  for (const wrong of ['task-one', 'persist:../x', 'persist:', 'persist:orvo-app', 'persist:A']) {
    await expect(web.profiles.remove(wrong)).rejects.toMatchObject({ code: 'BAD_INPUT' })
    await expect(web.profiles.open(wrong)).rejects.toMatchObject({ code: 'BAD_INPUT' })
  }
})

test('the caches that a killed application has left are deleted, and those in use are not', async () => {
  const web = startWeb()
  const caches = (task: string) => join(web.root, 'Partitions', task, 'Caches')
  await web.profiles.open('persist:task-one')
  for (const task of ['task-one', 'task-two']) mkdirSync(join(caches(task), 'Default'), { recursive: true })
  await web.profiles.clearCaches()
  expect(existsSync(caches('task-one'))).toBe(true)
  expect(existsSync(caches('task-two'))).toBe(false)
})

test('a fetch sends cookies only to the page’s own site, follows redirects, and does not read an endless body to its end', async () => {
  let sent = 0
  const origin = await serveWeb(({ url, headers }, response) => {
    if (url === '/') response.setHeader('set-cookie', 'user=ada').end()
    else if (url === '/moved') response.writeHead(302, { location: `${elsewhere}/who` }).end()
    else if (url !== '/endless') response.end(headers.cookie ?? 'nobody')
    else {
      // Each write waits for the one before it, and an error, as when the client hangs up, ends
      // the chain.
      const more = () => {
        sent += 2 ** 16
        response.write(Buffer.alloc(2 ** 16), error => error ?? more())
      }
      more()
    }
  })
  // The same server under a second host name, which makes it another site with cookies of its own.
  const elsewhere = origin.replace('127.0.0.1', 'localhost')
  const profile = await startWeb().profiles.open('persist:task-one')
  const { page } = await profile.newView()
  await page.load(origin)
  const other = await profile.newView()
  // This stores the cookie for `localhost` too, so "nobody" below means that it was withheld, not
  // that none existed.
  await other.page.load(elsewhere)
  const get = async (url: string) => {
    const { body } = await profile.fetch(url, { maxBytes: 1000, timeoutMs: 20_000, page })
    return body && Buffer.from(body).toString()
  }
  const urls = [
    `${origin}/who`,
    `${origin}/moved`,
    `${elsewhere}/who`,
    `${origin}/endless`,
    `${elsewhere}/endless`,
  ]
  expect(await Promise.all(urls.map(get))).toEqual(['user=ada', 'nobody', 'nobody', null, null])
  // 128 MiB, or 2048 writes for both endless requests together, which leaves room for what buffers
  // take in before the connection closes.
  expect(sent).toBeLessThan(2 ** 27)
  await expect(get('http://localhost:1/')).rejects.toMatchObject({ code: 'FAILED' })
})

test('a profile that is still closing can be opened anew, and is removed only once nothing writes to it', async () => {
  const web = startWeb()
  const folder = join(web.root, 'Partitions/task-one')
  const first = await web.profiles.open('persist:task-one')
  void first.close()
  const second = await web.profiles.open('persist:task-one')
  expect(second).not.toBe(first)
  // Read while the engine runs, as the process number is needed after its end.
  const engine = engineOf(folder)
  void second.close()
  await web.profiles.remove('persist:task-one')
  // Signal 0 only asks whether the process exists.
  expect(() => process.kill(engine, 0)).toThrow('ESRCH')
  expect(existsSync(folder)).toBe(false)
})

test('the interface keeps what it stored over a restart, until that is cleared under its open page', async () => {
  const web = startWeb()
  const stored = "return [localStorage.getItem('a'), document.cookie]"
  const open = async () => {
    const { page } = await openWindow(web, { '/': '<p>' })
    await page.load('app://app/')
    return page
  }
  // Without Max-Age it would be a session cookie, which is not meant to outlive the engine.
  await inPage(await open(), "localStorage.setItem('a', '1'); document.cookie = 'b=2; Max-Age=1000'")
  await web.engines.endAll()
  const page = await open()
  expect(await inPage(page, stored)).toEqual(['1', 'b=2'])
  await web.profiles.clearApp()
  await eventually(async () => expect(await inPage(page, stored)).toEqual([null, '']))
  expect(page.destroyed).toBe(false)
})
