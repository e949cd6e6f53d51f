// Plain JavaScript: the set-up script asks too, before any package is installed.
import { accessSync, closeSync, constants, openSync, readSync, realpathSync, statSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'

/**
 * In the order in which they are tried. macOS hands an address that the person clicks to any running process of their
 * browser, also to ours if it is the same application. So what few people browse with comes first, and Chrome last.
 */
const MAC_APPLICATIONS = [
  'Google Chrome for Testing',
  'Google Chrome Beta',
  'Google Chrome Canary',
  'Chromium',
  'Brave Browser',
  'Microsoft Edge',
  'Vivaldi',
  'Google Chrome',
]
const PROGRAMS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'brave-browser',
  'microsoft-edge',
  'vivaldi',
]

/**
 * The Chromium-based browsers of this machine, the best first. `ORVO_BROWSER` wins: when it names nothing executable,
 * nothing else is tried.
 * @param {Readonly<Record<string, string | undefined>>} env
 * @returns {string[]}
 */
export function findEngines(env) {
  return candidates(env).filter(path => isExecutable(path) && !isSnap(path))
}

/** What to do where `findEngines` finds nothing. Ubuntu's own package of Chromium only brings a snap. */
export const HOW_TO_GET_AN_ENGINE =
  process.platform === 'darwin'
    ? 'No Chromium or Chrome was found. Install Google Chrome Beta, or name another browser in ORVO_BROWSER.'
    : 'No Chromium or Chrome was found that is no snap. Install Google Chrome’s own package, or name another browser in ORVO_BROWSER.'

/** @param {Readonly<Record<string, string | undefined>>} env */
function candidates(env) {
  const override = env.ORVO_BROWSER
  if (override) return isAbsolute(override) ? [override] : []
  if (process.platform === 'darwin') {
    const folders = ['/Applications', join(env.HOME ?? '/', 'Applications')]
    return MAC_APPLICATIONS.flatMap(name =>
      folders.map(folder => join(folder, `${name}.app/Contents/MacOS/${name}`)),
    )
  }
  const folders = (env.PATH ?? '').split(delimiter).filter(isAbsolute)
  return PROGRAMS.flatMap(name => folders.map(folder => join(folder, name)))
}

/** @param {string} path */
function isExecutable(path) {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/**
 * A snap can neither write into the data folder nor speak over the DevTools pipe. Its programs are links to one
 * launcher, and Ubuntu's `chromium-browser` is a script that starts them.
 * @param {string} path
 */
function isSnap(path) {
  if (`${path} ${realpathSync(path)}`.includes('/snap/')) return true
  const file = openSync(path, 'r')
  try {
    const start = Buffer.alloc(4096)
    readSync(file, start)
    return start.toString('latin1', 0, 2) === '#!' && start.includes('/snap/')
  } finally {
    closeSync(file)
  }
}
