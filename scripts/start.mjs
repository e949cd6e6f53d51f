// npm start: sets up what is missing, builds what changed, opens the application.
import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { setUp } from './set-up.mjs'

setUp()
const { build } = await import('./build.mjs')
try {
  await build()
} catch (error) {
  console.error(error.message)
  process.exit(1)
}

const env = { ...process.env }
if (process.platform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY) {
  console.log('This machine has no display: Orvo runs without a window. Control-C ends it.')
  env.ORVO_E2E_WINDOW_MODE = 'hidden'
}
const entry = fileURLToPath(new URL('../dist/main/index.js', import.meta.url))
const orvo = spawn(process.execPath, [entry, ...process.argv.slice(2)], { env, stdio: 'inherit' })
orvo.on('exit', code => process.exit(code ?? 1))

// The application decides when it ends, and how.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => orvo.kill(signal))
