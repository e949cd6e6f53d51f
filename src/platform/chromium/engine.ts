import { type ChildProcess, spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'
import type { Duplex, Readable, Writable } from 'node:stream'
import { fault } from '../fault.ts'
import { log } from '../log.ts'
import { openPipe, type Pipe, type Session } from './pipe.ts'

/** One running Chromium: commands to the engine as a whole, and through `session` to its pages. */
export interface Engine extends Pipe {
  readonly hidden: boolean
  /** "156.0.8078.159" */
  readonly version: string
  /** Settles when the process has ended, asked or not. */
  readonly ended: Promise<{ code: number | null; signal: string | null }>
  /** True from the first `end()` on: an end after that is no crash. */
  readonly ending: boolean
  /** Asks the engine to end, so that cookies and storage are written, and kills it after two seconds. */
  end(): Promise<void>
  /** Starts the program once more on this engine's profile, which opens a window in this engine. */
  handOver(flags: readonly string[]): void
}

export interface EngineOptions {
  /** The profile's folder; the engine makes it. */
  profile: string
  /** Runs headless. */
  hidden: boolean
  flags: readonly string[]
  env: Readonly<Record<string, string | undefined>>
}

const commonFlags = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  '--hide-crash-restore-bubble',
  // With it, going back pauses no request and stops before it commits: the layer would not see it.
  '--disable-features=BackForwardCache',
]

const macPrograms = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
]
const pathPrograms = ['chromium', 'chromium-browser', 'google-chrome']

/** The program to start, or null. `ORVO_BROWSER` wins, and when it names nothing that runs, nothing else is tried. */
export function findEngine(env: EngineOptions['env'], os: string = process.platform): string | null {
  if (env.ORVO_BROWSER)
    return isAbsolute(env.ORVO_BROWSER) && runs(env.ORVO_BROWSER) ? env.ORVO_BROWSER : null
  const folders = (env.PATH ?? '').split(delimiter).filter(isAbsolute)
  const onPath = pathPrograms.flatMap(name => folders.map(folder => join(folder, name)))
  const own = env.HOME ? macPrograms.map(program => join(env.HOME ?? '', program)) : []
  return [...(os === 'darwin' ? [...macPrograms, ...own] : []), ...onPath].find(runs) ?? null
}

function runs(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** A page of the layer itself (message box, file dialog, clipboard, notification), at an address of its own below https://orvo/. */
export interface OwnPage extends Session {
  /** Settles once the person, `close` or the end of the engine has taken the page away; never fails. */
  readonly closed: Promise<void>
  close(): void
}

export interface OwnPageOptions {
  html: string
  /** The size of the window that shows it; null for a page that nobody sees. */
  window: { width: number; height: number } | null
  /** Runs before the document loads: the place for `Runtime.addBinding` and listeners. */
  prepare?(session: Session): Promise<void>
}

/** Every engine of the application; made once, by `createEngines` of engines.ts. */
export interface Engines {
  /** True in the test mode without windows. */
  readonly hidden: boolean
  /** "" until an engine has run. */
  readonly version: string
  /** Whether an engine runs that `openOwn` would use without starting one. */
  readonly running: boolean
  /**
   * Opens a page in the main window's engine, or, while there is none, in a throw-away engine that is started for it.
   * Fails with NO_ENGINE, or with NO_DISPLAY when a window was wished and nobody could see it.
   */
  openOwn(options: OwnPageOptions): Promise<OwnPage>
  /** Ends every engine, the tasks' too; later ones can start again. */
  endAll(): Promise<void>
}
