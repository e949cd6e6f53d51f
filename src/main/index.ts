/*
 * Starts the main process: it sets up logging, identity and paths, registers the app's events,
 * waits until the app is ready and then runs `bootstrap`. The links and the shutdown object exist
 * before that, so events that come early have a receiver. What `bootstrap` returns is attached to
 * them afterwards, and a failure on the way goes to `recover`.
 */
import { setDefaultResultOrder } from 'node:dns'
import { platform } from '../platform/index.ts'
import { BRAND } from '../shared/brand.ts'
import { bootstrap } from './boot/bootstrap.ts'
import { DeepLinks } from './boot/deep-links.ts'
import { handleBootFailure } from './boot/handle-boot-failure.ts'
import { PhaseRunner } from './boot/phase-runner.ts'
import { Shutdown } from './boot/shutdown.ts'
import { createLogger, flushLogs, type LogFields, MAIN_EVENTS, redact } from './log/index.ts'
import { PathResolver, resolveChannel, resolveUserData } from './paths/index.ts'
import { requestReadOnlyStart } from './recovery/index.ts'
import {
  createAppUrlCheck,
  createSenderValidator,
  hardenApp,
  resolveE2EWindowMode,
  showExistingMainWindow,
  WindowRegistry,
} from './windows/index.ts'

const log = createLogger('main')
const { app } = platform

const shellLog = createLogger('platform')
platform.setLog((level, event, fields) => {
  const { error, ...others } = fields as Record<string, unknown>
  if (level === 'error') shellLog.error(event, error, others)
  else shellLog[level](event, redact(fields) as LogFields)
})

// With a listener here, Node no longer ends the process on such an error: it is logged and the
// process runs on.
process.on('uncaughtException', error => {
  log.error('process.uncaught_exception', error)
  void flushLogs()
})
process.on('unhandledRejection', reason => log.error('process.unhandled_rejection', reason))

// Node.js gives every address of a host but the last a quarter of a second to connect. On a slow line without IPv6 the
// last one was the IPv6 address, which leads nowhere.
setDefaultResultOrder('ipv6first')

const name = app.packaged ? BRAND.name : `${BRAND.name} Dev`
app.setIdentity({
  name,
  about: { name: BRAND.name, version: app.version },
  ...(process.platform === 'darwin' && resolveE2EWindowMode() === 'hidden' && { accessory: true }),
  ...(app.packaged && { linkScheme: BRAND.urlScheme }),
})
const channel = resolveChannel(process.env, app.packaged)
const paths = new PathResolver(resolveUserData(process.env, channel, name, app.appDataFolder()), channel)
app.setRoot(paths.root)
app.keepDumps()

const windowRegistry = new WindowRegistry()
const isAppUrl = createAppUrlCheck(app.packaged)
hardenApp(app, { windowRegistry, isAppUrl, openUrl: url => platform.outside.openUrl(url) })

const links = new DeepLinks(windowRegistry)
app.on('link', ({ url }) => links.accept(url))
app.on('second-start', ({ argv }) => {
  log.info(MAIN_EVENTS.bootSecondInstance)
  // The arguments of a second start also hold paths and switches, so only those with the app's own
  // scheme count as links.
  for (const url of argv) if (url.startsWith(`${BRAND.urlScheme}://`)) links.accept(url)
  showExistingMainWindow(windowRegistry)
})
// An unpackaged run skips the claim, so it can run beside an installed copy.
if (app.packaged && !(await app.claimSingle())) await app.exit(0)

const shutdown = new Shutdown(platform, paths)
app.on('quit-asked', quit => {
  // The quit is held back and handed to `shutdown`, which works asynchronously.
  quit.prevent()
  void shutdown.quit()
})
app.on('activated', () => {
  if (!shutdown.isQuitting) showExistingMainWindow(windowRegistry)
})
app.on('windows-gone', () => {
  // On macOS an app stays open without windows, and `activated` shows the main one again.
  if (process.platform !== 'darwin') app.quit()
})

await app.whenReady()
const phases = new PhaseRunner()
// A start that is cut short by a quit has not failed.
const recover = (failure: unknown) =>
  shutdown.isQuitting ? shutdown.quit() : handleBootFailure(platform, paths, phases.ledger, failure)
try {
  const { runtime, shutdownSteps, finish } = await bootstrap({
    platform,
    paths,
    phases,
    windowRegistry,
    validateSender: createSenderValidator(windowRegistry, isAppUrl),
    // A function rather than a value, because a quit can begin while `bootstrap` is still running.
    isQuitting: () => shutdown.isQuitting,
    recover,
  })
  shutdown.steps = shutdownSteps
  runtime.onPurgeRequested(() => shutdown.purge())
  runtime.onRestartRequested(readOnly => {
    // The request has to come before the restart, which ends this process.
    if (readOnly) requestReadOnlyStart()
    shutdown.restart()
  })
  runtime.updater.onInstallIntent(expected => shutdown.expectUpdate(expected))
  links.flush()
  await finish()
} catch (failure) {
  // This also catches a failure of `finish`, when the shutdown steps are already set.
  await recover(failure)
}
