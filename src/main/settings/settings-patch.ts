/*
 * Checks what the interface sends when it asks for changed settings, and hands on a typed patch.
 * Each group may be absent. Two degrees of strictness meet here: an unknown model tier fails the
 * whole parse, while an appearance goes through `repairing`, so a bad member costs only itself.
 * Keys that the outer object does not name are stripped by zod instead of being refused.
 */
import * as z from 'zod'
import { DEFAULT_APPEARANCE } from '../../shared/settings/default-settings.ts'
import type { Appearance, SettingsPatch } from '../../shared/settings/settings.ts'
import { EffortAlias, ModelAlias } from '../ipc/input-schemas.ts'
import { repairing } from './repairing-schema.ts'
import { agentMembers, notificationMembers, SchemeSchema, textureMembers } from './setting-members.ts'

/**
 * Both ends count: 0 and 1 pass, 1.01 does not. The interface uses this scale for radiance too,
 * which the stored document keeps doubled.
 */
const fraction = z.number().min(0).max(1)

/** Accepts anything: an appearance is always whole, and what is missing or wrong takes its default. */
export const AppearanceSchema: z.ZodType<Appearance> = repairing(
  {
    scheme: SchemeSchema,
    accent: repairing(
      { hue: z.number().min(0).max(360), saturation: fraction, lightness: fraction, tint: fraction },
      DEFAULT_APPEARANCE.accent,
    ),
    radiance: fraction,
    texture: repairing(textureMembers, DEFAULT_APPEARANCE.texture),
  },
  DEFAULT_APPEARANCE,
)

/** A change of settings that the interface asks for. */
export const SettingsPatchSchema: z.ZodType<SettingsPatch> = z
  .object({
    appearance: AppearanceSchema,
    privacy: z
      .object({ mode: z.enum(['private', 'shared']), crashReports: z.boolean(), usageMetrics: z.boolean() })
      .partial(),
    model: z.object({ tier: ModelAlias, effort: EffortAlias }).partial(),
    agent: z.object(agentMembers).partial(),
    updates: z.object({ ring: z.enum(['stable', 'beta', 'canary']), autoInstall: z.boolean() }).partial(),
    notifications: z.object(notificationMembers).partial(),
    onboardingCompletedAt: z.int().nullable(),
  })
  .partial()
