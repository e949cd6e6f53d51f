import { spawn } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { childEnvironment } from '../../../node/child-environment.ts'
import { signalGroup } from '../../../node/process-groups.ts'
import { BRAND } from '../../../shared/brand.ts'
import { fault } from '../../fault.ts'
import { log } from '../../log.ts'
import { type CdpConnection, connectCdp } from '../cdp/cdp-connection.ts'
import { cachesOf } from './profile-folder.ts'
import { canHandOver } from './profile-singleton.ts'

/** One running Chromium: commands to the engine as a whole, and through `session` to its pages. */
export interface Engine extends CdpConnection {
  readonly hidden: boolean
  /** "156.0.8078.159" */
  readonly version: string
  /** True from the first `end()` on: an end after that is no crash. */
  readonly ending: boolean
  /** Settles when the process has ended, asked or not. */
  readonly ended: Promise<{ code: number | null; signal: string | null }>
  /** Asks the engine to end, so that cookies and storage are written, and kills it after two seconds. */
  end(): Promise<void>
  /**
   * Opens a window in this engine by starting the program again on the same profile, which hands over to it. Returns
   * false, and opens none, where a second start would not find the engine.
   */
  openWindow(flags: readonly string[]): boolean
}

type Environment = Readonly<Record<string, string | undefined>>

export interface EngineOptions {
  /** The Chromium to start. */
  program: string
  env: Environment
  /** The profile's folder. The engine makes one that is missing. */
  profile: string
  /** Runs headless. */
  hidden: boolean
  /** "dark", where its window is to be dark also before the page has painted. */
  colorScheme: string
  flags: readonly string[]
  /** Where crash dumps go; without it they stay in the profile. */
  dumps?: string | undefined
  /** Empties the web cache once the engine has ended. Cookies and storage stay. */
  emptyCache?: boolean
  /** Aborting kills an engine that is still starting: it has stored nothing, and may never answer. */
  signal: AbortSignal
}

/** How long an engine may take to write what it stores, once it is told to end. */
const END_MS = 2000
/** Only an engine that hangs takes so long to answer at all. */
const START_MS = 60_000
/** Chromium's exit code when another one runs on its profile. */
const PROFILE_IN_USE = 21

const DISABLED_FEATURES = [
  // A page restored from it makes no request, so request interception would not see it.
  'BackForwardCache',
  // It tries https first, and that attempt would be reported as the failure of an http site.
  'HttpsUpgrades',
  // Every window would load two web pages for the drop-down of an address bar that nobody sees.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
]

const COMMON_FLAGS = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  '--hide-crash-restore-bubble',
  // An error page would otherwise reload by itself, in the middle of the next navigation.
  '--disable-auto-reload',
  `--disable-features=${DISABLED_FEATURES.join()}`,
  // On a Mac the engine would ask the person to let it into their keychain.
  '--use-mock-keychain',
]

/** Each window would open with a bar across its page, which warns of one of our flags. */
const NO_WARNING_BARS = '--test-type'

