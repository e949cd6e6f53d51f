// Puts in place what Orvo needs and this machine lacks. Runs before any package is installed, so it may
// import nothing but Node's own modules, and before every start, so it must be quick when all is there.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))

export function setUp() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19)) {
    stop(`Orvo needs Node.js 20.19 or newer; this is ${process.versions.node}.`)
  }
  installPrograms()
  installPackages()
}

/** Ends without a stack trace: what goes wrong here is for the person to mend. */
function stop(reason) {
  console.error(`\n${reason}`)
  process.exit(1)
}

function isOnPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some(folder => isExecutable(join(folder, program)))
}

/** Installs Debian packages when we may, else names the command that does. */
export function installDebianPackages(names) {
  const install = ['install', '-y', ...names]
  if (!isOnPath('apt-get')) stop(`Orvo needs ${names.join(', ')}. Install them, then try again.`)
  if (process.getuid() !== 0) {
    stop(
      `Orvo needs ${names.join(', ')}. Run this once, then try again:\n\n  sudo apt-get update && sudo apt-get ${install.join(' ')}`,
    )
  }
  console.log(`Installing ${names.join(', ')} ...`)
  // A new machine has no package lists yet.
  run('apt-get', ['update', '-q'])
  run('apt-get', ['-q', ...install], { DEBIAN_FRONTEND: 'noninteractive' })
}

function installPrograms() {
  if (process.platform === 'darwin') {
    const chrome = ['Google Chrome', 'Chromium'].some(name => existsSync(`/Applications/${name}.app`))
    if (!chrome && !process.env.ORVO_BROWSER) {
      stop('Orvo needs Google Chrome. Install it, or name another Chromium in ORVO_BROWSER, then try again.')
    }
    return
  }
  const missing = []
  const engines = ['chromium', 'chromium-browser', 'google-chrome']
  if (!process.env.ORVO_BROWSER && !engines.some(isOnPath)) missing.push('chromium')
  if (!isOnPath('bwrap')) missing.push('bubblewrap')
  // better-sqlite3 is compiled when it is installed.
  if (!packagesAreInstalled()) {
    for (const [program, name] of [
      ['python3', 'python3'],
      ['make', 'make'],
      ['g++', 'g++'],
    ]) {
      if (!isOnPath(program)) missing.push(name)
    }
  }
  if (missing.length > 0) installDebianPackages(missing)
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

function run(program, args, env = {}) {
  const { status, error } = spawnSync(program, args, {
    cwd: root,
    env: { ...process.env, ...env },
    stdio: ['ignore', 'inherit', 'inherit'],
  })
  if (status !== 0) stop(`"${program} ${args.join(' ')}" failed${error ? `: ${error.message}` : ''}.`)
}

function isExecutable(file) {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}
