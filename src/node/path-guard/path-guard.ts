import { closeSync, constants, existsSync, fstatSync, lstatSync, openSync, readFile } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { promisify } from 'node:util'
import { whyClosedToWriting } from '../own-program.ts'
import { inFolder } from './in-folder.ts'
import { CREDENTIAL_FILE_PATTERNS, DEFERRED_EXECUTION_PATTERNS, dedupe } from './protected-paths.ts'

export interface PathPolicy {
  /** The writable roots when absent. */
  readableRoots?: readonly string[]
  writableRoots: readonly string[]
  /** Closed to writes as well. */
  readDenylist: readonly string[]
  /** Closed to writes alone. */
  writeDenylist?: readonly string[]
}

export type PathAccess = 'read' | 'write'

export type PathRefusal =
  | 'relative_without_cwd'
  | 'credential_shaped'
  | 'read_denied'
  | 'outside_readable_roots'
  | 'outside_writable_roots'
  | 'write_denied'
  | 'symlink'
  | 'not_a_regular_file'
  | 'moved_under_us'

export type PathVerdict =
  | {
      ok: true
      /** Where the file system will find it, links resolved. */
      path: string
      /** The file runs later as the person, outside the sandbox. */
      deferredExecution: boolean
    }
  | { ok: false; path: string; code: PathRefusal; reason: string }

export class PathGuardError extends Error {
  override readonly name = 'PathGuardError'
  readonly code: PathRefusal
  readonly path: string

  constructor(refusal: { code: PathRefusal; path: string; reason: string }) {
    super(refusal.reason)
    this.code = refusal.code
    this.path = refusal.path
  }
}

export interface OpenedFile {
  /** The descriptor; whoever asked for it closes it. */
  handle: number
  path: string
  size: number
}

/** Judges every path that the agent names, by where the file system would really lead it. */
export class PathGuard {
  readonly #policy: Required<PathPolicy>

  constructor(policy: PathPolicy) {
    this.#policy = normalizePolicy(policy)
  }

  /** Opens no file, so it may run before anything is approved. */
  async validate(candidate: string, cwd: string, access: PathAccess): Promise<PathVerdict> {
    if (!isAbsolute(candidate) && cwd === '') {
      const reason = 'relative path supplied without a working directory'
      return { ok: false, path: candidate, code: 'relative_without_cwd', reason }
    }
    const verdict = this.check(await resolveExistingAncestor(resolve(cwd, candidate)), access)
    if (!verdict.ok || verdict.deferredExecution || access === 'read') return verdict
    return { ...verdict, deferredExecution: isInRepository(verdict.path) }
  }

  /** The verdict on a path that is absolute and resolved already. */
  check(path: string, access: PathAccess): PathVerdict {
    const refuse = (code: PathRefusal, reason: string): PathVerdict => ({ ok: false, path, code, reason })
    if (isCredentialShaped(path)) {
      const shape = looksLikePrivateKey(path)
        ? 'looks like a private key'
        : 'matches a credential-shaped name'
      return refuse('credential_shaped', `path ${shape} (rung 3, never overridable)`)
    }
    const denied = this.#policy.readDenylist.find(entry => contains(entry, path))
    if (denied !== undefined) return refuse('read_denied', `path is inside the denied subtree ${denied}`)
    const isInside = (root: string) => contains(root, path)
    if (access === 'read' && !this.#policy.readableRoots.some(isInside)) {
      return refuse('outside_readable_roots', 'read target is outside every selected workspace root')
    }
    if (access === 'write' && !this.#policy.writableRoots.some(isInside)) {
      return refuse('outside_writable_roots', 'write target is outside every writable root')
    }
    const closed = access === 'write' ? this.#policy.writeDenylist.find(isInside) : undefined
    if (closed !== undefined) return refuse('write_denied', whyClosedToWriting(closed))
    return { ok: true, path, deferredExecution: isDeferredExecution(path) }
  }

  /**
   * Opens a file for reading and makes sure that what was opened is what was judged. Throws a `PathGuardError`,
   * or the file system's own error.
   */
  async openRead(candidate: string, cwd: string): Promise<OpenedFile> {
    const judged = accepted(await this.validate(candidate, cwd, 'read')).path
    return inFolder(dirname(judged), folder => {
      const { path } = accepted(this.check(join(folder, basename(judged)), 'read'))
      return { path, ...openRegularFile(path) }
    })
  }
}

