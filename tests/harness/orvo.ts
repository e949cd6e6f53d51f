import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import { childEnvironment } from '../../src/node/child-environment.ts'

export interface Orvo {
  /** The interface. */
  readonly page: Page
  /** All pages of the engine: message boxes and file dialogs are pages too, at https://orvo/. */
  pages(): Page[]
  /** The data folder. */
  readonly root: string
  readonly pid: number
  /** What the application has printed so far. */
  printed(): string
  /** Its exit code, once it has ended; null when it was killed. */
  readonly exited: Promise<number | null>
  /** Asks it to quit and kills it if it does not. Answers as `exited` does. */
  quit(): Promise<number | null>
  /** The same for hooks, which want no answer. */
  end(): Promise<void>
}

export interface StartOptions {
  /** A home folder that outlives the application, for tests that start it again. Its maker removes it. */
  home?: string
  env?: Record<string, string>
  args?: string[]
}

const PATIENCE_MS = 60_000

/**
 * Starts the built application without a window, in a home folder of its own, and waits for its interface.
 * Follow it with `onTestFinished(orvo.end)` or `afterAll(orvo.end)`.
 */
export async function startOrvo({ home, env = {}, args = [] }: StartOptions = {}): Promise<Orvo> {
  const folder = home ?? mkdtempSync(join(tmpdir(), 'orvo-home-'))
  const root = join(folder, 'data')
  const portFile = join(root, 'Partitions/orvo-app/DevToolsActivePort')
  // Left by an earlier start in the same home, it names a port that is closed.
  rmSync(portFile, { force: true })
  const app = spawn(process.execPath, [join(import.meta.dirname, '../../dist/main/index.js'), ...args], {
    env: { ...childEnvironment(), ...homeVariables(folder), ...HIDDEN, ORVO_USER_DATA: root, ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let printed = ''
  for (const stream of [app.stdout, app.stderr]) {
    stream.setEncoding('utf8').on('data', text => {
      printed += text
    })
  }
  const exited = once(app, 'exit').then(([code]): number | null => code)

  async function quit(): Promise<number | null> {
    app.kill('SIGTERM')
    await Promise.race([exited, sleep(PATIENCE_MS / 4, undefined, { ref: false })])
    app.kill('SIGKILL')
    const code = await exited
    if (!home) rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
    return code
  }

  /** Asks again and again until there is an answer. */
  async function wait<T>(what: string, look: () => T | undefined): Promise<T> {
    const end = Date.now() + PATIENCE_MS
    const lives = () => app.exitCode === null && app.signalCode === null
    while (Date.now() < end && lives()) {
      const found = look()
      if (found !== undefined) return found
      await sleep(20)
    }
    throw new Error(`Orvo ${lives() ? 'runs' : 'ended'} without ${what}. It printed:\n${printed}`)
  }

  try {
    const port = await wait('a debug port', () => portIn(portFile))
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    const pages = () => browser.contexts().flatMap(context => context.pages())
    const page = await wait('its interface', () =>
      pages().find(page => page.url().startsWith('https://app/')),
    )
    return {
      page,
      pages,
      root,
      pid: app.pid ?? 0,
      printed: () => printed,
      exited,
      quit,
      end: async () => void (await quit()),
    }
  } catch (error) {
    await quit()
    throw error
  }
}

const HIDDEN = { ORVO_E2E_WINDOW_MODE: 'hidden', ORVO_E2E_DEBUG_PORT: '0' }

/** Keeps the developer's own files and keys out of reach. */
function homeVariables(home: string): Record<string, string> {
  return {
    HOME: home,
    XDG_CONFIG_HOME: join(home, 'config'),
    XDG_DATA_HOME: join(home, 'share'),
    XDG_CACHE_HOME: join(home, 'cache'),
  }
}

function portIn(file: string): string | undefined {
  try {
    return /^(\d+)\n/.exec(readFileSync(file, 'utf8'))?.[1]
  } catch {
    return undefined // Not written yet.
  }
}
