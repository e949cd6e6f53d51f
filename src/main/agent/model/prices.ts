import { MODEL_IDS, type ModelId } from '../../../shared/model-routes.ts'
import type { TokenUsage } from '../../../shared/usage.ts'
import { estimateInputTokens } from './input-tokens.ts'
import type { ModelRequestBody } from './normalize-request-body.ts'

/** Whole micro-US-dollars for a million tokens. */
export interface ModelPrice {
  /** Input that the prompt cache did not serve. */
  inputPerMTok: number
  outputPerMTok: number
  /** Input kept for five minutes. */
  cacheWritePerMTok: number
  cacheWrite1hPerMTok: number
  cacheReadPerMTok: number
}

const MODEL_PRICES: Readonly<Record<ModelId, ModelPrice>> = {
  [MODEL_IDS.opus]: {
    inputPerMTok: 5_000_000,
    outputPerMTok: 25_000_000,
    cacheWritePerMTok: 6_250_000,
    cacheWrite1hPerMTok: 10_000_000,
    cacheReadPerMTok: 500_000,
  },
  [MODEL_IDS.sonnet]: {
    inputPerMTok: 3_000_000,
    outputPerMTok: 15_000_000,
    cacheWritePerMTok: 3_750_000,
    cacheWrite1hPerMTok: 6_000_000,
    cacheReadPerMTok: 300_000,
  },
  [MODEL_IDS.haiku]: {
    inputPerMTok: 1_000_000,
    outputPerMTok: 5_000_000,
    cacheWritePerMTok: 1_250_000,
    cacheWrite1hPerMTok: 2_000_000,
    cacheReadPerMTok: 100_000,
  },
}

/** A model that we do not know costs as much as the dearest. */
const FALLBACK_PRICE = MODEL_PRICES[MODEL_IDS.opus]

const isPriced = (model: string): model is ModelId => Object.hasOwn(MODEL_PRICES, model)

/** The provider answers in the name of a dated version, such as "claude-haiku-4-5-20251001". */
function priceFor(model: string): ModelPrice {
  const undated = model.replace(/-\d{8}$/, '')
  return isPriced(undated) ? MODEL_PRICES[undated] : FALLBACK_PRICE
}

/** Rounded up, part by part: a sum of spending is never too small. */
const perMTok = (tokens: number, rate: number): number =>
  tokens > 0 ? Math.ceil((tokens * rate) / 1_000_000) : 0

export function estimateMicroUsd(model: string, usage: TokenUsage): number {
  const price = priceFor(model)
  const { cacheCreation5mInputTokens: shortWrites = 0, cacheCreation1hInputTokens: longWrites = 0 } = usage
  // Cache writes without a stated lifetime are priced as the more expensive kind.
  const otherWrites = Math.max(0, usage.cacheCreationInputTokens - shortWrites - longWrites)
  return (
    perMTok(usage.inputTokens, price.inputPerMTok) +
    perMTok(usage.outputTokens, price.outputPerMTok) +
    perMTok(shortWrites, price.cacheWritePerMTok) +
    perMTok(longWrites + otherWrites, price.cacheWrite1hPerMTok) +
    perMTok(usage.cacheReadInputTokens, price.cacheReadPerMTok)
  )
}

/** The most that a request can cost: every token it may produce, and all its input written to the dearest cache. */
export function reserveMicroUsd(body: ModelRequestBody): number {
  const price = priceFor(body.model)
  return (
    perMTok(Math.ceil(body.max_tokens), price.outputPerMTok) +
    perMTok(estimateInputTokens(body), price.cacheWrite1hPerMTok)
  )
}

/** How many output tokens an answer has to do without to cost so much less. */
export const outputTokensWorth = (model: string, microUsd: number): number =>
  Math.ceil((microUsd * 1_000_000) / priceFor(model).outputPerMTok)

/** As dollars, with four decimals below one cent. */
export function formatMicroUsd(microUsd: number): string {
  const dollars = microUsd / 1_000_000
  return `$${dollars.toFixed(dollars !== 0 && dollars < 0.01 ? 4 : 2)}`
}
