/*
 * Compares the application's browser service with Playwright on a bare engine, from the first page
 * and memory through clicks and pictures to the end. A local server gives both the same pages.
 * startOurs and startBare return objects that share `profile`, `open` and `close`, so the helpers
 * take either. The first comparisons start a browser for every run, while the middle ones share
 * one lasting pair. Those depend on the page that an earlier step left open, so their order
 * matters.
 */
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { BrowserService } from '../../src/main/browser/index.ts'
import { browserPartitionForTask } from '../../src/main/browser/policy.ts'
import { WindowRegistry } from '../../src/main/windows/index.ts'
import { findEngines } from '../../src/platform/chromium/engines/find-engines.mjs'
import type { EnginePage } from '../../src/platform/chromium/pages/page.ts'
import { createWeb } from '../../src/platform/chromium/web.ts'
import { hiddenWeb } from '../../src/platform/chromium/web-options.fixture.ts'
import type { BrowserAction } from '../../src/shared/browser.ts'
import { compare, timed } from '../runner.ts'

const SIZE = { width: 1280, height: 800 }
/** The browser waits this long before it captures a view that is not shown. */
const CAPTURE_DELAY_MS = 250
/** And this long after a click that led nowhere, for a download that it may have begun. */
const DOWNLOAD_DELAY_MS = 200
/**
 * The list holds 250 links and 250 buttons, the 500 elements of the snapshot comparison. A path
 * that is not here gets a heading with its own name, so numbered paths give distinct pages.
 */
const PAGES: Record<string, string> = {
  '/list': `<ul>${'<li><a href=/x>A link</a> <button>A button</button>'.repeat(250)}</ul>`,
  '/moving': `<style>@keyframes turn { to { rotate: 1turn } }</style>
    <div style="width: 400px; height: 400px; margin: 200px; background: teal; animation: turn 2s linear infinite">`,
  '/typing': '<h1 id=typed></h1><script>onkeydown = () => typed.textContent++</script>',
}

const server = createServer(({ url = '' }, response) =>
  response.setHeader('content-type', 'text/html').end(PAGES[url] ?? `<h1>${url}</h1>`),
).listen(0, '127.0.0.1')
await once(server, 'listening')
const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
const nothing = () => {}
const web = createWeb(hiddenWeb(folder))
writeFileSync(join(folder, 'bridge.js'), '')
const window = await web.windows.open({
  width: 1400,
  height: 1000,
  minWidth: 1,
  minHeight: 1,
  bridge: join(folder, 'bridge.js'),
  developerTools: false,
  look: { titleBar: 'hidden', background: '#ffffff' },
})
await window.page.load(site)
const service = new BrowserService({
  profiles: web.profiles,
  windowRegistry: new WindowRegistry(),
  host: window,
  // These answers let every action through at once, so no measurement waits for a person's
  // consent.
  authorizeMutation: async () => true,
  onReceipt: nothing,
  isBusy: () => false,
  hasOpenCards: () => false,
})

/**
 * Counts tasks, bare profiles and page paths together, so no run meets a profile or an address
 * that an earlier one has used.
 */
let made = 0

async function startOurs() {
  const taskId = `task-${++made}`
  await service.connect(taskId)
  const act = (action: BrowserAction) => service.perform(taskId, 'agent', action)
  const open = (path: string) => act({ kind: 'open', url: site + path })
  await open('/list')
  // The partition's folder bears its name without the `persist:` prefix.
  const profile = join(folder, 'Partitions', browserPartitionForTask(taskId).replace('persist:', ''))
  return { taskId, profile, act, open, close: () => service.disconnect(taskId) }
}

async function startBare() {
  const profile = join(folder, `bare-${++made}`)
  const executablePath = findEngines(process.env)[0] ?? ''
  const context = await chromium.launchPersistentContext(profile, { executablePath, viewport: SIZE })
  const page = context.pages()[0] ?? (await context.newPage())
  const open = (path: string) => page.goto(site + path)
  await open('/list')
  return { profile, page, open, close: () => context.close() }
}

