import type { ArtifactFormat, ArtifactRef, SourceReference } from './tasks/message-parts.ts'

export interface GeneratedArtifactEntry {
  id: string
  name: string
  mime: string
  bytes: number
  format: ArtifactFormat
  createdAt: number
  conversationId: string
  /** Null when the task is gone. */
  conversationTitle: string | null
}

export interface ArtifactPreview {
  artifact: ArtifactRef
  kind: 'image' | 'pdf' | 'text' | 'html'
  dataUrl?: string
  text?: string
  sourceReferences: SourceReference[]
  verification?: { kind: 'rendered-office'; renderedPages: number; structuralChecks: 'passed' }
}

export interface PagePreview {
  /** Counts from 1. */
  page: number
  width: number
  height: number
  dataUrl: string
}

export const PURGE_CLASS_IDS = [
  'tasks',
  'files',
  'workspace',
  'worktrees',
  'browser',
  'backups',
  'logs',
  'credentials',
] as const
export interface PurgePreview {
  classes: { id: (typeof PURGE_CLASS_IDS)[number]; bytes: number }[]
  totalBytes: number
  workspacePath: string
  worktreesPath: string
}

export interface ExportResult {
  exported: boolean
  /** Null when the person cancelled. */
  path: string | null
  files: number
  bytes: number
  /** How many files could not be included. */
  skipped: number
}

/** The Library lists no more files than these, the newest. */
export const MAX_LIBRARY_FILES = 500

/** What the account service has still to delete after the person removed all their data. */
export interface PendingRemoteDeletion {
  requestedAt: number
  remaining: string[]
}
