import { boundUtf8 } from '../bound-utf8.ts'
import type { ProviderBlock, ThreadStore, ToolResult, ToolUse } from '../contracts.ts'
import { recordOf, stringOf } from '../lenient-json.ts'
import { unfinishedToolResult } from '../model/history-repair.ts'
import { EARLIER_OUTPUT_CUT } from '../sandbox/process/output-tail.ts'
import type { ExecuteLocalTool } from '../tools/local-tools.ts'
import { AGENT_LOOP_LIMITS } from '../turn-limits.ts'
import { appendProviderMessage } from './provider-history.ts'
import type { TurnRun } from './run-turn.ts'
import { ApprovalEndedTurn } from './turn-ending.ts'

/** Not limited in number: a Mission must always be able to say that it is done, and a leader to wait for specialists. */
const UNCOUNTED_TOOLS = ['report_checkpoint', 'wait_task']

/** For the last wait, which takes up to 30 s, and for what the model says after it. */
const LEAST_TIME_TO_WAIT_MS = 90_000

const isClickOrKey = ({ name, input }: ToolUse): boolean =>
  name === 'browser' && ['click', 'press'].includes(stringOf(recordOf(input).action))

/** What became of the earlier calls of a step, which the model did not know yet when it wrote the later ones. */
interface EarlierCalls {
  anyRefused: boolean
  browserFailed: boolean
}

const failure = (text: string): ToolResult => ({ success: false, text })

export interface ToolCallServices {
  store: ThreadStore
  executeTool: ExecuteLocalTool
}

/** Runs what the model asks for during one turn and gives it the results, both within the turn's limits. */
export function toolCalls({ store, executeTool }: ToolCallServices, run: TurnRun) {
  const { state, turn, running, signal, timeLeft } = run
  const context = { state, turn, signal, timeLeft, awaitsPerson: () => running.awaitsPerson }
  const resultBlock = boundedResults()
  let calls = 0

  /** Why a call may not run, if it may not. */
  function whyRefused(use: ToolUse, earlier: EarlierCalls): string | undefined {
    // It could send a form although a field of it could not be filled in, or reach the wrong page. Refused before it is
    // counted, since the model makes it again: a dozen such calls would use up the limit.
    if (earlier.browserFailed && isClickOrKey(use)) {
      return 'This has not run, since an earlier browser call of the same step failed.'
    }
    if (!UNCOUNTED_TOOLS.includes(use.name) && ++calls > AGENT_LOOP_LIMITS.toolCalls) {
      return `The turn reached its ${AGENT_LOOP_LIMITS.toolCalls}-tool safety limit.`
    }
    if (use.isCutOff) {
      return 'This call was cut off because your answer had become too long, so it did not run. Do not repeat it as it is: do the work in several smaller calls.'
    }
    // A turn that reaches its deadline fails, and the model could not say that specialists are still at work.
    if (use.name === 'wait_task' && timeLeft() < LEAST_TIME_TO_WAIT_MS) {
      return 'The turn is about to end, so there is no time to wait. Say where things stand.'
    }
    // "complete" would end the Mission with work undone.
    if (earlier.anyRefused && use.name === 'report_checkpoint') {
      return 'This report was not recorded, since an earlier call of the same step has not run. Report again.'
    }
    return undefined
  }

  /** `closing` ends the message with the results. */
  return async function runToolCalls(uses: readonly ToolUse[], closing: ProviderBlock[]): Promise<void> {
    const results: ProviderBlock[] = []
    const earlier: EarlierCalls = { anyRefused: false, browserFailed: false }
    let goesOn = false
    // Why the calls without a result have not run. Not known after a stop: it may have cut the first of them short.
    let leftOut: string | undefined
    try {
      for (const use of uses) {
        signal.throwIfAborted()
        const refusal = whyRefused(use, earlier)
        const result = refusal ? failure(refusal) : await executeTool({ ...context, use })
        if (!result.success) signal.throwIfAborted()
        results.push(resultBlock(use, result))
        earlier.anyRefused ||= refusal !== undefined
        earlier.browserFailed ||= use.name === 'browser' && !result.success
        // What the person has written meanwhile may change this call, and those that were to follow it.
        if (result.decision && running.steering.length > 0) {
          leftOut = 'This has not run, since a message from the person came first.'
          break
        }
        // With the person's answer among the results, or the next turn would ask again for what they declined.
        if (result.endCause) {
          leftOut = 'This has not run, since the turn ended before it.'
          throw new ApprovalEndedTurn(result.endCause)
        }
      }
      goesOn = true
    } finally {
      // Cut short, the model must still learn of the calls that did run. When none did, the next turn answers them all.
      if (results.length > 0) {
        const left = uses.slice(results.length)
        const rest = left.map(use =>
          leftOut ? resultBlock(use, failure(leftOut)) : unfinishedToolResult(use.id),
        )
        const content = [...results, ...rest, ...(goesOn ? closing : [])]
        appendProviderMessage(store, state, { role: 'user', content })
      }
    }
  }
}

/** So much of each result always reaches the model: without it, what was done would read as failed, and be repeated. */
const MIN_RESULT_BYTES = 1000

/**
 * Makes what the model reads of each result. Once a turn's results have used up their bytes, only the end of
 * each later one is left.
 * @internal Exported for tests.
 */
export function boundedResults(): (use: ToolUse, result: ToolResult) => ProviderBlock {
  let given = 0
  return ({ id }, { success, text, providerContent: files = [] }) => {
    const left = AGENT_LOOP_LIMITS.toolOutputBytes - given
    const fileBytes = files.length > 0 ? Buffer.byteLength(JSON.stringify(files)) : 0
    const hasFiles = files.length > 0 && fileBytes <= Math.max(MIN_RESULT_BYTES, left)
    const end = boundUtf8(text, Math.max(MIN_RESULT_BYTES, hasFiles ? left - fileBytes : left))
    const kept = end && end !== text ? `${EARLIER_OUTPUT_CUT}${end}` : end
    given += Buffer.byteLength(kept) + (hasFiles ? fileBytes : 0)
    return {
      type: 'tool_result',
      tool_use_id: id,
      content: hasFiles ? [{ type: 'text', text: kept || 'Artifact created.' }, ...files] : kept,
      is_error: !success,
    }
  }
}
