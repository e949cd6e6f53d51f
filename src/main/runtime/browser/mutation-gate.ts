import type { ApprovalBridge } from '../../agent/approvals/approval-bridge.ts'
import { UNKNOWN_ORIGIN } from '../../agent/approvals/approval-requests.ts'
import type { AuthorizeMutation, BrowserMutation } from '../../browser/index.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'

export interface BrowserMutationCall {
  turnId: string
  callId: string
}

export interface MutationGateOptions {
  approvalBridge: Pick<ApprovalBridge, 'requestBrowserApproval'>
  threads: Pick<ThreadRegistry, 'statusOf'>
}

/**
 * Asks the person before each click, fill, type and key press of the agent. The browser asks only when the action
 * reaches the head of its queue, and knows nothing of tool calls: so the gate remembers which call each action is from.
 */
export class MutationGate {
  readonly #options: MutationGateOptions
  readonly #browserMutationCalls = new WeakMap<BrowserMutation, BrowserMutationCall>()

  constructor(options: MutationGateOptions) {
    this.#options = options
  }

  /** Call it before the action is performed. */
  note(action: BrowserMutation, call: BrowserMutationCall): void {
    this.#browserMutationCalls.set(action, call)
  }

  readonly authorizeBrowserMutation: AuthorizeMutation = async request => {
    const { taskId: threadId, tabId, action, target, targetSummary, allowTaskGrant } = request
    const call = this.#browserMutationCalls.get(action)
    if (!call) return false
    const origin = request.origin ?? UNKNOWN_ORIGIN
    const { decision, reason } = await this.#options.approvalBridge.requestBrowserApproval({
      threadId,
      ...call,
      rung: 2,
      policyReason: `Interact with ${origin}: ${action.kind}`,
      action: action.kind,
      origin,
      tabId,
      allowTaskGrant,
      inputSummary: `${targetSummary}\nExact action: ${JSON.stringify({ ...action, target })}`,
    })
    if (decision === 'hold') return 'hold'
    if (decision === 'deny') return reason ? { refusal: reason } : false
    // An approval that comes after the turn was stopped is too late.
    return this.#options.threads.statusOf(threadId) === 'running' || { refusal: 'The task was stopped.' }
  }
}
