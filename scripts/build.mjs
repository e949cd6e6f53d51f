// npm run build                          builds into dist/ what changed since the last time
// npm run build -- --packaged FOLDER     makes an application that runs with "node FOLDER"
import { cpSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { pageScripts } from './page-script.mjs'

const root = fileURLToPath(new URL('..', import.meta.url))
const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))

/** Each folder of dist/, and the folders of src/ whose code it holds. */
const parts = [
  { name: 'main', build: buildForNode, folders: ['shared', 'node', 'platform', 'main'] },
  { name: 'agentd', build: buildForNode, folders: ['shared', 'node', 'platform', 'agentd'] },
  { name: 'bridge', build: buildBridge, folders: ['shared', 'platform', 'bridge'] },
  { name: 'renderer', build: buildPage, folders: ['shared', 'renderer', 'main/scheme'] },
]

export async function build() {
  const dist = join(root, 'dist')
  await buildParts(
    parts.filter(part => isStale(stampOf(dist, part), part.folders)),
    dist,
    false,
  )
}

async function buildPackaged(folder) {
  await buildParts(parts, join(folder, 'dist'), true)
  const { node, modules } = process.versions
  const about = { name: 'orvo', version, type: 'module', main: 'start.cjs', builtWith: { node, modules } }
  writeFileSync(join(folder, 'package.json'), `${JSON.stringify(about, null, 2)}\n`)
  cpSync(join(root, 'scripts/packaged-start.cjs'), join(folder, 'start.cjs'))
  cpSync(join(root, 'scripts/check-node.cjs'), join(folder, 'check-node.cjs'))
  // The one package that is not bundled, with the two that find its compiled file.
  for (const path of [
    'better-sqlite3/package.json',
    'better-sqlite3/lib',
    'better-sqlite3/build/Release/better_sqlite3.node',
    'bindings',
    'file-uri-to-path',
  ]) {
    cpSync(join(root, 'node_modules', path), join(folder, 'node_modules', path), { recursive: true })
  }
}

/** Tries all parts before it fails, so that one run shows every error. */
async function buildParts(wanted, dist, packaged) {
  const started = new Date()
  const results = await Promise.allSettled(
    wanted.map(async part => {
      const stamp = stampOf(dist, part)
      rmSync(stamp, { force: true })
      await part.build(join(dist, part.name), packaged)
      writeFileSync(stamp, '')
      // What is saved while we build counts as newer than the result.
      utimesSync(stamp, started, started)
    }),
  )
  const failures = results.filter(result => result.status === 'rejected')
  if (failures.length > 0) throw new Error(failures.map(failure => failure.reason.message).join('\n'))
}

/** Written last, and removed first: a full disk or Control-C can leave half of the built files behind. */
const stampOf = (dist, { name }) => join(dist, name, 'built')

function isStale(stamp, folders) {
  const built = statSync(stamp, { throwIfNoEntry: false })?.mtimeMs ?? 0
  const settings = ['package-lock.json', 'tsconfig.json', 'tsconfig.page.json', 'vite.config.ts']
  const tools = [...settings, 'scripts/build.mjs', 'scripts/page-script.mjs'].map(name => join(root, name))
  return [...tools, ...folders.map(folder => join(root, 'src', folder))].some(path => newest(path) > built)
}

/** Folders count too: theirs is the only time that changes when a file is removed. */
function newest(path) {
  const stats = statSync(path, { throwIfNoEntry: false })
  if (!stats?.isDirectory()) return stats?.mtimeMs ?? 0
  return Math.max(stats.mtimeMs, ...readdirSync(path).map(name => newest(join(path, name))))
}

/** Packages are bundled: a process starts some 30 ms sooner than when it finds them in node_modules. */
async function buildForNode(folder, packaged) {
  await bundle(folder, packaged, {
    platform: 'node',
    format: 'esm',
    target: 'node20',
    external: ['better-sqlite3'],
    // A debugger reads them; Node itself does not, unless it is told to.
    sourcemap: !packaged,
    // What is imported when it is first needed lies beside the rest, so that no start reads it.
    splitting: true,
    loader: { '.sql': 'text' },
    // Bundled CommonJS packages ask for Node's modules with "require", which a module does not have.
    banner: {
      js: "import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);",
    },
  })
}

async function buildBridge(folder, packaged) {
  await bundle(folder, packaged, { platform: 'browser', format: 'iife', target: 'chrome120' })
}

async function bundle(folder, packaged, options) {
  const { build: esbuild } = await import('esbuild')
  await esbuild({
    entryPoints: [join(root, 'src', basename(folder), 'index.ts')],
    outdir: folder,
    absWorkingDir: root,
    bundle: true,
    plugins: [pageScripts],
    logLevel: 'silent',
    define: {
      __ORVO_PACKAGED__: String(packaged),
      __ORVO_VERSION__: JSON.stringify(version),
      __ORVO_UPDATE_KEY__: JSON.stringify(packaged ? (process.env.ORVO_UPDATE_KEY ?? '') : ''),
    },
    ...options,
  })
}

async function buildPage(folder) {
  const { build: vite } = await import('vite')
  await vite({
    configFile: join(root, 'vite.config.ts'),
    logLevel: 'warn',
    build: { outDir: folder },
  })
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [flag, folder] = process.argv.slice(2)
  try {
    if (flag === '--packaged' && folder) await buildPackaged(resolve(folder))
    else if (flag === undefined) await build()
    else throw new Error('Usage: npm run build [-- --packaged FOLDER]')
  } catch (error) {
    console.error(error.message)
    process.exitCode = 1
  }
}
