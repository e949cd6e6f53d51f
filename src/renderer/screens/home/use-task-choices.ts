/*
 * Gathers the settings for the next task into one object that the home screen, its limit chips and
 * the task start share. Values from storage are checked on each render before they are handed out,
 * so callers get a known profile, a path or null, and limits that are on offer.
 */
import { useState } from 'react'
import { isRecord } from '../../../shared/is-record.ts'
import { type AssistantProfile, assistantProfile } from '../../../shared/tasks/assistant-profiles.ts'
import {
  MISSION_SPEND_CHOICES_MICRO_USD,
  MISSION_SUGGESTED_SPEND_MICRO_USD,
  MISSION_SUGGESTED_TIME_MS,
  MISSION_TIME_CHOICES_MS,
  type PublicTier,
  useAppSettings,
} from '../../foundation/settings/index.ts'
import { STORAGE_KEYS, usePersistedState } from '../../foundation/storage/index.ts'

export interface TaskLimits {
  spendCapMicroUsd: number
  activeTimeLimitMs: number
}

/**
 * Used field by field, when a stored limit is absent or no longer offered.
 */
const DEFAULT_MISSION_LIMITS: TaskLimits = {
  spendCapMicroUsd: MISSION_SUGGESTED_SPEND_MICRO_USD,
  activeTimeLimitMs: MISSION_SUGGESTED_TIME_MS,
}

/** How the next task is set up. Starting point, folder and limits are remembered; the rest ends with the screen. */
export function useTaskChoices() {
  const { settings } = useAppSettings()
  const [profileId, setProfileId] = usePersistedState<string>(STORAGE_KEYS.newTaskSelectedAgentId, 'research')
  // Typed as unknown because storage is not trusted to hold the right shape; the checks are in the
  // returned object.
  const [folder, setFolder] = usePersistedState<unknown>(STORAGE_KEYS.lastWorkspace, null)
  const [limits, setLimits] = usePersistedState<unknown>(STORAGE_KEYS.missionLimits, null)
  const [limitsEngaged, setLimitsEngaged] = useState(false)
  // Undefined means that the person has not chosen yet, so the app setting shows through and later
  // changes to it are followed. The `??` below matters for web access: a chosen `false` must win
  // over a default of `true`.
  const [tier, setTier] = useState<PublicTier>()
  const [webEnabled, setWebEnabled] = useState<boolean>()
  return {
    profileId: assistantProfile(profileId)?.id ?? 'research',
    // The wrappers narrow what callers may store, since the state itself accepts any string or any
    // value.
    setProfileId: (id: AssistantProfile['id']) => setProfileId(id),
    folderPath: isRecord(folder) && typeof folder.path === 'string' ? folder.path : null,
    setFolder: (chosen: { path: string; name: string }) => setFolder(chosen),
    limits: offeredLimits(limits),
    setLimits: (chosen: TaskLimits) => setLimits(chosen),
    limitsEngaged,
    setLimitsEngaged,
    tier: tier ?? settings.model.tier,
    setTier,
    webEnabled: webEnabled ?? settings.agent.webEnabledByDefault,
    setWebEnabled,
  }
}

export type TaskChoices = ReturnType<typeof useTaskChoices>

/** Storage may hold anything, also a limit that an earlier version offered. */
function offeredLimits(stored: unknown): TaskLimits {
  // Each limit is checked on its own. A stored spend cap that is still offered is kept even if the
  // time beside it is not, and only the time falls back to its default.
  const { spendCapMicroUsd: spend, activeTimeLimitMs: time } = isRecord(stored) ? stored : {}
  return {
    spendCapMicroUsd:
      MISSION_SPEND_CHOICES_MICRO_USD.find(cap => cap === spend) ?? DEFAULT_MISSION_LIMITS.spendCapMicroUsd,
    activeTimeLimitMs:
      MISSION_TIME_CHOICES_MS.find(limit => limit === time) ?? DEFAULT_MISSION_LIMITS.activeTimeLimitMs,
  }
}
