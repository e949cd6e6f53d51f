/*
 * Builds the object that tells a reader what the archive holds and what was kept out of it. Counts
 * and the file list come from the entries that `ExportArchive` has gathered, so it must be called
 * after the data has been added. The lists of data classes are constants and do not follow from
 * what was really written.
 */
import type { AuditAnchor, DbHandle } from '../../db/index.ts'
import type { ExportArchive } from './export-archive.ts'

const EXPORT_FORMAT_VERSION = 2

/**
 * Kept by hand: a table added to the export needs its class here too. A class stays listed even
 * when its table could not be read; that shows in `skipped`.
 */
const INCLUDED_DATA_CLASSES = [
  'conversations',
  'messages',
  'threads',
  'queued-turns',
  'routines',
  'routine-runs',
  'missions',
  'mission-segments',
  'memory',
  'projects',
  'people-and-agents',
  'browser-profiles',
  'widget-submissions',
  'automations',
  'automation-runs',
  'skills',
  'skill-approvals',
  'shared-conversations',
  'usage',
  'settings',
  'artifacts',
  'workspace-files',
  'rollouts',
  'audit-log',
  'audit-anchors',
  'source-references',
]

const SEALED = 'Sealed to this Mac’s Keychain.'
/**
 * A test looks for table names in this list as whole words. A table that the export does not query
 * has to be named here, as `password_entries` is in `storedIn`, or that test fails.
 */
const EXCLUDED_DATA_CLASSES = [
  { class: 'provider-api-keys', storedIn: 'secrets.json', reason: SEALED },
  { class: 'orvo-account-session', storedIn: 'account.json', reason: SEALED },
  { class: 'voice-transcription-key', storedIn: 'voice-secrets.json', reason: SEALED },
  { class: 'connector-tokens', storedIn: 'connector-secrets.json', reason: SEALED },
  {
    class: 'browser-sessions',
    storedIn: 'Partitions/, Cookies, Local Storage, Session Storage, Cache',
    reason: 'Per-task browser profiles hold live sign-ins and are never copied.',
  },
  {
    class: 'saved-sign-ins',
    storedIn: 'the password_entries table',
    reason: 'Saved passwords are credentials, and this archive holds none.',
  },
  {
    class: 'transient-approval-state',
    storedIn: 'memory and pending_effects',
    reason: 'An approval in flight is not a record of work.',
  },
  {
    class: 'managed-worktrees-and-chosen-folders',
    storedIn: 'folders outside Orvo, named in each task’s row',
    reason: 'Files in your own folders are yours already; Orvo never copied them.',
  },
  {
    class: 'database-bookkeeping',
    storedIn: 'data_migrations, audit_control and the search indexes',
    reason: 'Derived from the rows above, and rebuilt rather than restored.',
  },
  {
    class: 'signing-and-notarization-credentials',
    storedIn: 'the build machine',
    reason: 'Never present on an installed copy.',
  },
]

export interface ExportingApp {
  name: string
  version: string
  channel: string
}

/** Describes all that the archive holds so far, and all that it does not. */
export function exportManifest(
  { entries, skipped }: ExportArchive,
  {
    db,
    app,
    createdAt,
    anchors,
  }: { db: DbHandle; app: ExportingApp; createdAt: Date; anchors: AuditAnchor[] },
) {
  // A conversation adds both a `.json` and a `.md` entry, so the ending is needed to count it
  // once.
  const count = (folder: string, ending = '') =>
    entries.filter(({ path }) => path.startsWith(folder) && path.endsWith(ending)).length
  const purged = anchors.filter(({ purgedAt }) => purgedAt !== null)
  // Segments without a first retained row drop out: 101, null and 251 become 101 and 251, and the
  // checkpoint below reports 251. With none left it reports null, since `Math.max` of nothing
  // would be `-Infinity`.
  const retained = purged.flatMap(({ retainedFirstSeq }) => retainedFirstSeq ?? [])
  // `files` is a copy, so entries added to the archive later, such as the manifest itself, do not
  // slip into it. `skipped` is the archive's own array and would still show later additions.
  return {
    exportFormatVersion: EXPORT_FORMAT_VERSION,
    app,
    createdAt: createdAt.toISOString(),
    createdAtMs: createdAt.getTime(),
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC',
    includedDataClasses: INCLUDED_DATA_CLASSES,
    excludedDataClasses: EXCLUDED_DATA_CLASSES,
    contents: {
      conversations: count('conversations/', '.json'),
      workspaceFiles: count('workspace/'),
      artifactBlobs: count('artifacts/blobs/'),
      rollouts: count('rollouts/'),
    },
    skipped,
    databaseSchemaVersions: {
      app: db.all('SELECT version, name, applied_at FROM schema_migrations ORDER BY version'),
    },
    auditRetentionCheckpoint: {
      segments: anchors.length,
      purgedSegments: purged.length,
      retainedFirstSeq: retained.length > 0 ? Math.max(...retained) : null,
      anchors,
    },
    files: [...entries],
  }
}
