import type { DynamicToolResult } from '../../../shared/daemon/methods.ts'
import type { ToolDecision } from '../../../shared/daemon/thread-items.ts'
import type { DynamicToolName } from '../../../shared/daemon/tool-names.ts'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import type { ToolArguments } from './tool-arguments.ts'

const MAX_RESULT_LENGTH = 48_000

/** Stands first, since the end is where "truncated" or "nextCursor" would be. */
const CUT_OFF = 'This answer is too long, and its end is cut off. '

/** A call of a tool that the main process serves, once the dispatcher has let it pass. */
export interface ToolCall {
  threadId: string
  turnId: string
  callId: string
  /** The task that calls. */
  conversationId: string
  args: ToolArguments
}

/** What a handler throws reaches the model as a failed result: the error's code, if it has one, and its message. */
export type ToolHandler = (call: ToolCall) => DynamicToolResult | Promise<DynamicToolResult>

export type ToolHandlers = Partial<Record<DynamicToolName, ToolHandler>>

/** A text reaches the model as it is, anything else as JSON. Both are cut at a length; of JSON this is said. */
export function dynamicToolResult(
  success: boolean,
  value: string | object,
  artifacts: readonly ArtifactRef[] = [],
): DynamicToolResult {
  const answer = typeof value === 'string' ? value : JSON.stringify(value)
  const isCutOff = typeof value !== 'string' && answer.length > MAX_RESULT_LENGTH
  const text = ellipsize(isCutOff ? CUT_OFF + answer : answer, MAX_RESULT_LENGTH)
  return {
    success,
    contentItems: [
      { type: 'inputText', text },
      ...artifacts.map(artifact => ({ type: 'inputArtifact' as const, artifact })),
    ],
  }
}

/** The result of a call whose action was refused or put off: its step then says that nothing ran. */
export const refusedCall = (decision: ToolDecision, text: string): DynamicToolResult => ({
  ...dynamicToolResult(false, text),
  decision,
})

/** At most `limit` characters; the last is an ellipsis when the text was longer. */
export const ellipsize = (text: string, limit: number): string =>
  text.length > limit ? `${text.slice(0, limit - 1)}…` : text
