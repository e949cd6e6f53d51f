/*
 * Tests the choice, start and end of engines against a real browser, and what a running one may
 * store or reach. Several cases put a shell script in the browser's place, which fails, hangs or
 * records its environment before it hands over to the real one. `startWebOn` sets up such a script
 * and reads back what it wrote to `seen`.
 */
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { engineOf, eventually, inPage, openWindow, serveWeb, startWeb } from '../web.fixture.ts'
import type { WebOptions } from '../web.ts'
import { findEngines } from './find-engines.mjs'

const [ENGINE = ''] = findEngines(process.env)
const hidden = { ORVO_E2E_WINDOW_MODE: 'hidden' }

test('what keeps the window from opening is told in a sentence of its own', async () => {
  const without = (env: Record<string, string>) => openWindow(startWeb({ env }), {})
  const { PATH = '', HOME = '' } = process.env
  // Shared by a wrong ORVO_BROWSER and an empty PATH; the pattern leaves open what stands between
  // the two sentences.
  const noEngine = {
    code: 'NO_ENGINE',
    message: expect.stringMatching(/^No Chromium or Chrome was found.* Install Google Chrome/),
  }
  await expect(without({ HOME, PATH, ORVO_BROWSER: '/nowhere/chromium', ...hidden })).rejects.toMatchObject(
    noEngine,
  )
  // Unlike a path that does not exist, this program starts and then exits with 1, so the message
  // tells of the failed start.
  await expect(without({ HOME, PATH, ORVO_BROWSER: '/usr/bin/false', ...hidden })).rejects.toMatchObject({
    code: 'NO_ENGINE',
    message: 'The web engine did not start (code 1).',
  })
  // A Mac needs none of these variables to find its applications, its temporary folder and its display.
  if (process.platform === 'linux') {
    await expect(without({ HOME, PATH: '/nowhere', ...hidden })).rejects.toMatchObject(noEngine)
    // TMPDIR is changed only for the browser, so the test itself can still make its temporary
    // folders.
    const unwritable = startWebOn(`TMPDIR=/nowhere exec '${ENGINE}' "$@"`)
    await expect(openWindow(unwritable.web, {})).rejects.toThrow('cannot write to the temporary folder')
    // Leaving out `hidden` asks for a real window, and no display variable is passed on.
    await expect(without({ HOME, PATH })).rejects.toMatchObject({
      code: 'NO_DISPLAY',
      message: 'There is no display to open a window on.',
    })
  }
  const first = startWeb()
  await openWindow(first, {})
  const second = startWeb({ root: () => first.root })
  await expect(openWindow(second, {})).rejects.toMatchObject({
    code: 'PROFILE_BUSY',
    message: 'Another Orvo is running on this data folder.',
  })
})

test('what an engine on another machine has locked opens only where no other Orvo can be using it', async () => {
  // Imitates Chromium's profile lock, a symbolic link whose target names a host and a process id.
  // The target need not exist.
  const lock = (root: string, name: string) => {
    mkdirSync(join(root, 'Partitions', name), { recursive: true })
    symlinkSync('elsewhere-1', join(root, 'Partitions', name, 'SingletonLock'))
  }
  // The data folder is not held here, so the lock may belong to an Orvo that is still running
  // elsewhere.
  const shared = startWeb({ holdsRoot: () => false })
  lock(shared.root, 'orvo-app')
  // On a Mac Chromium takes such a profile over, and only the lock of the data folder keeps another Orvo out.
  if (process.platform === 'linux')
    await expect(openWindow(shared, {})).rejects.toMatchObject({ code: 'PROFILE_BUSY' })

  // The same locks, without the option that denies holding the data folder, must stop neither the
  // app's profile nor a task's.
  const own = startWeb()
  for (const name of ['orvo-app', 'task-one']) lock(own.root, name)
  await openWindow(own, {})
  await own.profiles.open('persist:task-one')
})

/** A web whose browser is a script of the test's own, which finds `$ROOT`. */
function startWebOn(script: string, options: Partial<WebOptions> = {}) {
  // A folder apart from the web's own root, so the script and its notes do not mix with the data
  // under test.
  const root = mkdtempSync(join(tmpdir(), 'orvo-browser-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const program = join(root, 'browser')
  writeFileSync(program, `#!/bin/sh\nROOT='${root}'\n${script}`, { mode: 0o700 })
  // ORVO_BROWSER comes last, so neither the process's environment nor the options can replace the
  // script.
  const env = { ...process.env, ...hidden, ...options.env, ORVO_BROWSER: program }
  // `seen` reads the file anew at each call and throws until the script has written it.
  return { web: startWeb({ ...options, env }), seen: () => readFileSync(join(root, 'seen'), 'utf8') }
}

test.skipIf(process.platform === 'darwin')(
  'snaps are skipped, and a browser that does not start is passed over',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'orvo-browsers-'))
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
    const install = (name: string, script: string) => {
      mkdirSync(join(folder, dirname(name)), { recursive: true })
      writeFileSync(join(folder, name), `#!/bin/sh\n${script}`, { mode: 0o700 })
    }
    install('snap/bin/chromium', 'exit 0')
    // Lies outside the snap folder but only passes on to a snap, so its location alone does not
    // give it away.
    install('chromium-browser', 'exec /snap/bin/chromium "$@"')
    // PATH holds nothing but the two test folders, which keeps browsers installed on the machine
    // out of the search.
    const snapsOnly = { ...process.env, ...hidden, PATH: `${folder}/snap/bin:${folder}` }
    await expect(openWindow(startWeb({ env: snapsOnly }), {})).rejects.toThrow('that is no snap')
    install('google-chrome', 'echo damaged >&2; exit 1')
    // Gets the full PATH back before it starts the real browser, which would otherwise inherit the
    // narrow one.
    install('vivaldi', `PATH='${process.env.PATH}' exec '${ENGINE}' "$@"`)
    // The environment is unchanged; only the two newly installed programs make the difference.
    await openWindow(startWeb({ env: snapsOnly }), {})
  },
)