/** Opens the file by its bare name; to be called inside `inFolder`. */
function openRegularFile(path: string): { handle: number; size: number } {
  const name = basename(path) || '.'
  const judged = lstatSync(name, { bigint: true })
  if (judged.isSymbolicLink()) throw refusal('symlink', path, 'target is a symbolic link')
  // Before the open as well: opening a pipe or a device can wait for ever or set something off.
  if (!judged.isFile()) throw notRegular(path)
  const handle = openUnfollowed(name, path)
  try {
    const opened = fstatSync(handle, { bigint: true })
    if (!opened.isFile()) throw notRegular(path)
    if (opened.dev !== judged.dev || opened.ino !== judged.ino) {
      throw refusal('moved_under_us', path, 'file identity changed between check and open')
    }
    return { handle, size: Number(opened.size) }
  } catch (error) {
    closeSync(handle)
    throw error
  }
}

export const isCredentialShaped = (path: string): boolean =>
  CREDENTIAL_FILE_PATTERNS.some(pattern => pattern.test(path))

/** Told apart because presentations end in ".key" too: their owner has to learn why they are refused. */
export const looksLikePrivateKey = (path: string): boolean => path.endsWith('.key')

/** No system takes a longer path, so nothing that long exists. */
export const LONGEST_PATH = 4096

/** Some patterns take quadratic time, which would block all tasks, so they are not run on an overlong path. */
const isDeferredExecution = (path: string): boolean =>
  path.length <= LONGEST_PATH && DEFERRED_EXECUTION_PATTERNS.some(pattern => pattern.test(path))

/** Whether the path lies in a git folder, whose settings and hooks run later, whatever that is named. */
function isInRepository(path: string): boolean {
  if (path.length > LONGEST_PATH) return false
  for (let folder = path; folder !== dirname(folder); folder = dirname(folder)) {
    if (holds(folder, 'HEAD', 'objects', 'refs')) return true
    // A working tree can lie in its repository. Its files are ordinary ones.
    if (holds(folder, '.git')) return false
  }
  return false
}

/** Asked at once, since the path has just been resolved; waiting for an answer each time would take far longer. */
const holds = (folder: string, ...names: string[]): boolean =>
  names.every(name => existsSync(join(folder, name)))

export function contains(root: string, child: string): boolean {
  if (root === '') return false
  const end = root.endsWith('/') ? root.length - 1 : root.length
  // The cheap test comes first: this runs dozens of times for every file in a listing.
  return (child.length === end || child[end] === '/') && child.startsWith(root.slice(0, end))
}

function normalizePolicy(policy: PathPolicy): Required<PathPolicy> {
  // An empty text would resolve to the daemon's own folder.
  const absolute = (paths: readonly string[]) => dedupe(paths).map(path => resolve(path))
  return {
    readableRoots: absolute(policy.readableRoots ?? policy.writableRoots),
    writableRoots: absolute(policy.writableRoots),
    readDenylist: absolute(policy.readDenylist),
    writeDenylist: absolute(policy.writeDenylist ?? []),
  }
}

/** The path with every link of its existing part resolved; what does not exist yet stays as it is written. */
export async function resolveExistingAncestor(absolute: string, look = realPathOf): Promise<string> {
  for (let part = absolute; ; part = dirname(part)) {
    // Whatever the failure, an ancestor tells where the path leads.
    const real = await look(part)
    if (real !== undefined) return join(real, absolute.slice(part.length))
    if (part === dirname(part)) return absolute
  }
}

const realPathOf = async (path: string): Promise<string | undefined> =>
  path.length > LONGEST_PATH ? undefined : realpath(path).catch(() => undefined)

/** The same for many paths: they share most of their ancestors, each of which is looked up once. */
export function resolveExistingAncestors(paths: readonly string[]): Promise<string[]> {
  const known = new Map<string, Promise<string | undefined>>()
  const look = (path: string) => {
    const found = known.get(path) ?? realPathOf(path)
    known.set(path, found)
    return found
  }
  return Promise.all(paths.map(path => resolveExistingAncestor(path, look)))
}

/** For opening a file that a command may have swapped: follows no link, and does not block on a pipe. */
export const SAFE_READ_FLAGS = constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOFOLLOW

/** All that an open file holds. */
export const readOpened: (handle: number) => Promise<Buffer> = promisify(readFile)

function openUnfollowed(name: string, path: string): number {
  try {
    return openSync(name, SAFE_READ_FLAGS)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ELOOP') throw error
    throw refusal('symlink', path, 'target became a symbolic link (O_NOFOLLOW)')
  }
}

/** The verdict when it accepts; its refusal is thrown. */
export function accepted(verdict: PathVerdict): Extract<PathVerdict, { ok: true }> {
  if (!verdict.ok) throw new PathGuardError(verdict)
  return verdict
}

const refusal = (code: PathRefusal, path: string, reason: string) =>
  new PathGuardError({ code, path, reason })

const notRegular = (path: string) => refusal('not_a_regular_file', path, 'descriptor is not a regular file')
