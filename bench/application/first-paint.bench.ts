/*
 * Measures how long the application takes to paint its home screen, first against a bare Chromium
 * with an empty page, then with 1,000 stored tasks against none. In the first comparison every run
 * gets a fresh home folder, so each start is a first one. The second prepares two homes beforehand
 * and starts the application in them again and again. Both folders therefore have to outlive the
 * whole comparison, which is why the two inNewHome calls are nested around it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { childEnvironment } from '../../src/node/child-environment.ts'
import { INTERFACE, launchOrvo } from '../../tests/harness/orvo.ts'
import { completeFirstRun, startReadyOrvo } from '../../tests/harness/ready-orvo.ts'
import { compare } from '../runner.ts'

const STORED_TASKS = 1000

/**
 * The inner callback runs a frame after the outer one, so the request to /painted stands for a
 * drawn frame and not merely for a parsed page.
 */
const PAGE = `<!doctype html><title>x</title><p>x</p>
<script>requestAnimationFrame(() => requestAnimationFrame(() => fetch('/painted')))</script>`

/** In the page: when its headline was painted, by the wall clock. The dots behind it come sooner and do not count. */
const HEADLINE_PAINTED_AT = `new Promise(resolve => {
  new PerformanceObserver(paints => {
    const text = paints.getEntries().find(({ element }) => element?.closest('main'))
    if (text) resolve(performance.timeOrigin + text.startTime)
  }).observe({ type: 'largest-contentful-paint', buffered: true })
})`

await compare({
  what: "from the application's start until the home screen is painted, against bare Chromium with an empty page",
  ours: () => inNewHome(firstPaint),
  baseline: () =>
    inNewHome(async home => {
      const server = createServer((_request, response) => {
        response.setHeader('content-type', 'text/html').end(PAGE)
      }).listen(0, '127.0.0.1')
      await once(server, 'listening')
      const { port } = server.address() as AddressInfo
      const painted = new Promise<void>(resolve => {
        server.on('request', ({ url }) => url === '/painted' && resolve())
      })
      const started = performance.now()
      const flags = ['--headless=new', '--no-first-run', `--user-data-dir=${home}`]
      // Chromium refuses to start its sandbox as root, as in many containers.
      if (process.getuid?.() === 0) flags.push('--no-sandbox')
      const engine = spawn(process.env.ORVO_BROWSER ?? 'chromium', [...flags, `http://127.0.0.1:${port}/`], {
        env: { ...childEnvironment(), TMPDIR: home },
        stdio: 'ignore',
        detached: true,
      })
      await painted
      const ms = performance.now() - started
      // Its helpers write into the folder until they are gone, too.
      const exited = once(engine, 'exit')
      // A negative id signals the whole process group, which the engine leads because it was
      // spawned detached. Its helpers end with it.
      if (engine.pid) process.kill(-engine.pid, 'SIGKILL')
      await exited
      server.closeAllConnections()
      server.close()
      return ms
    }),
  target: { times: 2 },
})

await inNewHome(empty =>
  inNewHome(async full => {
    const orvo = await startReadyOrvo({ home: full, fixture: 'reply' })
    for (let made = 0; made < STORED_TASKS; made++) await orvo.createTask({ title: `Task ${made}` })
    await orvo.end()
    // The empty home goes through one start and end as well, so the two homes differ in their
    // tasks and not in having been used before.
    await (await startReadyOrvo({ home: empty, fixture: 'reply' })).end()
    await compare({
      what: `the first paint with ${STORED_TASKS} stored tasks, against that with none`,
      ours: () => firstPaint(full),
      baseline: () => firstPaint(empty),
      target: { times: 1.1 },
    })
  }),
)

async function firstPaint(home: string): Promise<number> {
  completeFirstRun(join(home, 'data'))
  // The wall clock, because the page reports its paint as timeOrigin plus startTime, which counts
  // from the same epoch. performance.now() has another origin in each process.
  const started = Date.now()
  const orvo = launchOrvo({ home })
  try {
    // Connecting to the page slows it down, so that waits until it has painted.
    while (!orvo.printed().includes('window.ready_to_show')) await sleep(100)
    await sleep(1000)
    const page = await orvo.pageAt(INTERFACE)
    // The observer asks for buffered entries, so a paint from before the connection is still
    // reported with its own time, and the waiting above does not count.
    return (await page.evaluate<number>(HEADLINE_PAINTED_AT)) - started
  } finally {
    await orvo.end()
  }
}

async function inNewHome<T>(run: (home: string) => Promise<T>): Promise<T> {
  const home = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  try {
    return await run(home)
  } finally {
    await rm(home, { recursive: true, force: true, maxRetries: 10 })
  }
}
