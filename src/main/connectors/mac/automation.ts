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
  /** JavaScript for Automation, with a `run` handler that takes the arguments and returns one JSON text. */
  script: string
  args?: readonly string[]
  timeoutMs?: number
}

/** What the script printed, parsed; `undefined` when it printed nothing. */
export async function runJxa(
  { script, args = [], timeoutMs = DEFAULT_TIMEOUT_MS }: JxaRun,
  program = OSASCRIPT,
): Promise<unknown> {
  // Options end at the first plain argument. Before that, an id such as "-e…" would be run as code.
  const endOfOptions = args[0]?.startsWith('-') ? ['--'] : []
  let printed: string
  try {
    const { stdout } = await promisify(execFile)(
      program,
      ['-l', 'JavaScript', '-e', script, ...endOfOptions, ...args],
      {
        env: { PATH: '/usr/bin:/bin' },
        timeout: timeoutMs,
        killSignal: 'SIGKILL',
        maxBuffer: MAX_OUTPUT_BYTES,
      },
    )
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
 * By the Apple Event error numbers in the error output. The failure's own message is not looked at: it repeats the
 * arguments, in which a subject like "Order 4-600" would pass for one.
 */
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
