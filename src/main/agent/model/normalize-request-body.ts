import { isRecord } from '../../../shared/is-record.ts'
import {
  BETAS,
  EFFORT_LEVELS,
  MIN_TASK_BUDGET,
  MODEL_IDS,
  supportsServerFallback,
  TIER_ROUTES,
} from '../../../shared/model-routes.ts'
import { withCacheMarks } from './cache-marks.ts'

/** A complete request in the provider's form; what the daemon put into it passes unread. */
export interface ModelRequestBody {
  model: string
  max_tokens: number
  [member: string]: unknown
}

type Members = Record<string, unknown>

const DEFAULT_ROUTE = TIER_ROUTES.auto

/** The models choose for themselves, and refuse a request that tries to. */
const FORBIDDEN_SAMPLING_PARAMS = ['temperature', 'top_p', 'top_k']

/** Puts a request into the form that the provider accepts, with a stable prefix so that its prompt cache hits. */
export function normalizeRequestBody(given: unknown): ModelRequestBody {
  const body: Members = { ...members(given) }
  for (const name of FORBIDDEN_SAMPLING_PARAMS) delete body[name]
  const model = typeof body.model === 'string' && body.model ? body.model : DEFAULT_ROUTE.model
  const { max_tokens: limit, tools, messages } = body
  let thinking: Members | undefined = normalizeThinking(body.thinking)
  const outputConfig = normalizeOutputConfig(body.output_config)
  const hasFallback = supportsServerFallback(model)
  if (model === MODEL_IDS.haiku) {
    // This model has no effort setting, and rejects a request that names one.
    delete outputConfig.effort
    if (thinking.type === 'adaptive') thinking = undefined
  }
  return {
    ...body,
    model,
    max_tokens: typeof limit === 'number' && limit > 0 ? limit : DEFAULT_ROUTE.maxTokens,
    thinking,
    output_config: Object.keys(outputConfig).length > 0 ? outputConfig : undefined,
    tools: Array.isArray(tools) ? sortTools(tools) : tools,
    messages: withCacheMarks(messages),
    betas: normalizeBetas(body.betas, hasFallback, Boolean(outputConfig.task_budget)),
    fallbacks: hasFallback ? (body.fallbacks ?? 'default') : undefined,
    stream: true,
  }
}

function normalizeThinking(given: unknown): Members {
  const { budget_tokens: _, ...thinking } = members(given)
  if (thinking.type === 'disabled') return thinking
  const display = thinking.display === 'omitted' ? 'omitted' : 'summarized'
  return { ...thinking, type: 'adaptive', display }
}

function normalizeOutputConfig(given: unknown): Members {
  const config: Members = { ...members(given) }
  if (!isEffort(config.effort)) config.effort = DEFAULT_ROUTE.effort
  if (isRecord(config.task_budget)) {
    const { total } = config.task_budget
    const requested = typeof total === 'number' ? Math.trunc(total) : 0
    config.task_budget = {
      ...config.task_budget,
      type: 'tokens',
      total: Math.max(MIN_TASK_BUDGET, requested),
    }
  }
  return config
}

/** Undefined when there are none: they become a header, which the provider refuses when it is empty. */
function normalizeBetas(given: unknown, hasFallback: boolean, hasTaskBudget: boolean): string[] | undefined {
  const betas = new Set<string>(Array.isArray(given) ? given.filter(beta => typeof beta === 'string') : [])
  if (hasFallback) betas.add(BETAS.serverSideFallback)
  else betas.delete(BETAS.serverSideFallback)
  if (hasTaskBudget) betas.add(BETAS.taskBudgets)
  return betas.size > 0 ? [...betas].sort() : undefined
}

function sortTools(tools: unknown[]): unknown[] {
  const text = (value: unknown) => (typeof value === 'string' ? value : '')
  const keyed = tools.map(tool => {
    const { name, type } = members(tool)
    return { tool, key: `${text(name)}\0${text(type)}` }
  })
  return keyed.sort((a, b) => (a.key < b.key ? -1 : Number(a.key > b.key))).map(({ tool }) => tool)
}

const isEffort = (value: unknown): boolean => (EFFORT_LEVELS as readonly unknown[]).includes(value)

const members = (value: unknown): Members => (isRecord(value) ? value : {})
