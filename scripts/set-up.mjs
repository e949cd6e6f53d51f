// Puts in place what Orvo needs and this machine lacks. Runs before any package is installed, so it may
// import only plain JavaScript without packages, and before every start, so it must be quick when all is there.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { TRIAL, whyBwrapFails } from '../src/node/sandbox/linux/bwrap-trial.mjs'
import { findEngines, HOW_TO_GET_AN_ENGINE } from '../src/platform/chromium/engines/find-engines.mjs'

const root = fileURLToPath(new URL('..', import.meta.url))

/** What tests and benchmarks start on Linux besides the application: each program with its Debian packages. */
export const TEST_PROGRAMS = {
  // The application does without these two, and then shows no pages of the Office files that it writes.
  soffice: ['libreoffice-writer-nogui', 'libreoffice-impress-nogui', 'libreoffice-calc-nogui'],
  pdftoppm: 'poppler-utils',
  // A display, its window manager or its Wayland desktop, and a keyboard and pointer for it.
  Xvfb: 'xvfb',
  openbox: 'openbox',
  weston: 'weston',
  xdotool: 'xdotool',
  ps: 'procps',
  chattr: 'e2fsprogs',
  rg: 'ripgrep',
  // By its path: a sandboxed command finds no Python that lies in a home folder.
  '/usr/bin/python3': 'python3',
}

/** `more` is what the caller needs on Linux besides, in the form of `TEST_PROGRAMS`. */
export function setUp(more = {}) {
  try {
    const isInstalled = packagesAreInstalled()
    installPrograms(more, isInstalled)
    installPackages(isInstalled)
    trySandbox()
  } catch (error) {
    // What goes wrong here is for the person to mend; a stack trace would only hide how.
    console.error(`\n${error.message}`)
    process.exit(1)
  }
}

/** Other systems' commands, with the packages that have another name there than on Debian. */
const PACKAGE_MANAGERS = [
  {
    command: 'dnf install',
    names: {
      'g++': 'gcc-c++',
      'libreoffice-writer-nogui': 'libreoffice-writer',
      'libreoffice-impress-nogui': 'libreoffice-impress',
      'libreoffice-calc-nogui': 'libreoffice-calc',
      xvfb: 'xorg-x11-server-Xvfb',
      procps: 'procps-ng',
    },
  },
  {
    command: 'pacman -S --needed',
    names: {
      python3: 'python',
      'g++': 'gcc',
      'libreoffice-writer-nogui': 'libreoffice-fresh',
      'libreoffice-impress-nogui': 'libreoffice-fresh',
      'libreoffice-calc-nogui': 'libreoffice-fresh',
      'poppler-utils': 'poppler',
      xvfb: 'xorg-server-xvfb',
      procps: 'procps-ng',
    },
  },
  {
    command: 'zypper install',
    names: {
      'g++': 'gcc-c++',
      'libreoffice-writer-nogui': 'libreoffice-writer',
      'libreoffice-impress-nogui': 'libreoffice-impress',
      'libreoffice-calc-nogui': 'libreoffice-calc',
      'poppler-utils': 'poppler-tools',
      xvfb: 'xorg-x11-server-Xvfb',
    },
  },
]

/** Takes the Debian packages of each program. Installs what is not there, or fails naming the command that does. */
function installMissing(packages) {
  const missing = Object.keys(packages).filter(program => !isOnPath(program))
  if (missing.length === 0) return
  const names = [...new Set(missing.flatMap(program => packages[program]))]
  if (isOnPath('apt-get') && process.getuid() === 0) {
    console.log(`Installing ${names.join(', ')} ...`)
    // A new machine has no package lists yet.
    run('apt-get', ['update', '-q'])
    run('apt-get', ['install', '-q', '-y', ...names])
    return
  }
  const command = installCommand(names)
  const way = command
    ? `Run this once, then try again:\n\n  ${command}`
    : 'Install what is missing, then try again.'
  throw new Error(`Orvo needs ${names.join(', ')}. ${way}`)
}

