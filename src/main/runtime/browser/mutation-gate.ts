import type { ApprovalBridge } from '../../agent/approvals/approval-bridge.ts'
import { UNKNOWN_ORIGIN } from '../../agent/approvals/approval-requests.ts'
import type { BrowserMutation, BrowserMutationRequest } from '../../browser/index.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'

export interface BrowserMutationCall {
  turnId: string
  callId: string
  action: BrowserMutation
}

export interface MutationGateOptions {
  approvalBridge: Pick<ApprovalBridge, 'requestBrowserApproval'>
  threads: Pick<ThreadRegistry, 'statusOf'>
}

/**
 * Asks the person before each click, fill, type and key press of the agent. The browser asks only when the action
 * reaches the head of its queue, and knows nothing of tool calls. So the calls wait here in the same order, and the
 * oldest is always the one that the browser is asking about.
 */
export class MutationGate {
  readonly #options: MutationGateOptions
  readonly #browserMutationCalls = new Map<string, Set<BrowserMutationCall>>()

  constructor(options: MutationGateOptions) {
    this.#options = options
  }

  /** Lists a call for as long as its action lasts. `perform` must queue it without awaiting, to keep the order. */
  async track<T>(threadId: string, call: BrowserMutationCall, perform: () => Promise<T>): Promise<T> {
    const calls = this.#browserMutationCalls.get(threadId) ?? new Set()
    this.#browserMutationCalls.set(threadId, calls.add(call))
    try {
      return await perform()
    } finally {
      calls.delete(call)
      if (calls.size === 0) this.#browserMutationCalls.delete(threadId)
    }
  }

  readonly authorizeBrowserMutation = async (request: BrowserMutationRequest): Promise<boolean | 'hold'> => {
    const { taskId: threadId, tabId, action, targetSummary } = request
    const [call] = this.#browserMutationCalls.get(threadId) ?? []
    if (call?.action.kind !== action) return false
    const origin = request.origin ?? UNKNOWN_ORIGIN
    const { decision } = await this.#options.approvalBridge.requestBrowserApproval({
      threadId,
      turnId: call.turnId,
      callId: call.callId,
      rung: 2,
      policyReason: `Interact with ${origin}: ${action}`,
      action,
      origin,
      tabId,
      inputSummary: `${targetSummary}\nExact action: ${JSON.stringify(call.action)}`,
    })
    if (decision === 'hold') return 'hold'
    // An approval that comes after the turn was stopped is too late.
    return decision === 'allow_once' && this.#options.threads.statusOf(threadId) === 'running'
  }
}
