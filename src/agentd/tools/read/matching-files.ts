import { isAscii, isUtf8 } from 'node:buffer'
import { close, type Dirent, fstat, open, read } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { type PathGuard, SAFE_READ_FLAGS } from '../../../node/path-guard/path-guard.ts'
import { filesOnDisk } from './files-on-disk.ts'
import { byName, SKIPPED_DIRECTORIES } from './list-dir.ts'
import { CLOSED, type PassedOver } from './passed-over.ts'

export const MAX_SEARCH_FILE_BYTES = 4_000_000
const MAX_SEARCH_FILES = 20_000

/** Files are searched in batches of this size; a batch's matches are yielded once it is done. */
const BATCH_FILES = 512
/** Files read in parallel; more would only queue up. */
const READERS = 16
/** So much text is matched in one go, some 20 ms of work; all tasks wait meanwhile. */
const STRETCH_LENGTH = 4_000_000

export interface FileSearch {
  pattern: RegExp
  glob: RegExp | undefined
  guard: PathGuard
  /** Whoever wants to look into these has to ask for them by their own path. */
  systemFolders: readonly string[]
  /** Runs the matching under a time limit, since the model's pattern may backtrack for ever. */
  inTime: <T>(job: () => T) => T
  passedOver: PassedOver
}

/**
 * The text files under a path with a line that the pattern matches, in the order of their names. Fails when there is
 * nothing at the path, or nothing that may be read.
 */
export async function* filesThatMatch(target: string, search: FileSearch): AsyncGenerator<string> {
  const { passedOver } = search
  const found = await stat(target)
  if (!found.isDirectory() && !found.isFile()) throw new Error('it is neither a file nor a folder')
  const files = found.isFile()
    ? [target]
    : filesIn(target, await readdir(target, { withFileTypes: true }), search)
  let left = MAX_SEARCH_FILES
  for await (const batch of filesToRead(files, search)) {
    const chosen = batch.slice(0, left)
    // The one file that the search names may be downloaded.
    const local = found.isFile() ? chosen : await filesOnDisk(chosen)
    passedOver.add(IN_CLOUD, chosen.length - local.length)
    yield* await lookThrough(local, search)
    left -= batch.length
    if (left < 0) {
      passedOver.limit = MAX_SEARCH_FILES
      return
    }
  }
}

/**
 * Those of the files whose names fit, and that may be read. Where these are rare, a batch is given before it is full,
 * since its matches may be all that is wanted; but only each time that twice as many files have been seen, since on a Mac
 * every batch costs a program's start.
 */
async function* filesToRead(
  files: AsyncIterable<string> | Iterable<string>,
  { glob, guard, inTime, passedOver }: FileSearch,
): AsyncGenerator<string[]> {
  let chosen: string[] = []
  let seen = 0
  let due = 0
  for await (const batch of inBatches(files)) {
    // Many a Mac's file names hold "ü" as "u" and two dots.
    const named = glob ? inTime(() => batch.filter(path => glob.test(path.normalize()))) : batch
    if (!glob || named.length > 0) passedOver.hasFittingName = true
    const readable = named.filter(path => guard.check(path, 'read').ok)
    passedOver.add(CLOSED, named.length - readable.length)
    chosen.push(...readable)
    seen += batch.length
    if (chosen.length < BATCH_FILES && seen < due) continue
    yield chosen
    chosen = []
    due = 2 * seen
  }
  yield chosen
}

async function* filesIn(folder: string, entries: Dirent[], search: FileSearch): AsyncGenerator<string> {
  const { guard, systemFolders, passedOver } = search
  for (const entry of entries.sort(byName)) {
    const path = join(folder, entry.name)
    if (entry.isFile()) yield path
    else if (entry.isSymbolicLink()) passedOver.add('links')
    else if (!entry.isDirectory()) continue
    else if (SKIPPED_DIRECTORIES.has(entry.name)) passedOver.add(`folders named ${entry.name}`)
    else if (systemFolders.includes(path)) passedOver.add("the system's folders")
    else if (!guard.check(path, 'read').ok) passedOver.add(CLOSED)
    else {
      const inner = await readdir(path, { withFileTypes: true }).catch(() => undefined)
      if (inner) yield* filesIn(path, inner, search)
      else passedOver.add(UNREADABLE)
    }
  }
}

