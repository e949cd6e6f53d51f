import type { DynamicToolResult } from '../../../shared/daemon/methods.ts'
import type { ToolDecision } from '../../../shared/daemon/thread-items.ts'
import type { DynamicToolName } from '../../../shared/daemon/tool-names.ts'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import type { ToolArguments } from './tool-arguments.ts'

const MAX_RESULT_LENGTH = 48_000

/** No text within an answer is shortened below this length: dates stay whole, and titles can be told apart. */
const LEAST_TEXT_LENGTH = 32

/** The length to which texts are shortened where the end is lost in any case. */
const FAIR_TEXT_LENGTH = 100

/** Stands first, since the end may be cut off, too. */
const CUT_OFF =
  'This answer is too long, and cut off wherever "…" stands. Read a text whole before you change it. '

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
  const text = typeof value === 'string' ? value : boundedJson(value)
  return {
    success,
    contentItems: [
      { type: 'inputText', text: ellipsize(text, MAX_RESULT_LENGTH) },
      ...artifacts.map(artifact => ({ type: 'inputArtifact' as const, artifact })),
    ],
  }
}

/**
 * A part of an id, a link or a cursor is worth nothing, so these stay whole. A blank tells a text from them, or a letter
 * that is not ASCII: Chinese and Japanese have no blanks.
 */
const TEXT = /[^!-~]/

/** A full page of video meetings would lose its end and the cursor for its long links. */
const TEXT_OR_LINK = /[^!-~]|^https?:/

/**
 * Shortens the longest texts, only as far as needed, and links where that is not enough. So a month of meetings with long
 * invitations still has its last days, and the cursor to the next ones.
 */
function boundedJson(value: object): string {
  const whole = JSON.stringify(value)
  if (whole.length <= MAX_RESULT_LENGTH) return whole
  const shortened = (limit: number, kind: RegExp) => CUT_OFF + shortenedJson(value, limit, kind)
  const fits = (limit: number, kind: RegExp) => shortened(limit, kind).length <= MAX_RESULT_LENGTH
  const kind = [TEXT, TEXT_OR_LINK].find(kind => fits(LEAST_TEXT_LENGTH, kind))
  if (!kind) return shortened(FAIR_TEXT_LENGTH, TEXT)
  let fitting = LEAST_TEXT_LENGTH
  let tooLong = MAX_RESULT_LENGTH
  while (tooLong - fitting > 1) {
    const middle = Math.floor((fitting + tooLong) / 2)
    if (fits(middle, kind)) fitting = middle
    else tooLong = middle
  }
  return shortened(fitting, kind)
}

function shortenedJson(value: object, limit: number, kind: RegExp): string {
  const isTooLong = (member: unknown) =>
    typeof member === 'string' && member.length > limit && kind.test(member)
  return JSON.stringify(value, function (this: object, key, member) {
    if (key === 'truncated') return member || Object.values(this).some(isTooLong)
    return isTooLong(member) ? ellipsize(member, limit) : member
  })
}

/** The result of a call whose action was refused or put off: its step then says that nothing ran. */
export const refusedCall = (decision: ToolDecision, text: string): DynamicToolResult => ({
  ...dynamicToolResult(false, text),
  decision,
})

/** At most `limit` characters; the last is an ellipsis when the text was longer. */
export const ellipsize = (text: string, limit: number): string =>
  text.length > limit ? `${text.slice(0, limit - 1)}…` : text
