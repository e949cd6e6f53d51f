/*
 * Maps each class of the person's data to the paths that hold it, without touching the disk. The
 * preview and the purge both take their paths from here, so a path added to a class is measured
 * and deleted alike. A listed path need not exist.
 */
import { join } from 'node:path'
import type { PURGE_CLASS_IDS } from '../../../shared/files.ts'
import type { PathResolver } from '../../paths/index.ts'

const SECRET_FILES = ['secrets.json', 'account.json', 'voice-secrets.json', 'connector-secrets.json']

/** What the web engine may keep in the data folder. */
const CHROMIUM_ENTRIES = [
  'Partitions',
  'partitions',
  'Cache',
  'Code Cache',
  'GPUCache',
  'DawnCache',
  'DawnGraphiteCache',
  'DawnWebGPUCache',
  'Local Storage',
  'Session Storage',
  'IndexedDB',
  'Service Worker',
  'blob_storage',
  'Crashpad',
  'DIPS',
  'DIPS-wal',
  'Trust Tokens',
  'Trust Tokens-journal',
  'Local State',
  'Preferences',
  'SharedStorage',
  'SharedStorage-wal',
  'Shared Dictionary',
  'Network Persistent State',
  'Cookies',
  'Cookies-journal',
  'TransportSecurity',
]

/**
 * The empty suffix keeps the database itself in the list: "app.sqlite" yields that name, then the
 * same with "-wal", "-shm" and "-journal". A write-ahead log can hold committed rows that are not
 * in the main file yet, so it must go along.
 */
const withSqliteSidecars = (path: string): string[] =>
  ['', '-wal', '-shm', '-journal'].map(suffix => path + suffix)

/** Where each kind of the person's data lies: what the preview measures is what the purge deletes. */
export function purgeClassPaths(paths: PathResolver): Record<(typeof PURGE_CLASS_IDS)[number], string[]> {
  const inRoot = (name: string) => join(paths.root, name)
  return {
    tasks: [
      paths.rollouts,
      ...[paths.appDb, paths.entitiesDb, paths.agentRuntimeDb].flatMap(withSqliteSidecars),
    ],
    files: [paths.artifacts, paths.artifactReveals],
    workspace: [paths.workspace],
    worktrees: [paths.managedWorktrees],
    browser: CHROMIUM_ENTRIES.map(inRoot),
    backups: [paths.backups],
    logs: [paths.changeJournal, paths.logs, paths.runtimeDir],
    credentials: [paths.settingsFile, paths.bootLedgerFile, ...SECRET_FILES.map(inRoot)],
  }
}
