import appInit from './app/0001_init.sql?raw'
import appSearch from './app/0002_fts_and_audit_guards.sql?raw'
import appTitleSearch from './app/0003_conversations_fts.sql?raw'
import appQueue from './app/0004_queued_turns.sql?raw'
import appDelegation from './app/0005_delegation.sql?raw'
import appSavedTasks from './app/0006_saved_tasks.sql?raw'
import appSchedules from './app/0007_schedule_shapes.sql?raw'
import appHeldEffects from './app/0008_pending_effects.sql?raw'
import appRetention from './app/0009_retention.sql?raw'
import appMissions from './app/0010_missions.sql?raw'
import appUsage from './app/0011_usage_ledger.sql?raw'
import appProfiles from './app/0012_assistant_profiles.sql?raw'
import appThreadMarks from './app/0013_thread_marks.sql?raw'
import appHandOverUrl from './app/0014_hand_over_url.sql?raw'
import appResting from './app/0015_resting_tasks.sql?raw'
import entitiesInit from './entities/0001_entities_init.sql?raw'
import type { Migration } from './run-migrations.ts'

/**
 * The schema of app.sqlite, step by step. A released text never changes again, not even in a comment:
 * every database that has applied it would take the change for damage and open read-only.
 */
export const APP_MIGRATIONS: readonly Migration[] = [
  { version: 1, name: '0001_init', sql: appInit },
  { version: 2, name: '0002_fts_and_audit_guards', sql: appSearch },
  { version: 3, name: '0003_conversations_fts', sql: appTitleSearch },
  { version: 4, name: '0004_queued_turns', sql: appQueue },
  { version: 5, name: '0005_delegation', sql: appDelegation },
  { version: 6, name: '0006_saved_tasks', sql: appSavedTasks },
  { version: 7, name: '0007_schedule_shapes', sql: appSchedules, foreignKeysOff: true },
  { version: 8, name: '0008_pending_effects', sql: appHeldEffects, additive: true },
  { version: 9, name: '0009_retention', sql: appRetention, additive: true },
  { version: 10, name: '0010_missions', sql: appMissions, additive: true },
  { version: 11, name: '0011_usage_ledger', sql: appUsage, additive: true },
  { version: 12, name: '0012_assistant_profiles', sql: appProfiles, additive: true },
  { version: 13, name: '0013_thread_marks', sql: appThreadMarks, additive: true },
  { version: 14, name: '0014_hand_over_url', sql: appHandOverUrl, additive: true },
  { version: 15, name: '0015_resting_tasks', sql: appResting, additive: true },
]

/** The schema of entities.sqlite, under the same rule. */
export const ENTITY_MIGRATIONS: readonly Migration[] = [
  { version: 1, name: '0001_entities_init', sql: entitiesInit },
]
