/** Where a command's programs are found; none of these folders lies in a workspace. */
export const CURATED_PATH = '/usr/bin:/bin:/usr/sbin:/sbin:/opt/homebrew/bin:/usr/local/bin'

/** What no command may run: it would act outside the sandbox, widen it, or last beyond the command. */
export const DEFAULT_EXEC_DENY_PATHS: readonly string[] = [
  '/usr/bin/open',
  '/usr/bin/osascript',
  '/usr/bin/automator',
  '/usr/bin/security',
  '/usr/bin/sudo',
  '/usr/bin/su',
  '/usr/bin/login',
  '/bin/launchctl',
  '/usr/bin/launchctl',
  '/usr/bin/at',
  '/usr/bin/atrm',
  '/usr/bin/crontab',
  '/usr/bin/sqlite3',
  '/usr/sbin/spctl',
  '/usr/bin/csrutil',
  '/usr/libexec/PlistBuddy',
  '/usr/bin/defaults',
  '/usr/bin/sandbox-exec',
  '/usr/bin/systemsetup',
  '/usr/bin/dscl',
]

/** A set of names out of a text that lists them. */
export const names = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/))

/** The text after the last slash. */
export const baseName = (token: string): string => token.slice(token.lastIndexOf('/') + 1)

export const EXEC_DENY_BASENAMES: readonly string[] = DEFAULT_EXEC_DENY_PATHS.map(baseName)
