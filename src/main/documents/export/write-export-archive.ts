/*
 * Writes tasks, tables, settings, artifacts, rollouts, workspace and audit log into one ZIP and
 * returns the totals. The work runs inside the callback of writeReplacement, which hands over an
 * open file and its temporary path. A single ExportArchive gathers what was added and what was
 * skipped, so order matters: manifest and checksums are drawn from the entries before them.
 */
import { rmSync } from 'node:fs'
import { type FileHandle, stat } from 'node:fs/promises'
import { writeReplacement } from '../../../node/replace-file.ts'
import { type DbHandle, listAnchors } from '../../db/index.ts'
import { fileIdentity } from '../file-access.ts'
import { ZipWriter } from '../zip/zip-writer.ts'
import { ARCHIVE_README } from './archive-readme.ts'
import { ExportArchive } from './export-archive.ts'
import { auditLines, exportTables, exportTasks } from './export-database.ts'
import { exportArtifacts, exportRollouts, exportWorkspace } from './export-folders.ts'
import { type ExportingApp, exportManifest } from './manifest.ts'

export interface ExportSources {
  db: DbHandle
  rolloutsDir: string
  artifactsDir: string
  workspaceDir: string
  settings: object
  app: ExportingApp
}

export interface ExportSummary {
  files: number
  /** Before compression. */
  bytes: number
  skipped: number
}

/** Writes all of the person's work into one archive. Until it is whole, whatever lies at `target` stays as it is. */
export async function writeExportArchive(target: string, sources: ExportSources): Promise<ExportSummary> {
  // Any failure of stat counts as no older file, so a first export to a new name goes on.
  const older = await stat(target).catch(() => null)
  return writeReplacement(target, async (file, temporaryPath) => {
    // A quit in the middle would leave gigabytes under a hidden name in the person's own folder.
    const discard = () => rmSync(temporaryPath, { force: true })
    // Exit handlers cannot wait for promises, hence the synchronous removal.
    process.once('exit', discard)
    try {
      // Both the file being written and the one it replaces may lie inside an exported folder.
      const ownFiles = [await file.stat(), ...(older ? [older] : [])]
      // Without this await, the finally block would drop the exit handler while the archive is
      // still being written.
      return await writeArchive(file, new Set(ownFiles.map(fileIdentity)), sources)
    } finally {
      process.off('exit', discard)
    }
  })
}

async function writeArchive(
  file: FileHandle,
  ownFiles: Set<string>,
  sources: ExportSources,
): Promise<ExportSummary> {
  const { db, app } = sources
  const createdAt = new Date()
  const zip = new ZipWriter(file, createdAt)
  const archive = new ExportArchive(zip, ownFiles)
  await archive.addText('README.txt', [ARCHIVE_README])
  await exportTasks(archive, db)
  await exportTables(archive, db)
  await archive.addJson('settings.json', sources.settings)
  // The argument is evaluated first, so the artifacts go in before the list of their sources.
  await archive.addJson('sources.json', await exportArtifacts(archive, sources.artifactsDir))
  await exportRollouts(archive, sources.rolloutsDir)
  await exportWorkspace(archive, sources.workspaceDir)
  await archive.addText('audit/log.jsonl', auditLines(db))
  const anchors = listAnchors(db)
  await archive.addJson('audit/anchors.json', anchors)
  await archive.addJson('manifest.json', exportManifest(archive, { db, app, createdAt, anchors }))
  // The lines are built before this entry is added, so the manifest is covered but the checksum
  // file does not list itself.
  await archive.addText(
    'checksums.sha256',
    archive.entries.map(({ sha256, path }) => `${sha256}  ${path}\n`),
  )
  await zip.finish()

  const { entries, skipped } = archive
  const bytes = entries.reduce((sum, { byteSize }) => sum + byteSize, 0)
  return { files: entries.length, bytes, skipped: skipped.length }
}
