import { BRAND } from '../../shared/brand.ts'
import { type StepOutcome, stepOutcome } from '../../shared/daemon/step-outcome.ts'
import type { ThreadItem } from '../../shared/daemon/thread-items.ts'
import { isDynamicTool } from '../../shared/daemon/tool-names.ts'
import type { MessagePart } from '../../shared/tasks/message-parts.ts'
import type { ThreadState } from '../contracts.ts'
import { inOneLine } from '../in-one-line.ts'
import { recordOf, stringOf } from '../lenient-json.ts'

const itemsOf = ({ items }: ThreadState, turnId: string) =>
  [...items.values()].filter(item => item.turnId === turnId)

/** All that the person asked for in a turn, also while it ran. */
export const wordsOf = (state: ThreadState, turnId: string): MessagePart[] =>
  itemsOf(state, turnId).flatMap(item => (item.type === 'userMessage' ? item.parts : []))

/** Whether a turn ended before the agent did or said anything: then nothing is lost when another takes its place. */
export const isBare = (state: ThreadState, turnId: string): boolean =>
  itemsOf(state, turnId).every(
    item =>
      item.type === 'userMessage' ||
      item.type === 'reasoning' ||
      (item.type === 'agentMessage' && !item.text),
  )

/** Enough for any request that a person can follow; the model's history holds the rest. */
const MOST_LISTED = 50
const MOST_CHARACTERS = 300

/**
 * Tells the model that a request goes on, and what was done for it. Its history may hold all this, but the request
 * stands there a second time, and reads as if everything were to be done again: a mail, an order. A new request after a
 * stopped turn is told of the stop, which in the history reads as a crash. A quit ends a turn as a stop does.
 */
export function continuationNote(state: ThreadState, turnIds: readonly string[]): string | undefined {
  if (turnIds.length === 0) {
    // The last turn is the one that begins.
    const previous = [...state.turns.values()].at(-2)
    // One that ended at a card is interrupted too, but has an end cause.
    return previous?.status === 'interrupted' && !previous.endCause
      ? `Your last turn was stopped on purpose, or ended because ${BRAND.name} was quit. This message decides whether and how its work goes on.`
      : undefined
  }
  const goesOn =
    'This is the same request going on, not a new one: the work on it stopped before it was finished. Go on from where it stopped.'
  const work = workDone(state, turnIds)
  return work
    ? `${goesOn}\nThis was done already. Do none of it a second time, and of what failed or never reported back, find out first what took effect:${work}`
    : goesOn
}

/** What the model is told of how a step ended. All others have left nothing behind. */
const REMARKS: Partial<Record<StepOutcome, string>> = {
  completed: '',
  failed: ' (failed)',
  interrupted: ' (never reported back)',
}

/** What some turns changed in the world, or may have changed, as a list for the model; "" when there is nothing. */
export const workDone = (state: ThreadState, turnIds: readonly string[]): string =>
  turnIds
    .flatMap(turnId => itemsOf(state, turnId))
    .flatMap(item => {
      const outcome = stepOutcome(item)
      const remark = outcome && REMARKS[outcome]
      const action = remark !== undefined && lastingAction(item)
      return action ? `\n- ${inOneLine(action).slice(0, MOST_CHARACTERS)}${remark}` : []
    })
    .slice(-MOST_LISTED)
    .join('')

/** What an item changed in the world, if anything. */
function lastingAction(item: ThreadItem): string | undefined {
  switch (item.type) {
    case 'fileChange':
      // One that failed has left every file as it was.
      return item.status === 'failed' ? undefined : `edited ${item.paths.join(', ')}`
    case 'commandExecution':
      return `ran ${item.command}`
    case 'artifactCreated':
      return `made ${item.artifact.name}`
    case 'dynamicToolCall':
      return changesSomething(item.tool, item.input)
        ? `${item.tool} ${JSON.stringify(item.input)}`
        : undefined
    default:
      return undefined
  }
}

const CHANGING_BROWSER_ACTIONS = ['click', 'fill', 'type', 'press']

function changesSomething(tool: string, input: unknown): boolean {
  const action = stringOf(recordOf(input).action)
  if (!isDynamicTool(tool)) return true
  switch (tool) {
    case 'memory_commit':
    case 'create_task':
    case 'message_task':
    case 'commit_task_changes':
    case 'integrate_task':
    case 'stop_task':
      return true
    case 'browser':
      return CHANGING_BROWSER_ACTIONS.includes(action)
    case 'connector':
      return action === 'invoke'
    // The documents that were made are items of their own.
    case 'create_document':
    case 'create_presentation':
    case 'create_spreadsheet':
    case 'request_browser_takeover':
    case 'list_tasks':
    case 'read_task':
    case 'wait_task':
    case 'review_task_changes':
      return false
  }
}