/** Starts a browser for one measurement, which is given the milliseconds that the start took. */
const inNew =
  (start: typeof startOurs | typeof startBare, measure: (ms: number, profile: string) => Promise<number>) =>
  async () => {
    const started = performance.now()
    const browser = await start()
    // The milliseconds are worked out before `measure` begins, so what it does adds nothing to the
    // start. The browser is closed even if measuring fails.
    return measure(performance.now() - started, browser.profile).finally(browser.close)
  }

await compare({
  what: 'a task’s first page, against Playwright',
  ours: inNew(startOurs, async ms => ms),
  baseline: inNew(startBare, async ms => ms),
  target: { times: 1.25 },
})

/** The proportional set size of an engine with all its processes, which form one process group. */
async function megabytes(_: number, profile: string): Promise<number> {
  await sleep(2000)
  // The lock is a symbolic link to the host's name, a hyphen and the process id. Taking the last
  // piece works for hosts with hyphens too: 'my-host-4242' gives '4242'. As the engine leads its
  // group, this is also the group's id.
  const group = readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1)
  let kilobytes = 0
  for (const pid of readdirSync('/proc').filter(Number)) {
    try {
      // The command's name stands in parentheses and may contain spaces, so the fields are counted
      // from behind it. In '4300 (chrome) S 4242 4242' they are state, parent and group, and the
      // group has index 2.
      if (readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]?.split(' ')[2] !== group) continue
      // A proportional size divides each shared page among its users, so the sum over the
      // processes does not count shared memory several times.
      kilobytes += Number(/^Pss: +(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1] ?? 0)
    } catch {
      // It has ended meanwhile.
    }
  }
  return kilobytes / 1024
}
// The sizes are read from /proc as Linux lays it out.
if (process.platform === 'linux') {
  const memory = { ours: inNew(startOurs, megabytes), baseline: inNew(startBare, megabytes) }
  await compare({ what: 'memory of one browser', ...memory, unit: 'MB', target: { times: 1.35 }, rounds: 3 })
}

const [ours, bare] = [await startOurs(), await startBare()]
const both = (what: string, times: number, one: () => unknown, other: () => unknown) =>
  compare({ what, ours: () => timed(one), baseline: () => timed(other), target: { times }, rounds: 21 })

await both(
  'a further page',
  1.5,
  () => ours.open(`/${++made}`),
  () => bare.open(`/${++made}`),
)

// The comparison before this left both on numbered pages, and the snapshot and the click need the
// list.
await Promise.all([ours.open('/list'), bare.open('/list')])
await both(
  'a snapshot of 500 elements, against one evaluate that reads them',
  3,
  () => ours.act({ kind: 'snapshot', maxElements: 500 }),
  () => bare.page.evaluate("[...document.querySelectorAll('a, button')].map(e => [e.tagName, e.innerText])"),
)

const snapshot = await ours.act({ kind: 'snapshot' })
/**
 * On the list a link comes before its button, so in page order index 1 is the first button, the
 * one that the bare side clicks as well. It leads nowhere, so the page stays for all rounds.
 */
const ref = ('elements' in snapshot && snapshot.elements[1]?.ref) || ''
await compare({
  what: `a click, less its fixed ${DOWNLOAD_DELAY_MS} ms`,
  // A click that takes 230 ms in all counts as 30 ms.
  ours: async () => (await timed(() => ours.act({ kind: 'click', target: { ref } }))) - DOWNLOAD_DELAY_MS,
  baseline: () => timed(() => bare.page.locator('button').first().click()),
  target: { times: 0.5 },
  rounds: 21,
})

await compare({
  what: `a screenshot, less its fixed ${CAPTURE_DELAY_MS} ms`,
  ours: async () => (await timed(() => ours.act({ kind: 'screenshot' }))) - CAPTURE_DELAY_MS,
  baseline: () => timed(() => bare.page.screenshot()),
  target: { times: 1.25 },
})

