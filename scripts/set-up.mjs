// Puts in place what Orvo needs and this machine lacks. Runs before any package is installed, so it may
// import only plain JavaScript without packages, and before every start, so it must be quick when all is there.
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
} from 'node:fs'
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
  openssl: 'openssl',
  // By its path: a sandboxed command finds no Python that lies in a home folder.
  '/usr/bin/python3': 'python3',
}

/** `more` is what the caller needs on Linux besides, in the form of `TEST_PROGRAMS`. */
export async function setUp(more = {}) {
  try {
    const isInstalled = packagesAreInstalled()
    await installPrograms(more, isInstalled)
    await installPackages(isInstalled)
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
async function installMissing(packages) {
  const missing = Object.keys(packages).filter(program => !isOnPath(program))
  if (missing.length === 0) return
  const names = [...new Set(missing.flatMap(program => packages[program]))]
  if (isOnPath('apt-get') && process.getuid() === 0) {
    console.log(`Installing ${names.join(', ')} ...`)
    // A new machine has no package lists yet.
    await run('apt-get', ['update', '-q'])
    await run('apt-get', ['install', '-q', '-y', ...names])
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

async function installPrograms(more, hasPackages) {
  const hasEngine = findEngines(process.env).length > 0
  // Ubuntu's package of Chromium is a snap, which Orvo cannot use.
  if (!hasEngine && (process.platform === 'darwin' || process.env.ORVO_BROWSER || isUbuntu())) {
    throw new Error(HOW_TO_GET_AN_ENGINE)
  }
  if (process.platform === 'darwin') return
  await installMissing({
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

async function installPackages(isInstalled) {
  if (!isInstalled) {
    console.log('Installing packages ...')
    // npm takes a half unpacked package for an installed one. It writes its record last, so where there is none, or
    // only a part of it, an installation was cut short.
    if (!readRecord()) emptyFolder(join(root, 'node_modules'))
    rmSync(record, { force: true })
    // Not "npm ci": it would delete everything and install it again for one changed package.
    const install = ['install', '--no-save', '--no-audit', '--no-fund', '--ignore-scripts']
    // When interrupted, npm would first wait for all its downloads.
    await run('npm', install, { interrupt: 'SIGKILL' })
  }
  // Built for one version of Node, so it breaks when Node is upgraded.
  if (!databaseOpens()) await buildDatabase()
}

/** The folder itself stays: as a mounted volume it cannot be removed. */
function emptyFolder(folder) {
  if (!lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()) return rmSync(folder, { force: true })
  for (const name of readdirSync(folder)) rmSync(join(folder, name), { recursive: true, force: true })
}

/** Apart from the other packages, so that a failure has a sentence, also where npm is told to run no scripts. */
async function buildDatabase() {
  console.log('Building the database library; this can take two minutes ...')
  const log = join(root, 'node_modules/better-sqlite3/build.log')
  const rebuild = ['rebuild', 'better-sqlite3', '--ignore-scripts=false']
  const failure = await run('npm', rebuild, { output: openSync(log, 'w') }).catch(error => error)
  // In a process of its own: this one will not load the library again once it has failed.
  const tryIt = `try { new (require('better-sqlite3'))(':memory:') }
    catch ({ message }) { console.log(message); process.exit(1) }`
  const { status, stdout } = spawnSync(process.execPath, ['-e', tryIt], { cwd: root, encoding: 'utf8' })
  if (status === 0) return
  throw new Error(
    failure
      ? `The database library could not be built. See that the disk has room, and that this machine reaches github.com, for a built copy, or else nodejs.org, for Node's headers. All that was printed is in ${log}.`
      : `The database library was built but cannot be loaded: ${stdout}`,
  )
}

/** Orvo also works without commands, so this only tells what is wrong: else each would fail after it was approved. */
function trySandbox() {
  if (process.platform === 'darwin') return
  const { status, stderr } = spawnSync('/usr/bin/bwrap', TRIAL, { encoding: 'utf8' })
  if (status !== 0) console.log(`\nThe agent can run no commands here. ${whyBwrapFails(stderr ?? '')}\n`)
}

/** What npm has installed. */
const record = join(root, 'node_modules/.package-lock.json')

function readRecord() {
  try {
    return readPackages(record)
  } catch {
    return undefined // There is none, or npm was killed as it wrote it.
  }
}

function packagesAreInstalled() {
  const installed = readRecord()
  if (!installed) return false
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

/**
 * A signal that ends this process, such as Control-C, sends `interrupt` to the program first and waits for its end:
 * working on unseen, it would get in the way of the next start.
 */
async function run(program, args, { interrupt = 'SIGINT', output = 'inherit' } = {}) {
  const child = spawn(program, args, {
    cwd: root,
    // Debian's packages would ask questions otherwise.
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    stdio: ['ignore', output, output],
    // Makes a process group, so that what the program has started is reached too.
    detached: true,
  })
  let received
  const stop = signal => {
    // "npm start" passes on what the terminal has already sent.
    if (received) return
    received = signal
    process.kill(-child.pid, interrupt)
  }
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP']
  for (const signal of signals) process.on(signal, stop)
  const [code] = await once(child, 'exit')
  for (const signal of signals) process.off(signal, stop)
  if (received) process.kill(process.pid, received)
  if (code !== 0) throw new Error(`"${program} ${args.join(' ')}" failed.`)
}