function installCommand(names) {
  if (isOnPath('apt-get')) return `sudo apt-get update && sudo apt-get install -y ${names.join(' ')}`
  const manager = PACKAGE_MANAGERS.find(({ command }) => isOnPath(command.split(' ')[0]))
  if (!manager) return undefined
  const theirs = new Set(names.map(name => manager.names[name] ?? name))
  return `sudo ${manager.command} ${[...theirs].join(' ')}`
}

function installPrograms(more, hasPackages) {
  const hasEngine = findEngines(process.env).length > 0
  // Ubuntu's package of Chromium is a snap, which Orvo cannot use.
  if (!hasEngine && (process.platform === 'darwin' || process.env.ORVO_BROWSER || isUbuntu())) {
    throw new Error(HOW_TO_GET_AN_ENGINE)
  }
  if (process.platform === 'darwin') return
  installMissing({
    bwrap: 'bubblewrap',
    ...(!hasEngine && { chromium: 'chromium' }),
    // better-sqlite3 is compiled where there is no built copy for this version of Node.
    ...(!hasPackages && { python3: 'python3', make: 'make', 'g++': 'g++' }),
    ...more,
  })
}

function isUbuntu() {
  const about = '/etc/os-release'
  return existsSync(about) && /^ID(_LIKE)?=.*ubuntu/m.test(readFileSync(about, 'utf8'))
}

function installPackages(isInstalled) {
  if (!isInstalled) {
    console.log('Installing packages ...')
    // Not "npm ci": it would delete everything and install it again for one changed package.
    run('npm', ['install', '--no-save', '--no-audit', '--no-fund', '--ignore-scripts'])
  }
  // Built for one version of Node, so it breaks when Node is upgraded.
  if (!databaseOpens()) buildDatabase()
}

/** Apart from the other packages, so that a failure has a sentence, also where npm is told to run no scripts. */
function buildDatabase() {
  console.log('Building the database library; this can take two minutes ...')
  const options = { cwd: root, encoding: 'utf8' }
  const { stdout, stderr } = spawnSync(
    'npm',
    ['rebuild', 'better-sqlite3', '--ignore-scripts=false'],
    options,
  )
  // In a process of its own: this one will not load the library again once it has failed.
  const tryIt = "new (require('better-sqlite3'))(':memory:')"
  if (spawnSync(process.execPath, ['-e', tryIt], { cwd: root }).status === 0) return
  const log = join(root, 'node_modules/better-sqlite3/build.log')
  writeFileSync(log, stdout + stderr)
  throw new Error(
    `The database library could not be built. It takes a built copy from github.com, or else Node's headers from nodejs.org: see that this machine reaches one of them. All that was printed is in ${log}.`,
  )
}

/** Orvo also works without commands, so this only tells what is wrong: else each would fail after it was approved. */
function trySandbox() {
  if (process.platform === 'darwin') return
  const { status, stderr } = spawnSync('/usr/bin/bwrap', TRIAL, { encoding: 'utf8' })
  if (status !== 0) console.log(`\nThe agent can run no commands here. ${whyBwrapFails(stderr ?? '')}\n`)
}

/** Compares the lock file with the record npm keeps of what it installed. */
function packagesAreInstalled() {
  const record = join(root, 'node_modules/.package-lock.json')
  if (!existsSync(record)) return false
  const installed = readPackages(record)
  return Object.entries(readPackages(join(root, 'package-lock.json'))).every(
    ([path, wanted]) => path === '' || wanted.optional || installed[path]?.version === wanted.version,
  )
}

function readPackages(lockFile) {
  return JSON.parse(readFileSync(lockFile, 'utf8')).packages
}

function databaseOpens() {
  try {
    const Database = createRequire(import.meta.url)('better-sqlite3')
    new Database(':memory:').close()
    return true
  } catch {
    return false
  }
}

function isOnPath(program) {
  const folders = program.startsWith('/') ? [''] : (process.env.PATH ?? '').split(delimiter)
  return folders.some(folder => isExecutable(join(folder, program)))
}

function isExecutable(file) {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}

function run(program, args) {
  const { status, error } = spawnSync(program, args, {
    cwd: root,
    // Debian's packages would ask questions otherwise.
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    stdio: ['ignore', 'inherit', 'inherit'],
  })
  if (status !== 0) {
    throw new Error(`"${program} ${args.join(' ')}" failed${error ? `: ${error.message}` : ''}.`)
  }
}
