import type { Platform } from '../../platform/contract.ts'
import { flushLogs } from '../log/index.ts'
import { classifyUserDataLocation, type PathResolver } from '../paths/index.ts'
import { applyRecoveryChoice, type BootLedger, remedyFor, showRecoveryDialog } from '../recovery/index.ts'
import { BootFailure } from './phase-runner.ts'

/** Asks the person what to do about a start that failed. Settles only when it is to go on with read-only databases. */
export async function handleBootFailure(
  platform: Platform,
  paths: PathResolver,
  ledger: BootLedger | undefined,
  thrown: unknown,
): Promise<void> {
  const { app } = platform
  const error = thrown instanceof BootFailure ? thrown : new BootFailure('ready', 'unknown', thrown)
  const { phase, code, degradable } = error
  const isMachines = remedyFor(error.cause) !== undefined
  if (isMachines) ledger?.withdrawAttempt()
  else ledger?.confirmFailure()
  // Closes the main window, which would otherwise stand empty behind the dialog.
  await app.endEngines()
  // Setting the folder aside renames it. That helps no machine, and a refused folder may hold far more than our data.
  const canSetAside =
    !isMachines && code !== 'folder-foreign' && classifyUserDataLocation(paths.root, app.folder).accepted
  const request = { phase, code, paths, ledger, error, degradable, canSetAside }
  const choice = await showRecoveryDialog(platform, request)
  const outcome = await applyRecoveryChoice(app, choice, request)
  if (outcome === 'continue') return
  if (outcome === 'relaunch') app.relaunch()
  await flushLogs()
  await app.exit(outcome === 'relaunch' ? 0 : 1)
}
