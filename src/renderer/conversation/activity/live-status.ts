/*
 * Words what a turn is doing at this moment. liveStatusFor picks a sentence from the items and two
 * flags, with sentenceFor wording a single step. liveLabel then refines the result for display,
 * replacing a bare "Thinking…" with the start of the newest thought.
 */
import { stepOutcome } from '../../../shared/daemon/step-outcome.ts'
import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { basename, hostOf, truncateText } from '../../foundation/format/index.ts'
import { toolWords } from './tool-words.ts'

/**
 * liveLabel compares against this very text, so both functions must share the constant.
 */
const THINKING = 'Thinking…'

const DYNAMIC_TOOL_STATUS = new Map([
  ['memory_commit', 'Making a note of that'],
  ['create_task', 'Starting a helper task'],
  ['wait_task', 'Waiting on a helper task'],
  ['create_document', 'Making a document'],
  ['create_presentation', 'Making a deck'],
  ['create_spreadsheet', 'Making a spreadsheet'],
  ['browser', 'Using the browser'],
  ['connector', 'Using a connection'],
])

/**
 * What the agent is doing right now. Each of its steps begins with a message, which may stay empty, so only what
 * stands behind the newest one can still be under way.
 */
export function liveStatusFor(
  items: readonly ThreadItem[],
  { asksPerson = false, isWriting = false } = {},
): string | undefined {
  // The order is the ranking: a question to the person hides running steps, and these hide
  // "Writing…".
  if (asksPerson) return 'Waiting for your go-ahead'
  // Without any message this is -1, and the slice below then starts at 0 and takes all items.
  const newest = items.findLastIndex(({ type }) => type === 'agentMessage')
  // Of several running steps the last one with a sentence wins.
  const running = items
    .slice(newest + 1)
    .map(sentenceFor)
    .findLast(Boolean)
  if (running) return running
  if (isWriting) return 'Writing…'
  return items.length > 0 ? THINKING : undefined
}

/** While the agent only thinks, the first sentence of its thought tells more than that it does. */
export function liveLabel(sentence: string | undefined, reasoning: readonly ItemOf<'reasoning'>[]): string {
  if (sentence && sentence !== THINKING) return sentence
  // The split keeps the end mark and needs white space after it: "Check v1.2 first. Then build."
  // gives "Check v1.2 first." A blank thought yields an empty string and falls through to the
  // sentence or "Working".
  const [thought] =
    reasoning
      .at(-1)
      ?.summary.trim()
      .split(/(?<=[.!?])\s/, 1) ?? []
  return thought ? truncateText(thought, 80) : (sentence ?? 'Working')
}

export const waitsForPerson = ({ state }: { state: string }): boolean => state !== 'finished'

function sentenceFor(item: ThreadItem): string | undefined {
  // Stands ahead of the check for running, because a takeover is judged by its own state.
  if (item.type === 'browserTakeover' && waitsForPerson(item)) return 'Waiting for you in the browser'
  if (stepOutcome(item) !== 'running') return undefined
  switch (item.type) {
    case 'webResearch':
      return webSentence(item)
    case 'commandExecution':
      // Only the program is named, not its arguments, and it is cut to 40 characters; without
      // tokens the command text stands in.
      return `Running ${(item.argvTokens[0] ?? item.command).slice(0, 40)}…`
    case 'fileChange':
      // A name is given only for a single path that is not empty.
      return item.paths.length === 1 && item.paths[0]
        ? `Writing ${basename(item.paths[0])}`
        : 'Making changes'
    case 'artifactCreated':
      return `Writing ${item.artifact.name}`
    case 'localToolCall':
      return localSentence(item)
    case 'dynamicToolCall':
      return DYNAMIC_TOOL_STATUS.get(item.tool) ?? `Running ${toolWords(item.tool)}`
    default:
      return undefined
  }
}

function webSentence({ tool, input }: ItemOf<'webResearch'>): string {
  if (tool === 'search')
    return input ? `Searching the web for “${truncateText(input, 60)}”` : 'Searching the web'
  return input ? `Reading ${hostOf(input)}` : 'Opening a page'
}

function localSentence({ tool, paths: [path] }: ItemOf<'localToolCall'>): string {
  switch (tool) {
    case 'read_file':
      return path ? `Reading ${basename(path)}` : 'Reading a file'
    case 'list_dir':
      return 'Looking through the folder'
    case 'search':
      return 'Searching the folder'
  }
}
