import type { Platform } from '../../platform/contract.ts'
import { classifyUserDataLocation, type PathResolver } from '../paths/index.ts'
import { applyRecoveryChoice, type BootLedger, remedyFor, showRecoveryDialog } from '../recovery/index.ts'
import { BootFailure } from './phase-runner.ts'

/** Asks the person what to do about a start that failed. Settles only when it is to go on with read-only databases. */
export async function recoverStart(
  platform: Platform,
  paths: PathResolver,
  ledger: BootLedger | undefined,
  thrown: unknown,
): Promise<void> {
  const { app } = platform
  const error = thrown instanceof BootFailure ? thrown : new BootFailure('ready', 'unknown', thrown)
  const { phase, code, degradable } = error
  // Once the person has mended it, three such starts must not count as a version that never starts.
  if (remedyFor(error.cause)) ledger?.withdrawAttempt()
  else ledger?.confirmFailure()
  // An empty window would stand behind the question.
  await app.endEngines()
  // What was refused may be the application itself, or a folder that holds far more than our data; and from under a
  // running application nothing may be taken.
  const inUse = (error.cause as { code?: unknown } | undefined)?.code === 'PROFILE_BUSY'
  const canSetAside =
    classifyUserDataLocation(paths.root, app.folder).accepted && code !== 'folder-foreign' && !inUse
  const request = { phase, code, paths, ledger, error, degradable, canSetAside }
  const choice = await showRecoveryDialog(platform, request)
  const outcome = await applyRecoveryChoice(app, choice, request)
  if (outcome === 'continue') return
  if (outcome === 'relaunch') app.relaunch()
  await app.exit(outcome === 'relaunch' ? 0 : 1)
}
