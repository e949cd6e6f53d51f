/*
 * Defines the shape of the stored settings and repairs what is read into it. Two groups first pass
 * through a function that rewrites older forms, then each member is checked and falls back on its
 * own. The migrations must run before that check, since it would replace an old form with defaults
 * and lose the person's choice.
 */
import * as z from 'zod'
import { isRecord } from '../../shared/is-record.ts'
import { EFFORT_LEVELS, MODEL_TIERS } from '../../shared/model-routes.ts'
import { DEFAULT_SETTINGS } from '../../shared/settings/default-settings.ts'
import { RELEASE_CHANNELS } from '../paths/index.ts'
import { repairing } from './repairing-schema.ts'
import { agentMembers, notificationMembers, SchemeSchema, textureMembers } from './setting-members.ts'
import { DEFAULT_WINDOW } from './stored-window.ts'

/**
 * Any other stored version is read as this one, so the migrations cannot go by the number and look
 * at the shape of the data instead.
 */
export const SETTINGS_SCHEMA_VERSION = 2

/**
 * Serves both as the fallback of each accent member and as the accent of a whole appearance group
 * that cannot be read.
 */
const DEFAULT_ACCENT = { h: 28, s: 31.91, l: 90.78, tint: 0.3 }
const DEFAULT_TEXTURE = DEFAULT_SETTINGS.appearance.texture

/** The settings file. Any object reads as a whole document: what is missing or invalid takes its default. */
export const SettingsSchema = z.object({
  schemaVersion: z.literal(SETTINGS_SCHEMA_VERSION).catch(SETTINGS_SCHEMA_VERSION),
  appearance: repairing(
    {
      scheme: SchemeSchema,
      accent: repairing(
        {
          h: z.number().min(0).max(360),
          s: z.number().min(0).max(100),
          l: z.number().min(0).max(100),
          tint: z.number().min(0).max(1),
        },
        DEFAULT_ACCENT,
      ),
      radiance: z.number().min(0).max(2),
      texture: z.preprocess(readLegacyTexture, repairing(textureMembers, DEFAULT_TEXTURE)),
      reduceTransparency: z.boolean(),
    },
    {
      scheme: 'light',
      accent: DEFAULT_ACCENT,
      radiance: 0.4,
      texture: DEFAULT_TEXTURE,
      reduceTransparency: false,
    },
  ),
  privacy: repairing(
    {
      mode: z.enum(['private', 'standard']),
      crashReports: z.boolean(),
      telemetry: z.boolean(),
      sensitiveDomains: z.array(z.string().max(253)).max(500),
    },
    { mode: 'private', crashReports: false, telemetry: false, sensitiveDomains: [] },
  ),
  model: repairing({ tier: z.enum(MODEL_TIERS), effort: z.enum(EFFORT_LEVELS) }, DEFAULT_SETTINGS.model),
  agent: z.preprocess(migrateAgentBlock, repairing(agentMembers, DEFAULT_SETTINGS.agent)),
  window: repairing(
    {
      width: z.int().min(400).max(20_000),
      height: z.int().min(300).max(20_000),
      x: z.int().nullable(),
      y: z.int().nullable(),
      maximized: z.boolean(),
    },
    DEFAULT_WINDOW,
  ),
  updates: repairing(
    { channel: z.enum(RELEASE_CHANNELS), autoCheck: z.boolean() },
    { channel: 'stable', autoCheck: true },
  ),
  notifications: repairing(notificationMembers, DEFAULT_SETTINGS.notifications),
  onboardingCompletedAt: z.int().nullable().catch(null),
  /** What the person has chosen in the folder dialog, the latest first. The interface cannot change it. */
  folders: z.array(z.string()).catch([]),
})

/**
 * The type after parsing, with the fallbacks applied, so code that holds a document need not
 * expect absent groups.
 */
export type SettingsDocument = z.output<typeof SettingsSchema>

/** Older files name their texture in one word. */
function readLegacyTexture(stored: unknown): unknown {
  if (stored === 'none') return { type: 'dots', step: 0 }
  // Anything else goes on unchanged: a current object is checked member by member, and an unknown
  // word ends as the default texture.
  return stored === 'grain' || stored === 'paper' ? { type: 'dots', step: 6 } : stored
}

/** Older files hold two switches in place of the one choice for file edits. */
function migrateAgentBlock(stored: unknown): unknown {
  if (!isRecord(stored)) return stored
  // Without this check, a current block that lacks `fileEdits` would get `auto-reversible` here
  // and never reach its default.
  if (!('autoApproveAll' in stored || 'autoApproveLowRiskEdits' in stored)) return stored
  // Takes both old names out of the block. The value of `autoApproveAll` has no effect; its
  // presence alone starts the migration.
  const { autoApproveAll: _, autoApproveLowRiskEdits, ...kept } = stored
  // `kept` comes last, so a `fileEdits` that is already stored wins over the derived one. For
  // example, `{ autoApproveLowRiskEdits: false, sandbox: true }` becomes `{ fileEdits: 'ask',
  // sandbox: true }`, while a block with only `autoApproveAll` gets `auto-reversible`.
  return { fileEdits: autoApproveLowRiskEdits === false ? 'ask' : 'auto-reversible', ...kept }
}
