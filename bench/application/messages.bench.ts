/*
 * Compares the application's bridge between page and main process with a bare DevTools binding, by
 * 10,000 small messages there and back and by 25 MiB in each direction. Both pages run the same
 * script and are wrapped as a Line, so each measurement is written once and runs on either. The
 * pages are opened once and shared by all three comparisons. A measurement therefore takes over
 * `heard` before it sends anything, and no two may overlap on one page.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startEngine } from '../../src/platform/chromium/engines/engine.ts'
import { findEngines } from '../../src/platform/chromium/engines/find-engines.mjs'
import bridge from '../../src/platform/chromium/injected/bridge.fixture.ts?script'
import { createWeb } from '../../src/platform/chromium/web.ts'
import { hiddenWeb } from '../../src/platform/chromium/web-options.fixture.ts'
import { compare, type Run } from '../runner.ts'

const MANY = 10_000
/**
 * That is 26,214,400 characters. The page recognises a large text by this length alone, so what is
 * sent to it must match exactly.
 */
const LARGE = 25 * 2 ** 20

/** Both pages do the same work; they differ in what carries their texts to this process, as `up`, and back. */
const PAGE = `
  let back = 0
  const began = {}
  function down(text) {
    if (text === 'many') {
      back = 0
      began.many = performance.now()
      for (let n = 0; n < ${MANY}; n++) up('message ' + n)
    } else if (text === 'large') up('x'.repeat(${LARGE}))
    else if (text.length === ${LARGE}) up('got it')
    else if (++back === ${MANY}) up('all ' + (performance.now() - began.many))
  }`

/** One page, as this process speaks with it. */
interface Line {
  down(text: string): void
  /**
   * Replaced by each measurement. The listeners look it up anew for every text, so the latest one
   * takes effect without subscribing again.
   */
  heard: (text: string) => void
}

const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
// Packaged, it opens no debug port.
const web = createWeb({ ...hiddenWeb(folder), packaged: true })

async function ours(): Promise<Line> {
  const file = join(folder, 'bridge.js')
  writeFileSync(file, bridge)
  // `up` may be defined after the shared script, because that script calls it only from inside
  // down, which runs once a text arrives.
  const body = Buffer.from(
    `<script>${PAGE}; const up = text => api.send('up', text); api.on('down', down)</script>`,
  )
  web.scheme.serve(async () => ({ status: 200, headers: { 'content-type': 'text/html' }, body }))
  const { page } = await web.windows.open({
    width: 800,
    height: 600,
    minWidth: 1,
    minHeight: 1,
    bridge: file,
    developerTools: false,
    look: { titleBar: 'hidden', background: '#ffffff' },
  })
  const line: Line = { down: text => page.send('down', text), heard: () => {} }
  web.messages.on('up', (_, text) => line.heard(String(text)))
  await page.load('app://app/')
  return line
}

const engine = await startEngine({
  program: findEngines(process.env)[0] ?? '',
  env: process.env,
  profile: join(folder, 'bare'),
  hidden: true,
  colorScheme: 'light dark',
  flags: ['about:blank'],
  signal: new AbortController().signal,
})

async function bare(): Promise<Line> {
  const { targetInfos } = await engine.send('Target.getTargets')
  const targetId = targetInfos.find(({ type }) => type === 'page')?.targetId ?? ''
  const { sessionId } = await engine.send('Target.attachToTarget', { targetId, flatten: true })
  const session = engine.session(sessionId)
  await session.send('Runtime.enable')
  // This puts a global function `up` into the page. Each call of it with a string comes back here
  // as a Runtime.bindingCalled event.
  await session.send('Runtime.addBinding', { name: 'up' })
  await session.send('Runtime.evaluate', { expression: PAGE })
  const line: Line = {
    // JSON.stringify makes the text a valid string literal, so quotes and line breaks in it cannot
    // end the expression early. The reply is not awaited, as the page answers through `up`.
    down: text => void session.send('Runtime.evaluate', { expression: `down(${JSON.stringify(text)})` }),
    heard: () => {},
  }
  session.on('Runtime.bindingCalled', ({ payload }) => line.heard(payload))
  return line
}

const lines = { ours: await ours(), baseline: await bare() }

/** Times the same on both pages. */
function both(run: (line: Line) => Promise<number>): { ours: Run; baseline: Run } {
  return { ours: () => run(lines.ours), baseline: () => run(lines.baseline) }
}

await compare({
  what: `${MANY} small messages from the page to the main process and back, against a bare DevTools binding`,
  target: { times: 1 },
  ...both(
    line =>
      new Promise(resolve => {
        // Each small message is sent straight back. When the page has counted 10,000 of them it
        // sends its own elapsed time: 'all 812.5' resolves to 812.5. So the page's clock measures
        // the whole round, including the sending loop.
        line.heard = text => (text.startsWith('all ') ? resolve(Number(text.slice(4))) : line.down(text))
        line.down('many')
      }),
  ),
})

/** Sends a text and waits until another has come back. */
const exchange = (text: string) => (line: Line) =>
  new Promise<number>(resolve => {
    const started = performance.now()
    // Any text ends the exchange, since the page sends exactly one: 25 MiB in answer to 'large',
    // or 'got it' in answer to 25 MiB.
    line.heard = () => resolve(performance.now() - started)
    line.down(text)
  })
await compare({ what: '25 MiB from the page', target: { ms: 1500 }, ...both(exchange('large')) })
await compare({ what: '25 MiB to the page', target: { ms: 1500 }, ...both(exchange('x'.repeat(LARGE))) })

// The bare engine's profile lies in the folder, so both engines end before it is removed.
await Promise.all([web.engines.endAll(), engine.end()])
rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
