// npm run check: types and lint, side by side.
import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'

export const TYPES_AND_LINT = [
  ['tsc', '--noEmit'],
  ['tsc', '--noEmit', '--project', 'tsconfig.page.json'],
  ['biome', 'check', '--error-on-warnings'],
]

/** Code that nothing uses, and code that only tests use. Too slow for every save, so only `npm test` looks. */
export const UNUSED_CODE = [['knip'], ['knip', '--production']]

/** Returns whether all is well; what is not has been printed. */
export async function check(checks) {
  const failures = (await Promise.all(checks.map(run))).filter(({ code }) => code !== 0)
  // Both compilers read the main process, and report the same errors there. The lines that explain one are indented.
  const reports = failures.flatMap(({ tool, output }) => (tool === 'tsc' ? output.split(/\n(?=\S)/) : output))
  for (const report of new Set(reports)) console.log(report)
  if (failures.some(({ tool }) => tool === 'biome')) {
    console.log('\nTo mend the style, as far as a program can: npx biome check --write')
  }
  return failures.length === 0
}

function run([tool, ...args]) {
  const root = fileURLToPath(new URL('..', import.meta.url))
  return new Promise((resolve, reject) => {
    const child = spawn(`node_modules/.bin/${tool}`, args, { cwd: root, stdio: ['ignore', 'pipe', 'pipe'] })
    const output = []
    child.stdout.on('data', piece => output.push(piece))
    child.stderr.on('data', piece => output.push(piece))
    child.on('error', reject)
    child.on('close', code => resolve({ tool, code, output: Buffer.concat(output).toString().trimEnd() }))
  })
}

if (process.argv[1] === fileURLToPath(import.meta.url))
  process.exitCode = (await check(TYPES_AND_LINT)) ? 0 : 1
