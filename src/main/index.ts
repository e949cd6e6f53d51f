import { platform } from '../platform/index.ts'
import { BRAND } from '../shared/brand.ts'
import { bootstrap, type Running } from './boot/bootstrap.ts'
import { BootFailure } from './boot/phase-runner.ts'
import { createLogger, flushLogs, type LogFields, redact } from './log/index.ts'
import { PathResolver, resolveChannel, resolveUserData } from './paths/index.ts'
import { applyRecoveryChoice, showRecoveryDialog } from './recovery/index.ts'

const log = createLogger('main')
const { app } = platform

const shellLog = createLogger('platform')
platform.setLog((level, event, fields) => {
  const { error, ...others } = fields as Record<string, unknown>
  if (level === 'error') shellLog.error(event, error, others)
  else shellLog[level](event, redact(fields) as LogFields)
})

process.on('uncaughtException', error => {
  log.error('process.uncaught_exception', error)
  void flushLogs()
})
process.on('unhandledRejection', reason => log.error('process.unhandled_rejection', reason))

const name = app.packaged ? BRAND.name : `${BRAND.name} Dev`
const channel = resolveChannel(process.env, app.packaged)
const paths = new PathResolver(resolveUserData(process.env, channel, name, app.appDataFolder()), channel)
app.setIdentity({ name })
app.setRoot(paths.root)

let running: Running | undefined
let leaving = false
app.on('quit-asked', quit => {
  quit.prevent()
  if (!leaving) void leave()
})
app.on('windows-gone', () => app.quit())

await app.whenReady()
try {
  running = await bootstrap(platform, paths)
} catch (error) {
  await recover(error)
}

async function leave(): Promise<void> {
  leaving = true
  try {
    await running?.stop()
  } catch (error) {
    log.error('shutdown.failed', error)
  }
  await app.exit(0)
}

async function recover(thrown: unknown): Promise<void> {
  // A start that is cut short by a quit has not failed.
  if (leaving) return
  const error = thrown instanceof BootFailure ? thrown : new BootFailure('ready', 'unknown', thrown)
  const request = { phase: error.phase, code: error.code, paths, error, degradable: false }
  const choice = await showRecoveryDialog(platform, request)
  const outcome = await applyRecoveryChoice(app, choice, request)
  if (outcome === 'relaunch') app.relaunch()
  await app.exit(outcome === 'relaunch' ? 0 : 1)
}
