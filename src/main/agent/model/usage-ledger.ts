import { addUsage, EMPTY_USAGE, type TokenUsage } from '../../../shared/usage.ts'
import { estimateMicroUsd } from './prices.ts'

interface Spend {
  usage: TokenUsage
  microUsd: number
  requests: number
}
export interface ThreadSpend extends Spend {
  threadId: string
}
export interface TurnSpend extends Spend {
  turnId: string
}

/** How well the provider's prompt cache served one request. */
export interface CacheReport {
  cacheReadInputTokens: number
  cacheCreationInputTokens: number
  uncachedInputTokens: number
  /** Something early in the prompt must have changed: the thread has used this model before, yet nothing was cached. */
  suspectedInvalidator: boolean
}

const NOTHING: Readonly<Spend> = { usage: EMPTY_USAGE, microUsd: 0, requests: 0 }

/** What each thread and each turn has spent since the application started. */
export class UsageLedger {
  readonly #threads = new Map<string, Spend>()
  readonly #turns = new Map<string, Spend>()
  /** The models that each thread has been billed for. */
  readonly #models = new Map<string, Set<string>>()

  record(threadId: string, turnId: string, model: string, usage: TokenUsage) {
    const cache = cacheReport(usage, this.isCacheEligible(threadId, model))
    this.#models.set(threadId, (this.#models.get(threadId) ?? new Set()).add(model))
    const microUsd = estimateMicroUsd(model, usage)
    this.#threads.set(threadId, add(this.#threads.get(threadId), usage, microUsd))
    this.#turns.set(turnId, add(this.#turns.get(turnId), usage, microUsd))
    return { microUsd, thread: this.threadSpend(threadId), turn: this.turnSpend(turnId), cache }
  }

  isCacheEligible(threadId: string, model: string): boolean {
    return this.#models.get(threadId)?.has(model) ?? false
  }

  threadSpend(threadId: string): ThreadSpend {
    return { threadId, ...(this.#threads.get(threadId) ?? NOTHING) }
  }

  turnSpend(turnId: string): TurnSpend {
    return { turnId, ...(this.#turns.get(turnId) ?? NOTHING) }
  }

  forgetThread(threadId: string): void {
    this.#threads.delete(threadId)
    this.#models.delete(threadId)
  }

  forgetTurn(turnId: string): void {
    this.#turns.delete(turnId)
  }
}

const add = ({ usage, microUsd, requests }: Spend = NOTHING, more: TokenUsage, cost: number): Spend => ({
  usage: addUsage(usage, more),
  microUsd: microUsd + cost,
  requests: requests + 1,
})

export const cacheReport = (usage: TokenUsage, isEligible: boolean): CacheReport => ({
  cacheReadInputTokens: usage.cacheReadInputTokens,
  cacheCreationInputTokens: usage.cacheCreationInputTokens,
  uncachedInputTokens: usage.inputTokens,
  suspectedInvalidator: isEligible && usage.cacheReadInputTokens === 0,
})
