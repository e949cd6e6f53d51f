export const MODEL_TIERS = ['lite', 'auto', 'pro', 'custom'] as const
export type ModelTier = (typeof MODEL_TIERS)[number]
export const EFFORT_LEVELS = ['low', 'medium', 'high', 'xhigh', 'max'] as const
export type EffortLevel = (typeof EFFORT_LEVELS)[number]

export const MODEL_IDS = {
  opus: 'claude-opus-5',
  sonnet: 'claude-sonnet-5',
  haiku: 'claude-haiku-4-5',
} as const
export type ModelId = (typeof MODEL_IDS)[keyof typeof MODEL_IDS]

export interface ModelRoute {
  model: ModelId
  effort: EffortLevel
  /** How the provider shows its thinking; tier routes only. */
  display?: 'summarized'
  /** The ceiling of output tokens. */
  maxTokens: number
}

export const TIER_ROUTES = {
  lite: { model: MODEL_IDS.sonnet, effort: 'medium', display: 'summarized', maxTokens: 32_000 },
  auto: { model: MODEL_IDS.opus, effort: 'high', display: 'summarized', maxTokens: 64_000 },
  pro: { model: MODEL_IDS.opus, effort: 'xhigh', display: 'summarized', maxTokens: 128_000 },
} as const satisfies Record<Exclude<ModelTier, 'custom'>, ModelRoute>

export const WORKER_ROUTES = {
  guardian: { model: MODEL_IDS.haiku, effort: 'low', maxTokens: 1024 },
} as const satisfies Record<string, ModelRoute>

export const TIER_COPY: Record<ModelTier, { label: string; description: string }> = {
  lite: { label: 'Lite', description: 'Same speed, cheaper' },
  auto: { label: 'Auto', description: 'For everyday use' },
  pro: { label: 'Pro', description: 'Same speed, smarter' },
  custom: { label: 'Custom', description: 'Choose your own settings' },
}

/** The custom tier is auto's route with the person's own fields over it. */
export function routeForTier(tier: ModelTier, custom?: Partial<ModelRoute>): ModelRoute {
  return tier === 'custom' ? { ...TIER_ROUTES.auto, ...custom } : TIER_ROUTES[tier]
}

export const BETAS = {
  compaction: 'compact-2026-01-12',
  contextManagement: 'context-management-2025-06-27',
  taskBudgets: 'task-budgets-2026-03-13',
  serverSideFallback: 'server-side-fallback-2026-07-01',
} as const

/** The provider takes no smaller task budget; a smaller request is raised to it. */
export const MIN_TASK_BUDGET = 20_000

export const supportsServerFallback = (model: string): boolean => model === MODEL_IDS.opus
