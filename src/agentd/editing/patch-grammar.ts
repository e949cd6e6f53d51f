/** The operations of one patch, as written. */
export type PatchOperation =
  | { kind: 'add'; path: string; content: string }
  | { kind: 'delete'; path: string }
  | { kind: 'update'; path: string; hunks: PatchHunk[]; moveTo?: string }

/**
 * Context and "-" lines together are what is searched for in the file; context and "+" lines are
 * what takes its place. Their order is therefore that of the patch.
 */
export interface PatchHunk {
  /** Only for the reader: it takes no part in finding where the hunk belongs. */
  header: string
  lines: HunkLine[]
}

export interface HunkLine {
  op: '+' | '-' | ' '
  text: string
}

/** A patch that is refused; the message is a sentence for the model. */
export class PatchParseError extends Error {
  override readonly name = 'PatchParseError'
}

export const BEGIN_PATCH = '*** Begin Patch'
const END_PATCH = '*** End Patch'
/**
 * The space at the end matters: a header without a path loses it to trimEnd and no longer matches,
 * so no operation gets an empty path.
 */
const ADD_FILE = '*** Add File: '
const DELETE_FILE = '*** Delete File: '
const UPDATE_FILE = '*** Update File: '
const MOVE_TO = '*** Move to: '

export function parsePatch(patch: string): PatchOperation[] {
  const lines = patch.replaceAll('\r\n', '\n').split('\n')
  // A patch of blank lines gives -1 here; the lookup is then undefined and fails the same check as
  // a wrong first line.
  const begin = lines.findIndex(line => !isBlank(line))
  if (lines[begin]?.trim() !== BEGIN_PATCH) {
    throw new PatchParseError(`a patch must start with "${BEGIN_PATCH}"`)
  }
  const operations: PatchOperation[] = []
  for (const line of lines.slice(begin + 1)) {
    // Only trailing space is cut, so file content " *** End Patch", with its context space, does
    // not end the patch.
    if (line.trimEnd() === END_PATCH) return operations.map(withoutEmptyHunks)
    readLine(operations, line)
  }
  throw new PatchParseError(`the patch is missing its "${END_PATCH}" line`)
}

/** The last operation takes what follows its header, except that a deletion takes nothing. */
function readLine(operations: PatchOperation[], line: string): void {
  // Headers are matched on the trimmed copy, but content is read from the raw line, so that
  // trailing spaces in a file survive.
  const marker = line.trimEnd()
  const open = operations.at(-1)
  const after = (prefix: string) => marker.slice(prefix.length).trim()
  // Headers are tested before content. Proper content starts with "+", "-" or a space, so it
  // cannot be mistaken for one.
  if (marker.startsWith(ADD_FILE)) {
    operations.push({ kind: 'add', path: after(ADD_FILE), content: '' })
  } else if (marker.startsWith(DELETE_FILE)) {
    operations.push({ kind: 'delete', path: after(DELETE_FILE) })
  } else if (marker.startsWith(UPDATE_FILE)) {
    operations.push({ kind: 'update', path: after(UPDATE_FILE), hunks: [] })
  } else if (marker.startsWith(MOVE_TO)) {
    if (open?.kind !== 'update') throw new PatchParseError('"*** Move to:" outside an update')
    open.moveTo = after(MOVE_TO)
  } else if (marker.startsWith('@@')) {
    if (open?.kind !== 'update') throw new PatchParseError('a hunk header outside an update')
    open.hunks.push({ header: after('@@'), lines: [] })
  } else if (open?.kind === 'add') {
    open.content += addedLine(line)
  } else if (open?.kind === 'update') {
    // The first hunk may leave out its "@@"; lines before any header go into a hunk with an empty
    // one.
    if (open.hunks.length === 0) open.hunks.push({ header: '', lines: [] })
    open.hunks.at(-1)?.lines.push(hunkLine(line))
  } else if (!isBlank(line)) {
    throw new PatchParseError(`content outside a file section: ${marker}`)
  }
}

function addedLine(line: string): string {
  if (line.startsWith('+')) return `${line.slice(1)}\n`
  if (isBlank(line)) return ''
  throw new PatchParseError(
    'every line of an added file must start with "+", including blank ones — re-send the patch with the whole ' +
      `file body prefixed, not pasted raw. First unprefixed line: ${quoteOffendingLine(line)}`,
  )
}

function hunkLine(line: string): HunkLine {
  const op = line.charAt(0)
  // An empty line stands for an empty context line, whose single space is missing.
  if (op === '') return { op: ' ', text: '' }
  if (op === '+' || op === '-' || op === ' ') return { op, text: line.slice(1) }
  throw new PatchParseError(`unrecognised patch line: ${line}`)
}

function quoteOffendingLine(line: string): string {
  const text = line.trim()
  // 80 characters stay whole; 81 become 79 and the ellipsis, again 80.
  return `"${text.length > 80 ? `${text.slice(0, 79)}…` : text}"`
}

/**
 * A header with no lines under it would show a bare "@@" in the preview and change nothing. An
 * update that only moves its file ends up with no hunks at all.
 */
const withoutEmptyHunks = (operation: PatchOperation): PatchOperation =>
  operation.kind === 'update'
    ? { ...operation, hunks: operation.hunks.filter(({ lines }) => lines.length > 0) }
    : operation

const isBlank = (line: string): boolean => line.trim() === ''
