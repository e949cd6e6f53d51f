import type { BrowserAction, BrowserActionResult, BrowserActor } from '../../../shared/browser.ts'
import { taskDisconnected } from '../control.ts'
import { BrowserError, BrowserServiceError, errorCode, withoutForeignCode } from '../errors.ts'
import { browserOrigin } from '../policy.ts'
import type { TaskBrowser } from '../task-browser.ts'
import { actionEffect, type BrowserEffect, isBrowserMutationAction } from './action-kinds.ts'
import { type AuthorizeMutation, approveMutation } from './approve-mutation.ts'
import { execute } from './execute.ts'

/** The record of one action. It names the page's origin, but never its address or anything that was typed. */
export interface BrowserReceipt {
  taskId: string
  /** With `origin`: the active tab after the action, or before it when it failed. */
  tabId: string
  origin: string | null
  actor: BrowserActor
  action: BrowserAction['kind']
  effect: BrowserEffect
  status: 'succeeded' | 'failed'
  startedAt: number
  completedAt: number
  errorCode?: string
}

export interface ActionHooks {
  /** Asked before each click, fill, type and press of the agent. */
  authorizeMutation: AuthorizeMutation
  onReceipt(receipt: BrowserReceipt): void
}

/**
 * Runs the action at the head of a browser's queue: the control checks, the approval, the action, its receipt.
 * @param turn The agent's turn in which it was queued.
 */
export async function performNow(
  browser: TaskBrowser,
  actor: BrowserActor,
  action: BrowserAction,
  turn: number,
  { authorizeMutation, onReceipt }: ActionHooks,
): Promise<BrowserActionResult> {
  const { control, taskId } = browser
  control.assertActor(actor, { turn })
  // Until the turn ends. The person acts only on pages that they see.
  if (actor === 'agent') browser.setInUse(true)
  const { epoch } = control
  const assertActor = () => control.assertActor(actor, { epoch, turn })
  const place = () => ({ tabId: browser.activeTab.id, origin: browserOrigin(browser.activeTab.page.url) })
  const begun = {
    taskId,
    actor,
    action: action.kind,
    effect: actionEffect(action),
    ...place(),
    startedAt: Date.now(),
  }

  const emitReceipt = (outcome: Pick<BrowserReceipt, 'status'> & Partial<BrowserReceipt>) => {
    try {
      onReceipt({ ...begun, ...outcome, completedAt: Date.now() })
    } catch {
      // The action has happened, whether or not it could be recorded.
    }
  }

  try {
    if (actor === 'agent') assertByReference(action)
    let approved = action
    if (actor === 'agent' && isBrowserMutationAction(action)) {
      approved = await approveMutation(browser, action, authorizeMutation, assertActor)
      assertActor()
    }
    const result = await execute(browser, actor, approved, assertActor)
    assertActor()
    emitReceipt({ status: 'succeeded', ...place() })
    return result
  } catch (cause) {
    // Closing the browser makes its pages fail in all sorts of ways, none of which is the reason.
    const error =
      control.closed && !(cause instanceof BrowserError) ? taskDisconnected() : withoutForeignCode(cause)
    const code = errorCode(error)
    if (code === 'DOWNLOAD_REFUSED') browser.untoldDownload = false
    emitReceipt({ status: 'failed', errorCode: code })
    throw error
  }
}

/**
 * Selectors are for the person's interface. What the agent clicks has to be what the person was shown, and with a
 * selector such as `[value^="a"]` it could find out, letter by letter, what they typed.
 */
function assertByReference(action: BrowserAction): void {
  const of = action.kind === 'wait' ? action.condition : action
  if (!('target' in of) || !of.target || 'ref' in of.target) return
  throw new BrowserServiceError(
    'REF_REQUIRED',
    'Agent interactions must target a snapshot ref so the approved element is verified at execution. Take a snapshot and use its ref.',
  )
}
