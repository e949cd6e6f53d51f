import { RpcCallError, RpcError } from '../../../shared/daemon/rpc.ts'
import type { ModelRequestBody } from './normalize-request-body.ts'
import { formatMicroUsd, outputTokensWorth, reserveMicroUsd } from './prices.ts'

/** A shorter answer would mostly break off within a thought or a file, and not be worth its request. */
const MIN_ANSWER_TOKENS = 4000

/** What a Mission may still spend. Its tasks share the key, and so the budget. */
export interface MissionBudget {
  key: string
  capMicroUsd: number | null
  spentMicroUsd: number
}

export interface MissionSpending {
  /** Null for a thread of no Mission. */
  missionBudget?: (threadId: string) => MissionBudget | null
  onMissionSpendRefused?: (threadId: string) => void
}

/** A request that has not ended. */
export interface OpenRequest {
  threadId: string
  /** Of its Mission's budget, if that has a limit. */
  key?: string
  body: ModelRequestBody
  /** The most that it can cost. */
  reserveMicroUsd: number
}

/**
 * Keeps each Mission within its budget. A request is refused only when what was spent leaves too little for it. What
 * the Mission's other requests may still cost is no reason, since most cost far less than they could: it waits for them.
 */
export class MissionBudgets {
  readonly #spending: MissionSpending
  /** In the order in which they came. */
  readonly #open = new Set<OpenRequest>()

  constructor(spending: MissionSpending) {
    this.#spending = spending
  }

  /** Fails like `affordableBody`. */
  open(threadId: string, body: ModelRequestBody): OpenRequest {
    const budget = this.#spending.missionBudget?.(threadId)
    const request =
      typeof budget?.capMicroUsd === 'number'
        ? { threadId, key: budget.key, body, reserveMicroUsd: reserveMicroUsd(body) }
        : { threadId, body, reserveMicroUsd: 0 }
    this.affordableBody(request)
    this.#open.add(request)
    return request
  }

  /** Whether the budget lasts even if this request, and each that came before it, costs all that it can. */
  hasRoomFor(request: OpenRequest): boolean {
    const { rest } = this.#read(request)
    let needed = Math.min(request.reserveMicroUsd, rest)
    for (const earlier of this.#open) {
      if (earlier === request) break
      if (earlier.key === request.key) needed += earlier.reserveMicroUsd
    }
    return needed <= rest
  }

  /** Asks for no longer an answer than the budget still covers, and fails when that would be too short. */
  affordableBody(request: OpenRequest): ModelRequestBody {
    const { threadId, body, reserveMicroUsd } = request
    const { spentMicroUsd, capMicroUsd, rest } = this.#read(request)
    const max_tokens = body.max_tokens - outputTokensWorth(body.model, Math.max(0, reserveMicroUsd - rest))
    if (max_tokens >= Math.min(body.max_tokens, MIN_ANSWER_TOKENS)) return { ...body, max_tokens }
    this.#spending.onMissionSpendRefused?.(threadId)
    const [spent, cap] = [spentMicroUsd, capMicroUsd].map(formatMicroUsd)
    throw new RpcCallError(
      RpcError.SpendCapExceeded,
      `this Mission has spent ${spent} of its ${cap} budget, which leaves too little for another step`,
      { spentMicroUsd, capMicroUsd, reserveMicroUsd, mission: true },
    )
  }

  close(request: OpenRequest): void {
    this.#open.delete(request)
  }

  /** Without a limit for a task of no Mission, such as one whose leader was deleted in the meantime. */
  #read({ threadId }: OpenRequest) {
    const { capMicroUsd, spentMicroUsd = 0 } = this.#spending.missionBudget?.(threadId) ?? {}
    const cap = capMicroUsd ?? Infinity
    return { spentMicroUsd, capMicroUsd: cap, rest: cap - spentMicroUsd }
  }
}
