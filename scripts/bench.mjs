// npm run bench [NAME]: runs bench/*/*.bench.ts, or those whose folder or name holds NAME, one after the other,
// each in a process of its own that starts in the repository's folder.
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from './build.mjs'
import { pageScripts } from './page-script.mjs'
import { setUp, TEST_PROGRAMS } from './set-up.mjs'

await setUp(TEST_PROGRAMS)
const { build: bundle } = await import('esbuild')

/** Node 20 has its WebSocket client, through which a bench inspects a process, only behind a flag. */
const NODE_FLAGS = ['--experimental-websocket', '--disable-warning=UNDICI-WS']

const root = fileURLToPath(new URL('..', import.meta.url))
const [wanted = ''] = process.argv.slice(2)
const names = readdirSync(join(root, 'bench'), { recursive: true })
  .filter(file => file.endsWith('.bench.ts'))
  .map(file => file.slice(0, -'.bench.ts'.length))
  .filter(name => name.includes(wanted))
  .sort()

await build()
for (const name of names) {
  const file = join(root, 'dist/bench', `${name}.js`)
  await bundle({
    entryPoints: [join(root, 'bench', `${name}.bench.ts`)],
    outfile: file,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
    plugins: [pageScripts],
    loader: { '.sql': 'text' },
  })
  console.log(`\n${name}`)
  const { status } = spawnSync(process.execPath, [...NODE_FLAGS, file], { cwd: root, stdio: 'inherit' })
  if (status !== 0) process.exitCode = 1
}