test('an engine that never answers keeps nobody from quitting', async () => {
  const { web, seen } = startWebOn('echo started > "$ROOT/seen"; sleep 100')
  const opening = openWindow(web, {})
  // The rejection may come while `endAll` is still awaited. Without a handler by then, it would
  // count as unhandled.
  opening.catch(() => {})
  // Makes sure that the script is already hanging, so that `endAll` meets a started engine and not
  // one about to start.
  await eventually(() => expect(seen()).toContain('started'))
  await web.engines.endAll()
  await expect(opening).rejects.toMatchObject({ code: 'NO_ENGINE' })
})

// With dumps on, they go to a folder at the root of the data; with dumps off, to one inside the
// profile.
test.each([
  { dumps: true, folder: 'Crashpad' },
  { dumps: false, folder: 'Partitions/orvo-app/Crashpad' },
])('the engine gets no key, and writes its dumps into $folder', async ({ dumps, folder }) => {
  const { web, seen } = startWebOn(`env > "$ROOT/seen"; exec '${ENGINE}' "$@"`, {
    dumps: () => dumps,
    env: { ANTHROPIC_API_KEY: 'sk-one', OPENAI_API_KEY: 'sk-two' },
  })
  await openWindow(web, {})
  expect(seen()).toContain(`BREAKPAD_DUMP_LOCATION=${join(web.root, folder)}`)
  expect(existsSync(join(web.root, folder))).toBe(true)
  expect(seen()).not.toContain('sk-')
})

test('a public site that speaks only http loads without a failure', async () => {
  const { port } = new URL(await serveWeb((_, response) => response.end('Plain')))
  // Port 80 of the made-up site leads to the test server. Port 443 leads to a port where the test
  // serves nothing, so an attempt over https cannot succeed.
  const rules = `MAP shop.example.com:80 127.0.0.1:${port}, MAP shop.example.com:443 127.0.0.1:2`
  const { web } = startWebOn(`exec '${ENGINE}' '--host-resolver-rules=${rules}' "$@"`)
  const { page } = await (await web.profiles.open('persist:task')).newView()
  const failed = vi.fn()
  page.on('load-failed', failed)
  page.setNavigationRule(() => true)
  await page.load('http://shop.example.com/')
  // Compared together, so a failure shows both the text that loaded and any `load-failed` events.
  expect([await page.run('document.body.textContent'), failed.mock.calls]).toEqual(['Plain', []])
})

test('after all engines have ended the window counts as closed, nothing runs, and another can open', async () => {
  const gone = vi.fn()
  const web = startWeb({ windowsGone: gone, quit: gone })
  const window = await openWindow(web, {})
  const task = await web.profiles.open('persist:task-one')
  // The process ids are taken before the end, since they are needed to prove that these very
  // processes are gone.
  const engines = ['orvo-app', 'task-one'].map(name => engineOf(join(web.root, 'Partitions', name)))
  await web.engines.endAll()
  expect(window.destroyed).toBe(true)
  expect(gone).not.toHaveBeenCalled()
  for (const engine of engines) expect(() => process.kill(engine, 0)).toThrow('ESRCH')
  // The task's profile was opened before the end and stays closed; the expected code is CLOSED,
  // not that of a timeout.
  await expect(task.fetch('https://example.com/', { maxBytes: 1, timeoutMs: 1 })).rejects.toMatchObject({
    code: 'CLOSED',
  })
  await openWindow(web, {})
})

// Chromium on Linux moves its cache to ~/.cache when the profile lies under ~/.config, so the data
// folder is put exactly there.
test('an engine keeps its caches in the data folder, also where the system has a place for them', async () => {
  const home = mkdtempSync(join(tmpdir(), 'orvo-home-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  // A fresh home folder: a .cache found in it afterwards can only come from this run.
  const web = startWeb({
    env: { PATH: process.env.PATH, HOME: home, ...hidden },
    root: () => join(home, '.config/Orvo'),
  })
  const { page } = await openWindow(web, {})
  await page.load(await serveWeb((_, response) => response.end('Cached')))
  // Ended first, so that both checks look at what the engine has left behind.
  await web.engines.endAll()
  expect(existsSync(join(home, '.config/Orvo/Partitions/orvo-app/Caches/Default/Cache'))).toBe(true)
  expect(existsSync(join(home, '.cache'))).toBe(false)
})

test('a script in the interface reaches no other machine through WebRTC, which passes by the proxy', async () => {
  const received: Buffer[] = []
  // Plays the other machine: a UDP socket on a free port that collects each packet it gets.
  const other = createSocket('udp4', message => received.push(message)).bind(0)
  onTestFinished(() => void other.close())
  // The port number is known only once the socket is bound.
  await once(other, 'listening')
  const { page } = await openWindow(startWeb(), { '/': '<p>' })
  await page.load('app://app/')
  // The data channel gives the connection something to gather addresses for, and setting the local
  // description starts that. Waiting for "complete" matters: an earlier look at `received` could
  // miss a packet still to be sent.
  await inPage(
    page,
    `const connection = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${other.address().port}' }] })
     connection.createDataChannel('any')
     const gathered = new Promise(resolve => {
       connection.onicegatheringstatechange = () => connection.iceGatheringState === 'complete' && resolve()
     })
     await connection.setLocalDescription()
     await gathered`,
  )
  expect(received).toEqual([])
})
