/*
 * Times how long the built application takes until it logs that its window is ready, against
 * Chromium loading a tiny page from a local server. Each run gets a new home folder, so that no
 * profile or cache of an earlier run helps it. Both clocks stop before the processes are ended and
 * the folder is removed.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { childEnvironment } from '../src/node/child-environment.ts'
import { compare } from './runner.ts'

/**
 * The first callback runs before its frame is painted, the second before the next one, so by the
 * time of the request a frame has had its turn.
 */
const PAGE = `<!doctype html><title>x</title><p>x</p>
<script>requestAnimationFrame(() => requestAnimationFrame(() => fetch('/painted')))</script>`

await compare({
  what: "from the application's start to its first paint, against bare Chromium with an empty page",
  ours: () =>
    inNewHome(async home => {
      const env = {
        ...childEnvironment(),
        HOME: home,
        ORVO_USER_DATA: join(home, 'data'),
        ORVO_E2E_WINDOW_MODE: 'hidden',
      }
      const started = performance.now()
      const app = spawn(process.execPath, [resolve('dist/main/index.js')], {
        env,
        stdio: ['ignore', 'pipe', 'ignore'],
      })
      for await (const output of app.stdout) if (String(output).includes('window.ready_to_show')) break
      const ms = performance.now() - started
      // Listens before the kill, so that the exit cannot be missed.
      const exited = once(app, 'exit')
      app.kill()
      await exited
      return ms
    }),
  baseline: () =>
    inNewHome(async home => {
      const server = createServer((_request, response) => {
        // The request for `/painted` gets the page as well; only its arrival matters.
        response.setHeader('content-type', 'text/html').end(PAGE)
      }).listen(0, '127.0.0.1')
      await once(server, 'listening')
      const { port } = server.address() as AddressInfo
      const painted = new Promise<void>(resolve => {
        server.on('request', ({ url }) => url === '/painted' && resolve())
      })
      const started = performance.now()
      const flags = ['--headless=new', '--no-first-run', `--user-data-dir=${home}`]
      // Chromium refuses to start as root while its sandbox is on.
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
      // `detached` made the browser the leader of its own process group, and the negative number
      // addresses that whole group, helpers included.
      if (engine.pid) process.kill(-engine.pid, 'SIGKILL')
      await exited
      // Connections kept alive would otherwise hold the server open after `close`.
      server.closeAllConnections()
      server.close()
      return ms
    }),
  target: { times: 2 },
})

async function inNewHome(run: (home: string) => Promise<number>): Promise<number> {
  const home = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  try {
    return await run(home)
  } finally {
    // Retries help when a process that is just ending still leaves a file in the folder while it
    // is being emptied.
    await rm(home, { recursive: true, force: true, maxRetries: 10 })
  }
}
