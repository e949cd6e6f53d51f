/*
 * Turns an item of a thread into the title, detail and icon of its step row. describeItem switches
 * on the item's type and leaves the longer cases to helpers for file changes, specialists and
 * tools. Undefined means that the item gets no row, so callers must handle it. How a step ended is
 * mostly not told here: itemResult supplies that text.
 */
import { operationWords } from '../../../shared/connections.ts'
import type { ActionKind, DiffStat, ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { isRecord } from '../../../shared/is-record.ts'
import { countDeletedFiles } from '../../../shared/patch-preview.ts'
import { basename } from '../../foundation/format/index.ts'
import { toolWords } from './tool-words.ts'

export type ItemIcon =
  'terminal' | 'document' | 'folderTree' | 'magnifier' | 'folder' | 'plug' | 'robot' | 'globe'

/** What a step row says. */
export interface ItemDescriptor {
  /**
   * The only required text; a detail that would be empty is mostly turned into undefined, so that
   * a row has no blank part.
   */
  title: string
  detail?: string
  icon: ItemIcon
  /**
   * Set only for file changes, from their diffStat.
   */
  delta?: DiffStat
}

/**
 * Keyed by every ActionKind, so a new kind fails to type-check until it has a title.
 */
const COMMANDS: Record<ActionKind, ItemDescriptor> = {
  read: { title: 'Reading your files', icon: 'document' },
  list: { title: 'Searching your files', icon: 'folderTree' },
  search: { title: 'Searching your files', icon: 'magnifier' },
  write: { title: 'Updating your files', icon: 'document' },
  unknown: { title: 'Running a check', icon: 'terminal' },
}

const LOCAL_TOOLS: Record<ItemOf<'localToolCall'>['tool'], ItemDescriptor> = {
  read_file: { title: 'Read', icon: 'document' },
  list_dir: { title: 'Looked through', icon: 'folderTree' },
  search: { title: 'Searched', icon: 'magnifier' },
}

/**
 * "busy" stands for any status other than failed and completed, so an interrupted search also
 * reads "Searching web".
 */
const WEB_TITLES = {
  search: { failed: 'Web search failed', completed: 'Searched web', busy: 'Searching web' },
  fetch: { failed: 'Web fetch failed', completed: 'Fetched page', busy: 'Fetching page' },
}

/**
 * A tool that is not listed gets its title from its own name, through humanizeToolName.
 */
const TOOL_NAMES = new Map([
  ['browser', 'Used the browser'],
  ['connector', 'Used a connection'],
  ['create_document', 'Made a document'],
  ['create_presentation', 'Made a deck'],
  ['create_spreadsheet', 'Made a spreadsheet'],
  ['memory_commit', 'Remembered'],
])

/** They show through the rows of the specialists instead. */
const DELEGATION_TOOLS = ['create_task', 'wait_task', 'read_task', 'message_task']

/** Nothing for an item that gets no step row. */
export function describeItem(item: ThreadItem): ItemDescriptor | undefined {
  switch (item.type) {
    case 'userMessage':
    case 'agentMessage':
    case 'reasoning':
    case 'missionCheckpoint':
      return undefined
    case 'commandExecution':
      // What asks for the network may push or install, which nobody would call a check.
      return item.action === 'unknown' && item.networkRequested
        ? { title: 'Running a command', icon: 'terminal' }
        : COMMANDS[item.action]
    case 'fileChange':
      return describeFileChange(item)
    case 'dynamicToolCall':
      if (DELEGATION_TOOLS.includes(item.tool)) return undefined
      return { title: humanizeToolName(item.tool), detail: toolDetail(item), icon: 'plug' }
    case 'subAgentActivity':
      return { title: specialistTitle(item), icon: 'robot' }
    case 'webResearch': {
      const outcome = item.status === 'failed' || item.status === 'completed' ? item.status : 'busy'
      return { title: WEB_TITLES[item.tool][outcome], detail: item.input || undefined, icon: 'globe' }
    }
    case 'artifactCreated':
      return { title: 'Wrote', detail: item.artifact.name, icon: 'document' }
    case 'localToolCall':
      // Only the first path is named; a call without paths shows the title alone.
      return { ...LOCAL_TOOLS[item.tool], detail: basename(item.paths[0] ?? '') || undefined }
    case 'browserTakeover':
      return { title: 'Browser needs you', detail: item.reason, icon: 'globe' }
    default:
      // From the log of a newer version.
      return { title: 'Working', icon: 'folder' }
  }
}

function describeFileChange(item: ItemOf<'fileChange'>): ItemDescriptor | undefined {
  const { paths, diffStat } = item
  const [path] = paths
  // A change without paths has nothing to name and so gets no row.
  if (path === undefined) return undefined
  const look = { icon: 'document', delta: diffStat } as const
  // Several files share one neutral verb, since the patch may treat them differently; verbFor is
  // asked only about a single file.
  if (paths.length > 1) return { title: `Update ${paths.length} files`, ...look }
  return { title: verbFor(item), detail: basename(path), ...look }
}

/** Of the file, not of its lines: one that only lost some is still there. */
function verbFor({ patchPreview }: ItemOf<'fileChange'>): string {
  // A patch that opens with "+++ " has no old side, so the file is new. This is tested first; a
  // removed line that merely ends in "(deleted)" still has to give "Update".
  if (patchPreview.startsWith('+++ ')) return 'Add'
  return countDeletedFiles(patchPreview) > 0 ? 'Delete' : 'Update'
}

/**
 * The kind "message" is absent because specialistTitle words it differently, with the name at the
 * end.
 */
const SPECIALIST_NEWS = {
  spawn: 'started',
  result: 'completed',
  failed: 'failed',
  stopped: 'was stopped',
  waiting: 'is waiting for you',
}

const specialistTitle = ({ kind, agentName }: ItemOf<'subAgentActivity'>): string =>
  kind === 'message' ? `Update sent to ${agentName}` : `${agentName} ${SPECIALIST_NEWS[kind]}`

/**
 * "fooBar-baz" becomes "Foo bar baz". If no words are left, the raw name stands in, so the title
 * is not blank.
 */
const humanizeToolName = (tool: string): string =>
  TOOL_NAMES.get(tool) ?? (toolWords(tool).replace(/^./, first => first.toUpperCase()) || tool)

/**
 * Only two tools have a detail. A connector needs both its id and its operation as strings:
 * "gmail" with "messages.read" gives "read messages in Gmail".
 */
function toolDetail({ tool, input, output }: ItemOf<'dynamicToolCall'>): string | undefined {
  if (tool === 'memory_commit') return rememberedFactFromOutput(output)
  if (tool !== 'connector' || !isRecord(input)) return undefined
  const { connector_id: connector, operation } = input
  return typeof connector === 'string' && typeof operation === 'string'
    ? operationWords(connector, operation)
    : undefined
}

function rememberedFactFromOutput(output = ''): string | undefined {
  try {
    const result: unknown = JSON.parse(output)
    // Each level is checked before it is read, so JSON of another shape gives no detail instead of
    // an error.
    const summary = isRecord(result) && isRecord(result.memory) && result.memory.summary
    return (typeof summary === 'string' && summary) || undefined
  } catch {
    return undefined // A failure is a sentence, not JSON.
  }
}
