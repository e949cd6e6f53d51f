// npm start: sets up what is missing, builds what changed, opens the application.
import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { setUp } from './set-up.mjs'

await setUp()
const { build } = await import('./build.mjs')
try {
  await build()
} catch (error) {
  console.error(error.message)
  process.exit(1)
}

const env = { ...process.env, ...proxySettings(process.env) }
if (process.platform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY) {
  console.log('This machine has no display: Orvo runs without a window. Control-C ends it.')
  env.ORVO_E2E_WINDOW_MODE = 'hidden'
}
const entry = fileURLToPath(new URL('../dist/main/index.js', import.meta.url))
const orvo = spawn(process.execPath, [entry, ...process.argv.slice(2)], { env, stdio: 'inherit' })
orvo.on('exit', code => process.exit(code ?? 1))

/** Node.js follows the proxy that the environment names only when it is told so before it starts. */
function proxySettings({ http_proxy, https_proxy, HTTP_PROXY, HTTPS_PROXY, no_proxy, NO_PROXY }) {
  if (!(http_proxy || https_proxy || HTTP_PROXY || HTTPS_PROXY)) return {}
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 22 || major === 23 || (major === 22 && minor < 21)) {
    console.log(
      'This Node.js ignores your proxy. To reach the model through it, use version 22.21, or 24 or newer.',
    )
  }
  // Ours are among the requests to this machine.
  const direct = [no_proxy || NO_PROXY, 'localhost', '127.0.0.1', '::1'].filter(Boolean).join()
  return { NODE_USE_ENV_PROXY: '1', no_proxy: direct, NO_PROXY: direct }
}

// The application decides when it ends, and how.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => orvo.kill(signal))