const UNREADABLE = 'files and folders that cannot be read'
/** Says that reading is what downloads them: a command such as `grep -r` would do so too. */
const IN_CLOUD = 'files that are only in the cloud and would have to be downloaded to be read'

async function* inBatches(paths: AsyncIterable<string> | Iterable<string>): AsyncGenerator<string[]> {
  let batch: string[] = []
  for await (const path of paths) {
    batch.push(path)
    if (batch.length < BATCH_FILES) continue
    yield batch
    batch = []
  }
  yield batch
}

async function lookThrough(
  paths: readonly string[],
  { pattern, inTime, passedOver }: FileSearch,
): Promise<string[]> {
  const matching = new Set<string>()
  let texts: { path: string; text: string }[] = []
  let length = 0
  const match = () => {
    const stretch = texts
    texts = []
    length = 0
    inTime(() => {
      for (const { path, text } of stretch) {
        if (text.split('\n').some(line => pattern.test(line))) matching.add(path)
      }
    })
  }
  const isBeyondAscii = /[^\0-\x7f]/.test(pattern.source)
  const waiting = paths.values()
  const readOn = async () => {
    const buffer = Buffer.allocUnsafe(64 * 1024)
    for (const path of waiting) {
      const bytes = await readBytes(path, buffer).catch(() => UNREADABLE)
      if (typeof bytes === 'string') {
        passedOver.add(bytes)
        continue
      }
      if (bytes.includes(0)) {
        passedOver.add('files that are not text')
        continue
      }
      // Its ASCII is searched all the same.
      if (isBeyondAscii && !isUtf8(bytes)) passedOver.add('files that are not UTF-8')
      // Most source is plain ASCII, which needs no decoding. The decoder drops a byte order mark, which "^" would not
      // match behind.
      const text = isAscii(bytes) ? bytes.toString('latin1') : new TextDecoder().decode(bytes)
      if (hasEncodedWords(path, text)) passedOver.add('encoded words of mails, PDF and RTF files')
      texts.push({ path, text })
      length += text.length
      if (length > STRETCH_LENGTH) match()
    }
  }
  await Promise.all(Array.from({ length: READERS }, readOn))
  match()
  return paths.filter(path => matching.has(path))
}

/** Whether a text file holds words in a form that no pattern matches. The others in it are searched all the same. */
const hasEncodedWords = (path: string, text: string): boolean =>
  /\.(?:pdf|rtf)$/i.test(path) || (/\.(?:emlx?|mbox)$/i.test(path) && ENCODED_MAIL.test(text))

const ENCODED_MAIL = /^content-transfer-encoding: *(?:base64|quoted-printable)|=\?[\w-]+\?[bq]\?/im

const files = {
  open: promisify(open),
  read: promisify(read),
  fstat: promisify(fstat),
  close: promisify(close),
}

/** A file's bytes, in the given buffer when they fit, or the kind of files that it is passed over with. */
async function readBytes(path: string, buffer: Buffer): Promise<Buffer | string> {
  const file = await files.open(path, SAFE_READ_FLAGS)
  try {
    const { bytesRead } = await files.read(file, buffer, 0, buffer.length, 0)
    if (bytesRead < buffer.length) return buffer.subarray(0, bytesRead)
    const { size } = await files.fstat(file)
    if (size > MAX_SEARCH_FILE_BYTES) return 'files larger than 4 MB'
    const whole = Buffer.allocUnsafe(size)
    return whole.subarray(0, (await files.read(file, whole, 0, size, 0)).bytesRead)
  } finally {
    await files.close(file)
  }
}
