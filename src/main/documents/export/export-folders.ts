/*
 * Copies artifacts, agent rollouts and the workspace from disk into the archive. Folders are read
 * through `listFolder`, which sorts by name, so the same files come out in the same order. File
 * names found there are checked before a file is added under them, and what is refused is noted
 * with its reason through `archive.skip`. Artifact records go first, since they tell which blobs
 * to copy; a blob that no record names stays out.
 */
import type { Dirent } from 'node:fs'
import { readdir, readFile, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { errMessage } from '../../../shared/err-message.ts'
import { isRecord } from '../../../shared/is-record.ts'
import { ArtifactFiles } from '../artifacts/artifact-files.ts'
import { blobsNamedBy } from '../artifacts/artifact-record.ts'
import { errorCode, READ_UNTRUSTED } from '../file-access.ts'
import { isSafeEntryName, isSafeId, isSafeSegment, UNSAFE_NAME } from './entry-names.ts'
import type { ExportArchive } from './export-archive.ts'

/**
 * Counts files that went in, not folders or skipped entries. Past it the walk still goes on, so
 * that the files left out are named one by one.
 */
const MAX_WORKSPACE_ENTRIES = 50_000

/**
 * Taken from the record as found: the sources are not checked, and `conversationId` is empty when
 * the record has no text there.
 */
interface CitedSources {
  artifactId: string
  conversationId: string
  sources: unknown[]
}

/** Copies what is on disk, also records that the store would not accept. Returns the web sources that they cite. */
export async function exportArtifacts(archive: ExportArchive, root: string): Promise<CitedSources[]> {
  const { refs, blobs } = new ArtifactFiles(root)
  // Records may share a blob; the set has it copied once.
  const hashes = new Set<string>()
  const cited: CitedSources[] = []
  for (const { name } of await listFolder(archive, 'artifacts/refs', refs)) {
    if (!name.endsWith('.json')) continue
    const artifactId = basename(name, '.json')
    // A name that fails the test is refused before its file is opened.
    const read = isSafeId(artifactId) ? await readRecord(join(refs, name)) : { refusal: UNSAFE_NAME }
    if ('refusal' in read) {
      archive.skip(`artifacts/refs/${name}`, read.refusal)
      continue
    }
    // The text goes in as it was read, not as a new rendering of the parsed record.
    await archive.addText(`artifacts/refs/${name}`, [read.text])
    for (const hash of blobsNamedBy(read.record)) hashes.add(hash)
    const { conversationId: task, sourceReferences: sources } = read.record
    if (Array.isArray(sources) && sources.length > 0) {
      cited.push({ artifactId, conversationId: typeof task === 'string' ? task : '', sources })
    }
  }
  for (const hash of [...hashes].sort()) {
    const [path, blob] = [`artifacts/blobs/${hash}`, join(blobs, hash)]
    // Asked first, so that a missing blob is reported as one that a record points at, not as a
    // file that would not open.
    const stats = await stat(blob).catch(() => null)
    // Most are pictures, PDFs and Office files, which are compressed already.
    if (stats?.isFile()) await archive.addFile(path, blob, { compress: false })
    else archive.skip(path, 'a record points at this file and the store does not have it')
  }
  return cited
}

async function readRecord(
  path: string,
): Promise<{ text: string; record: Record<string, unknown> } | { refusal: string }> {
  const text = await readFile(path, { encoding: 'utf8', flag: READ_UNTRUSTED }).catch(() => null)
  if (text === null) return { refusal: 'the record could not be read' }
  try {
    const record: unknown = JSON.parse(text)
    // Valid JSON such as `[]` is still no record. The throw lands in the `catch` below, so both
    // kinds of failure give the same sort of refusal.
    if (!isRecord(record)) throw new Error('not an object')
    return { text, record }
  } catch (error) {
    return { refusal: `the record could not be understood: ${errMessage(error)}` }
  }
}

export async function exportRollouts(archive: ExportArchive, folder: string): Promise<void> {
  for (const entry of await listFolder(archive, 'rollouts', folder)) {
    if (!entry.name.endsWith('.jsonl')) continue
    const path = `rollouts/${entry.name}`
    if (!isSafeEntryName(entry.name)) archive.skip(path, UNSAFE_NAME)
    else if (!entry.isFile()) archive.skip(path, 'the entry is not a readable regular file')
    else await archive.addFile(path, join(folder, entry.name))
  }
}

/** Breadth first, so that what the limit cuts off is the depths of some folder of packages. */
export async function exportWorkspace(archive: ExportArchive, root: string): Promise<void> {
  const prefixes = ['']
  let written = 0
  // The loop also visits prefixes pushed while it runs, which makes the array a queue: `''`, then
  // `a/` and `b/`, then `a/x/`.
  for (const prefix of prefixes) {
    const folder = join(root, prefix)
    for (const entry of await listFolder(archive, prefix ? `workspace/${prefix}` : 'workspace', folder)) {
      const path = `workspace/${prefix}${entry.name}`
      // The order matters. A folder with a refused name is never entered, and the limit comes
      // after the checks on type, so a link or pipe keeps its own reason. A directory entry
      // describes the link itself, so a link to a folder is skipped and not walked.
      if (!isSafeSegment(entry.name)) archive.skip(path, UNSAFE_NAME)
      else if (entry.isDirectory()) prefixes.push(`${prefix}${entry.name}/`)
      else if (entry.isSymbolicLink())
        archive.skip(path, 'symbolic links are not followed outside the workspace')
      else if (!entry.isFile()) archive.skip(path, 'the entry is not a regular file')
      else if (written >= MAX_WORKSPACE_ENTRIES)
        archive.skip(path, 'past the 50000-file limit for the workspace')
      else if (await archive.addFile(path, join(folder, entry.name))) written++
    }
  }
}

/** By name. A folder that was never made is no loss; one that is named in its parent (ending in "/") and gone is. */
async function listFolder(archive: ExportArchive, path: string, folder: string): Promise<Dirent[]> {
  try {
    const entries = await readdir(folder, { withFileTypes: true })
    // Compares code units, so the order does not depend on the locale; names within a folder are
    // unique, so no case for equals is needed.
    return entries.sort((a, b) => (a.name < b.name ? -1 : 1))
  } catch (error) {
    // `workspace` missing is passed over in silence, while `workspace/a/` was just listed by its
    // parent, so its absence is noted.
    const neverMade = errorCode(error) === 'ENOENT' && !path.endsWith('/')
    if (!neverMade) archive.skip(path, `the folder could not be read: ${errMessage(error)}`)
    return []
  }
}
