import { rename } from 'node:fs/promises'
import type { App } from '../../platform/contract.ts'
import { createLogger, MAIN_EVENTS } from '../log/index.ts'
import type { PathResolver } from '../paths/index.ts'
import type { RecoveryChoice } from './recovery-dialog.ts'
import type { RecoveryRequest } from './recovery-request.ts'

const log = createLogger('recovery')

/** Carries out what the person chose, and says how the process goes on. */
export async function applyRecoveryChoice(
  app: Pick<App, 'endEngines'>,
  choice: RecoveryChoice,
  request: RecoveryRequest,
): Promise<'quit' | 'relaunch' | 'continue'> {
  switch (choice) {
    case 'quit':
      return 'quit'
    case 'try-again':
      request.ledger?.allowAnotherAttempt()
      return 'relaunch'
    case 'move-aside-and-relaunch':
      return (await moveUserDataAside(app, request.paths)) ? 'relaunch' : 'quit'
    case 'roll-back':
      request.ledger?.markCurrentVersionBad()
      return 'quit'
    case 'continue-degraded':
      enterDegradedMode(request.code === 'db-migration-failed' ? 'migration-failed' : 'database-corrupt')
      return 'continue'
  }
}

/** Notes that this start goes on with read-only databases. */
export function enterDegradedMode(
  reason: 'migration-failed' | 'database-corrupt' | 'restored-from-backup',
): void {
  log.warn(MAIN_EVENTS.bootDegraded, { reason })
}

async function moveUserDataAside(app: Pick<App, 'endEngines'>, paths: PathResolver): Promise<boolean> {
  const destination = paths.brokenSibling(Date.now())
  try {
    // A web engine that still runs would write its profile back into a new folder.
    await app.endEngines()
    await rename(paths.root, destination)
  } catch (error) {
    log.error(MAIN_EVENTS.recoveryMoveAside, error, { destination })
    return false
  }
  log.warn(MAIN_EVENTS.recoveryMoveAside, { destination })
  return true
}
