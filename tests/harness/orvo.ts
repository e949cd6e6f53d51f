import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import { childEnvironment } from '../../src/node/child-environment.ts'
import { systemPaths } from '../../src/platform/node/system-paths.ts'
import { MAIN } from './built-files.ts'
import { giveTo, type SystemUser } from './ordinary-user.ts'
import { isRunning } from './processes.ts'

/** A started application, which may or may not come to show something. */
export interface OrvoProcess {
  /** All its pages: message boxes and file dialogs are pages too, at https://orvo/. */
  pages(): Page[]
  /** Waits for a page whose address begins so. */
  pageAt(address: string): Promise<Page>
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

export interface Orvo extends OrvoProcess {
  /** The interface. */
  readonly page: Page
}

export interface StartOptions {
  /** A home folder that outlives the application, for tests that start it again. Its maker removes it. */
  home?: string
  env?: Record<string, string>
  args?: string[]
  /** The application's folder; the repository's own build without it. */
  program?: string
  /** Who starts it, and is given the home folder; the tests' own user without it. */
  user?: SystemUser
}

export const INTERFACE = 'https://app/'
/** How long any one step may take. It ends a wait that would never end, and must not fail a busy machine. */
export const PATIENCE_MS = 60_000

/**
 * Starts the built application without a window, in a home folder of its own, and waits for its interface.
 * Follow it with `onTestFinished(orvo.end)` or `afterAll(orvo.end)`.
 */
export async function startOrvo(options: StartOptions = {}): Promise<Orvo> {
  const orvo = launchOrvo(options)
  try {
    return { ...orvo, page: await orvo.pageAt(INTERFACE) }
  } catch (error) {
    await orvo.quit()
    throw error
  }
}

/** The same for an application that is to show something else, or nothing. */
export function launchOrvo({ home, env = {}, args = [], program, user }: StartOptions = {}): OrvoProcess {
  const folder = home ?? mkdtempSync(join(tmpdir(), 'orvo-home-'))
  const root = join(folder, 'data')
  mkdirSync(join(folder, 'tmp'), { recursive: true })
  // Left by an earlier start in the same home, they name ports that are closed.
  for (const file of portFiles(folder)) rmSync(file, { force: true })
  if (user) giveTo(user, folder)
  const app = spawn(process.execPath, [program ?? MAIN, ...args], {
    env: { ...childEnvironment(), ...homeVariables(folder), ...HIDDEN, ORVO_USER_DATA: root, ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
    ...user,
  })
  let printed = ''
  for (const stream of [app.stdout, app.stderr]) {
    stream.setEncoding('utf8').on('data', text => {
      printed += text
    })
  }
  const exited = once(app, 'exit').then(([code]): number | null => code)
  const engines = enginesIn(folder)

  async function quit(): Promise<number | null> {
    app.kill('SIGTERM')
    await Promise.race([exited, sleep(PATIENCE_MS / 4, undefined, { ref: false })])
    app.kill('SIGKILL')
    const code = await exited
    // What a killed engine's helpers still write is found only by looking again.
    if (!home) await rm(folder, { recursive: true, force: true, maxRetries: 10 })
    return code
  }

  return {
    pages: engines.pages,
    async pageAt(address) {
      const lives = () => app.exitCode === null && app.signalCode === null
      const page = await engines.pageAt(address, lives)
      if (page) return page
      throw new Error(`Orvo ${lives() ? 'runs' : 'ended'} without ${address}. It printed:\n${printed}`)
    },
    root,
    pid: app.pid ?? 0,
    printed: () => printed,
    exited,
    quit,
    end: async () => void (await quit()),
  }
}

/** The application that another one has started in its own place, in the same home folder. */
export async function successorIn(home: string): Promise<{ page: Page; end: () => Promise<void> }> {
  const page = await enginesIn(home).pageAt(INTERFACE, () => true)
  if (!page) throw new Error('No application has started again.')
  const session = await page.context().browser()?.newBrowserCDPSession()
  const { processInfo = [] } = (await session?.send('SystemInfo.getProcessInfo')) ?? {}
  const engine = processInfo.find(({ type }) => type === 'browser')?.id
  const pid = Number(execFileSync('ps', ['-o', 'ppid=', '-p', String(engine)], { encoding: 'utf8' }))
  return {
    page,
    async end() {
      process.kill(pid, 'SIGTERM')
      while (isRunning(pid)) await sleep(20)
    },
  }
}

/** The web engines that run in a home folder. Each tells its debug port in a file. */
function enginesIn(home: string) {
  const browsers = new Map<string, Browser>()
  const pages = () =>
    [...browsers.values()].flatMap(browser => browser.contexts().flatMap(context => context.pages()))

  async function connectNew(): Promise<void> {
    for (const file of portFiles(home)) {
      const port = portIn(file)
      if (!port || browsers.has(port)) continue
      // Between its file and its port an engine needs a moment; an ended one leaves its file behind.
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined)
      if (!browser) continue
      for (const context of browser.contexts()) context.setDefaultTimeout(PATIENCE_MS)
      browsers.set(port, browser)
      browser.on('disconnected', () => browsers.delete(port))
    }
  }

  return {
    pages,
    async pageAt(address: string, goOn: () => boolean): Promise<Page | undefined> {
      const end = Date.now() + PATIENCE_MS
      while (Date.now() < end && goOn()) {
        await connectNew()
        const page = pages().find(page => page.url().startsWith(address))
        if (page) return page
        await sleep(20)
      }
      return undefined
    },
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
    TMPDIR: join(home, 'tmp'),
  }
}

/** The main window's engine, and those that showed a box before it. */
function portFiles(home: string): string[] {
  const { cache } = systemPaths(homeVariables(home))
  const boxes = namesIn(cache).filter(name => name.startsWith('dialogs-'))
  const profiles = [join(home, 'data/Partitions/orvo-app'), ...boxes.map(name => join(cache, name))]
  return profiles.map(profile => join(profile, 'DevToolsActivePort'))
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return [] // Not made yet.
  }
}

function portIn(file: string): string | undefined {
  try {
    return /^(\d+)\n/.exec(readFileSync(file, 'utf8'))?.[1]
  } catch {
    return undefined // Not written yet.
  }
}
