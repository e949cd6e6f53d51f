import { once } from 'node:events'
import { mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Page as PersonsPage } from 'playwright-core'
import { onTestFinished, vi } from 'vitest'
import type { Page, Window } from '../contract.ts'
import bridge from './injected/bridge.fixture.ts?script'
import { createWeb, type Web, type WebOptions } from './web.ts'
import { hiddenWeb } from './web-options.fixture.ts'

/** Starts the Chromium part of the platform on scratch folders, headless. */
export function startWeb({ env, ...options }: Partial<WebOptions> = {}): Web & { root: string } {
  const root = mkdtempSync(join(tmpdir(), 'orvo-web-'))
  const usual = hiddenWeb(root)
  // A killed engine leaves its temporary files behind.
  const web = createWeb({ ...usual, ...options, env: { ...(env ?? usual.env), TMPDIR: root } })
  onTestFinished(async () => {
    await web.engines.endAll()
    rmSync(root, { recursive: true, force: true })
  })
  return { ...web, root }
}

/** Generous, for a busy machine: it only ends a wait that would never end. */
const HANG_MS = 100_000

/** Retries a check until it passes. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> => vi.waitFor(check, HANG_MS)

/** Opens the main window on documents that are given by their paths. */
export async function openWindow(
  web: Web & { root: string },
  documents: Record<string, string>,
  place?: { x: number; y: number },
): Promise<Window> {
  const path = join(web.root, 'bridge.js')
  writeFileSync(path, bridge)
  web.scheme.serve(async ({ url }) => {
    const text = documents[new URL(url).pathname]
    const headers = { 'content-type': 'text/html; charset=utf-8' }
    return { status: text === undefined ? 404 : 200, headers, body: Buffer.from(text ?? '') }
  })
  return web.windows.open({
    ...place,
    width: 1000,
    height: 700,
    minWidth: 400,
    minHeight: 300,
    bridge: path,
    developerTools: false,
    look: { titleBar: 'hidden', background: '#808080' },
  })
}

/** Connects to an engine through the port that tests may open. */
export async function connectTo(profile: () => string): Promise<Browser> {
  const port = await eventually(() => {
    const [, port] = /^(\d+)\n/.exec(readFileSync(join(profile(), 'DevToolsActivePort'), 'utf8')) ?? []
    // The file is there a moment before its content.
    if (!port) throw new Error('The engine has not told its port.')
    return port
  })
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`)
}

/** The window's page, driven from outside as a person would. */
export async function asPerson({ root }: { root: string }): Promise<PersonsPage> {
  const browser = await connectTo(() => join(root, 'Partitions/orvo-app'))
  onTestFinished(() => browser.close())
  const page = browser.contexts()[0]?.pages()[0]
  if (!page) throw new Error('The window has no page.')
  // Without a listener Playwright answers every dialog itself, and lets a held window close.
  page.on('dialog', () => {})
  return page
}

/** The process of the engine that runs on a profile. */
export const engineOf = (profile: string) =>
  Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1))

/** Starts a web server for this test; returns its origin. */
export async function serveWeb(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** Runs a statement in the page's own world, where its scripts run. */
export function inPage(page: Page, statement: string): Promise<unknown> {
  const script = `(async () => { ${statement} })().then(
    value => dispatchEvent(new CustomEvent('done', { detail: { value } })),
    error => dispatchEvent(new CustomEvent('done', { detail: { error: String(error) } })))`
  return page.run(
    `new Promise((resolve, reject) => {
      const end = ({ detail: { value, error } }) => error ? reject(new Error(error)) : resolve(value)
      addEventListener('done', end, { once: true })
      document.documentElement.append(Object.assign(document.createElement('script'), { textContent: ${JSON.stringify(script)} }))
    })`,
    { gesture: true, timeoutMs: HANG_MS },
  )
}