// In the pane, a picture counts once it is drawn in the window; bare, once it has left the engine.
service.setBounds(ours.taskId, { x: 0, y: 0, ...SIZE })
service.setVisible(ours.taskId, true)
const pictures = { ours: nothing, bare: nothing }
const { contentScript } = window.page as EnginePage
const call = contentScript.call.bind(contentScript)
// Every call still goes through with its result or error. Once a drawView has settled, whoever
// waits for our next picture is told.
contentScript.call = (...all) => call(...all).finally(() => all[0] === 'drawView' && pictures.ours())
const screencast = await bare.page.context().newCDPSession(bare.page)
screencast.on('Page.screencastFrame', ({ sessionId }) => {
  // Chromium holds back further frames until earlier ones are acknowledged, so without this the
  // screencast would soon stop.
  screencast.send('Page.screencastFrameAck', { sessionId }).catch(nothing)
  pictures.bare()
})
await screencast.send('Page.startScreencast', { format: 'jpeg', quality: 90 })

/**
 * Each side has room for one waiter, and a new one replaces the last. Pictures that come after it
 * has resolved change nothing.
 */
const nextPicture = (side: keyof typeof pictures) => new Promise<void>(resolve => (pictures[side] = resolve))

/** Only one of the two pages moves at a time, or they would take each other's processors. */
async function msPerPicture(
  side: keyof typeof pictures,
  open: (path: string) => Promise<unknown>,
): Promise<number> {
  await open('/moving')
  const ms = await timed(async () => {
    for (let count = 0; count < 60; count++) await nextPicture(side)
  })
  // This page stands still, which leaves the processors to the other side. It also stays open for
  // the key measurements, where each key raises the number in its heading and so causes a picture.
  await open('/typing')
  return ms / 60
}
// A target of 1 / 0.8 allows 1.25 times the bare time for each picture, which is 80 percent of its
// rate.
await compare({
  what: 'the time between two pictures of a moving page in the pane, against a bare screencast',
  ours: () => msPerPicture('ours', ours.open),
  baseline: () => msPerPicture('bare', bare.open),
  target: { times: 1 / 0.8 },
  rounds: 5,
})

/**
 * The engine writes its debug port on the first line of this file. Through it Playwright reaches
 * the application's window itself, so keys take the way that a person's would.
 */
const port = readFileSync(join(folder, 'Partitions/orvo-app/DevToolsActivePort'), 'utf8').split('\n')[0]
const person = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
const [pane] = person.contexts().flatMap(context => context.pages())
// The view covers the window from its corner to 1280 by 800, so this click lands in it and gives
// it the focus for the keys.
await pane?.mouse.click(100, 100)
async function keyToPicture(side: keyof typeof pictures, press: () => unknown): Promise<number> {
  // Lets pictures of the previous key pass, which would otherwise end this measurement too early.
  await sleep(300)
  return timed(() => {
    // The wait is set up before the key is pressed, and the press itself is not awaited, so the
    // time ends with the picture.
    const picture = nextPicture(side)
    void press()
    return picture
  })
}
await compare({
  what: 'from a key to its picture in the pane',
  ours: () => keyToPicture('ours', () => pane?.keyboard.press('a')),
  baseline: () => keyToPicture('bare', () => bare.page.keyboard.press('a')),
  target: { times: 2 },
  rounds: 15,
})
await Promise.all([person.close(), ours.close(), bare.close()])

async function endThree(start: typeof startOurs | typeof startBare): Promise<number> {
  // The three starts happen outside the timed part, and the closing runs side by side.
  const three = await Promise.all([start(), start(), start()])
  return timed(() => Promise.all(three.map(browser => browser.close())))
}
await compare({
  what: 'ending three browsers, of the 2500 ms that a quit gives the runtime',
  ours: () => endThree(startOurs),
  baseline: () => endThree(startBare),
  target: { ms: 1500 },
  rounds: 3,
})

await web.engines.endAll()
server.close()
await rm(folder, { recursive: true, force: true, maxRetries: 10 })
