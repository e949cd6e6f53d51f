import { type ExecFileException, execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { promisify } from 'node:util'
import { BRAND } from '../../../shared/brand.ts'

const OSASCRIPT = '/usr/bin/osascript'
/** As long as an app may take for one event. Most of it is for the person, whom macOS asks for permission meanwhile. */
const DEFAULT_TIMEOUT_MS = 120_000
const MAX_OUTPUT_BYTES = 4 * 1024 * 1024

type AutomationErrorKind = 'timeout' | 'denied' | 'failed' | 'missing-app'

/** Its sentence is always one of ours: what a script or an app says may quote the person's data. */
export class AutomationError extends Error {
  override name = 'AutomationError'
  readonly kind: AutomationErrorKind

  constructor(kind: AutomationErrorKind, message: string) {
    super(message)
    this.kind = kind
  }
}

export interface JxaRun {
  /** JavaScript for Automation, with a function `main` that takes the arguments and returns one JSON text. */
  script: string
  args?: readonly string[]
  timeoutMs?: number
}

/**
 * What the script printed, parsed; `undefined` when it printed nothing. Every account of the Mac can list the arguments
 * of our processes, and a mail's text is among the data: so all goes through standard input, where osascript looks for
 * its script when it is given neither a file nor "-e" (man osascript).
 */
export async function runJxa(
  { script, args = [], timeoutMs = DEFAULT_TIMEOUT_MS }: JxaRun,
  program = OSASCRIPT,
): Promise<unknown> {
  let printed: string
  try {
    const running = promisify(execFile)(program, ['-l', 'JavaScript'], {
      env: { PATH: '/usr/bin:/bin' },
      timeout: timeoutMs,
      killSignal: 'SIGKILL',
      maxBuffer: MAX_OUTPUT_BYTES,
    })
    const { stdin } = running.child
    // A program that ends before it has read everything is judged by its exit.
    stdin?.on('error', () => {})
    stdin?.end(`${script}\nfunction run() { return main(${literalOf(args)}) }\n`)
    const { stdout } = await running
    printed = stdout.trim()
  } catch (failure) {
    throw classify(failure as ExecFileException)
  }
  try {
    return printed === '' ? undefined : JSON.parse(printed)
  } catch {
    throw new AutomationError('failed', 'The Mac app returned something unreadable.')
  }
}

/**
 * Plain data as JavaScript. Only ASCII: osascript may take a script's text for one in the Mac's old encoding, and older
 * engines end a string at some line separators.
 */
const literalOf = (data: unknown): string =>
  JSON.stringify(data).replace(
    /[^ -~]/g,
    character => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )

/** By the Apple Event error numbers in the error output. The failure's own message names only the program. */
function classify({ killed, code, stderr = '' }: ExecFileException): AutomationError {
  const says = (...signs: string[]) => signs.some(sign => stderr.includes(sign))
  // -1712: the app itself did not answer an event in time.
  if (killed || code === 'ETIMEDOUT' || says('-1712'))
    return new AutomationError('timeout', 'The Mac app did not respond in time.')
  if (says('-1743', 'Not authorized')) {
    // macOS asks, and lists the permission, in the name of the program that started us.
    const remedy = `Grant it in System Settings › Privacy & Security › Automation, under the program that started ${BRAND.name}, such as Terminal.`
    return new AutomationError('denied', `${BRAND.name} is not allowed to control this app. ${remedy}`)
  }
  if (says('-1728')) return new AutomationError('failed', 'That mailbox, calendar, or item does not exist.')
  if (says('-600', "Can't get application")) {
    return new AutomationError('missing-app', 'That app is not available on this Mac.')
  }
  return new AutomationError('failed', 'The Mac app could not complete that request.')
}

export const appInstalled = (paths: readonly string[]): boolean => paths.some(path => existsSync(path))

export const isMac = (): boolean => process.platform === 'darwin'
