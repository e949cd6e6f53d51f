// Puts in place what Orvo needs and this machine lacks. Runs before any package is installed, so it may
// import nothing but Node's own modules, and before every start, so it must be quick when all is there.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))

/** What tests and benchmarks start on Linux besides the application: each program with its Debian packages. */
export const TEST_PROGRAMS = {
  // The application does without these two, and then shows no pages of the Office files that it writes.
  soffice: ['libreoffice-writer-nogui', 'libreoffice-impress-nogui', 'libreoffice-calc-nogui'],
  pdftoppm: 'poppler-utils',
  // A display, its window manager, and a keyboard and pointer for it.
  Xvfb: 'xvfb',
  openbox: 'openbox',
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
    checkNode()
    installPrograms(more)
    installPackages()
  } catch (error) {
    // What goes wrong here is for the person to mend; a stack trace would only hide how.
    console.error(`\n${error.message}`)
    process.exit(1)
  }
}

/** Takes the Debian packages of each program. Installs what is not there, or fails naming the command that does. */
function installMissing(packages) {
  const missing = Object.keys(packages).filter(program => !isOnPath(program))
  if (missing.length === 0) return
  const names = [...new Set(missing.flatMap(program => packages[program]))]
  const wish = `Orvo needs ${names.join(', ')}.`
  if (!isOnPath('apt-get')) throw new Error(`${wish} Install what is missing, then try again.`)
  if (process.getuid() !== 0) {
    const command = `sudo apt-get update && sudo apt-get install -y ${names.join(' ')}`
    throw new Error(`${wish} Run this once, then try again:\n\n  ${command}`)
  }
  console.log(`Installing ${names.join(', ')} ...`)
  // A new machine has no package lists yet.
  run('apt-get', ['update', '-q'])
  run('apt-get', ['install', '-q', '-y', ...names])
}

function checkNode() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19)) {
    throw new Error(`Orvo needs Node.js 20.19 or newer; this is ${process.versions.node}.`)
  }
}

function installPrograms(more) {
  const hasEngine = process.env.ORVO_BROWSER || engines().some(isOnPath)
  if (process.platform === 'darwin') {
    if (hasEngine) return
    throw new Error('Orvo needs Google Chrome. Install it, or name another Chromium in ORVO_BROWSER.')
  }
  installMissing({
    bwrap: 'bubblewrap',
    ...(!hasEngine && { chromium: 'chromium' }),
    // better-sqlite3 is compiled when it is installed.
    ...(!packagesAreInstalled() && { python3: 'python3', make: 'make', 'g++': 'g++' }),
    ...more,
  })
}

function engines() {
  if (process.platform !== 'darwin') return ['chromium', 'chromium-browser', 'google-chrome']
  return ['Google Chrome', 'Chromium'].map(name => `/Applications/${name}.app/Contents/MacOS/${name}`)
}

function installPackages() {
  if (!packagesAreInstalled()) {
    console.log('Installing packages; the first time takes some two minutes ...')
    // Not "npm ci": it would delete and compile everything again for one changed package.
    run('npm', ['install', '--no-save', '--no-audit', '--no-fund'])
  }
  // Compiled for one version of Node: it breaks when Node is upgraded.
  if (!databaseOpens()) run('npm', ['rebuild', 'better-sqlite3'])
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
    return false // The rebuild that follows tells what is wrong, if it cannot mend it.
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
