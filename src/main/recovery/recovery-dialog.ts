/*
 * Turns a failed start into one message box and returns the way out that was picked, without
 * carrying it out. The request decides which buttons appear, and the explaining text is built from
 * the same request. Copying the diagnostics is handled here and brings the box back, so it never
 * reaches the caller.
 */
import type { App, Clipboard, Dialogs } from '../../platform/contract.ts'
import { BRAND } from '../../shared/brand.ts'
import { createLogger, MAIN_EVENTS } from '../log/index.ts'
import { buildDiagnostics } from './diagnostics.ts'
import { canRollBack, type RecoveryRequest } from './recovery-request.ts'
import { recoveryDetail } from './recovery-text.ts'

export type RecoveryChoice =
  'quit' | 'try-again' | 'move-aside-and-relaunch' | 'roll-back' | 'continue-degraded'

export interface DialogShell {
  app: Pick<App, 'version' | 'versions' | 'packaged'>
  dialogs: Pick<Dialogs, 'message'>
  clipboard: Clipboard
}

const log = createLogger('recovery')

/** Explains a failed start and asks the person for a way out. Dismissing the box quits. */
export async function showRecoveryDialog(
  shell: DialogShell,
  request: RecoveryRequest,
): Promise<RecoveryChoice> {
  const { phase, code, error, ledger, paths } = request
  const rollBack = canRollBack(request)
  log.error(MAIN_EVENTS.recoveryShown, error, { phase, code, canRollBack: rollBack })

  // The position in this list is the button's id. Quit must stay first, because defaultId and
  // cancelId are both 0. A boot loop whose data can be set aside, with no other way on offer,
  // gives Quit 0, Try again 1, Set data aside 2 and Copy 3.
  const ways: [RecoveryChoice | 'copy', string][] = [['quit', 'Quit']]
  if (code === 'boot-loop') ways.push(['try-again', 'Try again'])
  if (request.canSetAside) ways.push(['move-aside-and-relaunch', 'Set data aside and restart'])
  if (rollBack) ways.push(['roll-back', 'Reinstall the previous version'])
  if (request.degradable) ways.push(['continue-degraded', 'Open read-only'])
  ways.push(['copy', 'Copy diagnostics'])

  const title = `${BRAND.name} could not finish starting`
  // Only copying goes round again; every other answer returns.
  while (true) {
    const answer = await shell.dialogs.message({
      title,
      message: title,
      detail: recoveryDetail(request),
      buttons: ways.map(([, label]) => label),
      defaultId: 0,
      cancelId: 0,
    })
    // An id that matches no button counts as Quit, the choice that changes nothing.
    const choice = ways[answer]?.[0] ?? 'quit'
    if (choice !== 'copy') {
      log.info(MAIN_EVENTS.recoveryChoice, { phase, choice })
      return choice
    }
    const report = buildDiagnostics(shell.app, { channel: paths.channel, phase, code, ledger, error })
    // Without a clipboard the person still has the other ways out.
    await shell.clipboard.writeText(report).catch(failure => log.error('recovery.copy_failed', failure))
  }
}