export async function startEngine(options: EngineOptions): Promise<Engine> {
  const { program, profile, hidden } = options
  if (!hidden && !hasDisplay(options.env)) throw noDisplay()

  const env = childEnvironment({
    ...options.env,
    // By default crash dumps go to the folder of the person's own browser, where no purge of ours finds them.
    BREAKPAD_DUMP_LOCATION: options.dumps ?? join(profile, 'Crashpad'),
    // What `--disk-cache-dir` does not cover (shaders, fonts) stays beside the profiles, where a purge finds it.
    XDG_CACHE_HOME: join(dirname(profile), '.cache'),
    ...utf8Locale(options.env),
    // Until the page has painted, the engine fills its window with the colour of the desktop's theme. Where no settings
    // portal tells better, it also takes the desktop for a dark one, until the next start.
    ...(options.colorScheme === 'dark' && { GTK_THEME: 'Adwaita:dark' }),
  })
  const caches = cachesOf(profile)
  const flags = [
    `--user-data-dir=${profile}`,
    `--disk-cache-dir=${caches}`,
    NO_WARNING_BARS,
    ...sandboxFlags(),
  ]
  const child = spawn(
    program,
    [...COMMON_FLAGS, ...flags, ...(hidden ? ['--headless=new'] : []), ...options.flags],
    // Its own process group: Control+C in the terminal must reach only the application, which may refuse to quit.
    { env, detached: true, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] },
  )
  const [, , stderr, commands, answers] = child.stdio as [null, null, Readable, Writable, Readable]
  const cdp = connectCdp(commands, answers)

  let stderrTail = ''
  stderr.on('data', (text: Buffer) => {
    stderrTail = (stderrTail + text).slice(-2000)
  })
  const kill = () => void signalGroup(child.pid ?? 0, 'SIGKILL')
  const ended = new Promise<{ code: number | null; signal: string | null }>(resolve => {
    child.once('error', () => resolve({ code: null, signal: null }))
    child.once('exit', (code, signal) => {
      // Its helper processes write into the profile too, and the caller may be about to remove that.
      kill()
      const settle = () => resolve({ code, signal })
      if (options.emptyCache) rm(caches, { recursive: true, force: true }).then(settle, settle)
      else settle()
    })
  })

  const deadline = setTimeout(kill, START_MS)
  options.signal.addEventListener('abort', kill)
  const version = await Promise.race([
    cdp.send('Browser.getVersion').then(
      answer => answer.product.replace(/^.*\//, ''),
      // The pipe closes a moment before the process ends, and only the end says why.
      () => null,
    ),
    ended.then(() => null),
  ])
  clearTimeout(deadline)
  options.signal.removeEventListener('abort', kill)
  if (version === null) {
    kill()
    throw startFault((await ended).code, stderrTail)
  }

  let ending = false
  return {
    ...cdp,
    hidden,
    version,
    ended,
    get ending() {
      return ending
    },
    async end() {
      ending = true
      // It may end before it answers.
      cdp.send('Browser.close').catch(() => {})
      const deadline = setTimeout(kill, END_MS)
      await ended
      clearTimeout(deadline)
    },
    openWindow(more) {
      if (!canHandOver(profile)) return false
      const second = spawn(program, [...flags, ...more], { env, detached: true, stdio: 'ignore' })
      second.once('error', error => log('error', 'platform.window_failed', { error }))
      second.unref()
      // If the engine ends just now, the second start finds none and would stay on the profile as an engine of its own.
      ended.then(() => second.kill('SIGKILL'))
      return true
    },
  }
}

function startFault(code: number | null, stderrTail: string): Error {
  // For its socket. The exit code says `PROFILE_IN_USE` then, too.
  if (stderrTail.includes('Failed to create socket directory')) {
    return fault('NO_ENGINE', `The web engine cannot write to the temporary folder, ${tmpdir()}.`)
  }
  // On a profile that is in use, a start with a window hands over to the running engine and exits with 0.
  if (code === PROFILE_IN_USE || code === 0) {
    return fault('PROFILE_BUSY', `Another ${BRAND.name} is running on this data folder.`)
  }
  if (/display|X server|ozone/i.test(stderrTail)) return noDisplay()
  const reason = stderrTail.trim().split('\n').at(-1)
  return fault('NO_ENGINE', `The web engine did not start (${reason || `code ${code}`}).`)
}

const noDisplay = () => fault('NO_DISPLAY', 'There is no display to open a window on.')

const hasDisplay = (env: Environment) =>
  process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)

let warned = false

/** Chromium refuses to run as root with its sandbox. */
function sandboxFlags(): string[] {
  if (process.getuid?.() !== 0) return []
  if (!warned) log('warn', 'platform.engine_unsandboxed', { reason: 'running as root' })
  warned = true
  return ['--no-sandbox']
}

/** Without one, a file's path with an "ü" in it ends the messages between the engine and us. */
function utf8Locale({ LC_ALL, LC_CTYPE, LANG }: Environment): Environment {
  const isUtf8 = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '')
  return process.platform === 'linux' && !isUtf8 ? { LC_ALL: 'C.UTF-8' } : {}
}
