/*
 * Carries a model's call of a dynamic tool to the main process and turns the answer into an
 * outcome. The arguments are parsed against the tool's spec first, and a mismatch ends the call
 * before the host hears of it. A browser takeover has a request of its own; the other tools share
 * `item/tool/call`. A request that throws becomes an interrupted outcome, since its effect is
 * unknown.
 */
import type { DynamicToolCallItem } from '../../../shared/daemon/thread-items.ts'
import type { DynamicToolName } from '../../../shared/daemon/tool-names.ts'
import { errMessage } from '../../../shared/err-message.ts'
import type { ArtifactMarker } from '../../../shared/tasks/message-parts.ts'
import { APPROVAL_TIMEOUT_MS } from '../../approval/approval-request.ts'
import type { HostLink } from '../../contracts.ts'
import { DYNAMIC_TOOL_SPECS, type RequestTakeoverArgs } from './dynamic-tool-specs.ts'

const DYNAMIC_TOOL_TIMEOUT_MS = 60_000
/**
 * Their calls may ask the person. One that is given up while its card is still open would be made again, and both would
 * be carried out. The rest is for the work itself.
 */
const WITH_APPROVAL_MS = APPROVAL_TIMEOUT_MS + 150_000
/**
 * A tool that is not listed gets DYNAMIC_TOOL_TIMEOUT_MS, so a new one that asks the person or
 * renders for long needs an entry.
 */
const DYNAMIC_TOOL_TIMEOUT_OVERRIDES_MS: { [Name in DynamicToolName]?: number } = {
  create_document: 150_000,
  create_presentation: 150_000,
  create_spreadsheet: 150_000,
  browser: WITH_APPROVAL_MS,
  connector: WITH_APPROVAL_MS,
}

export interface DynamicCall {
  threadId: string
  turnId: string
  callId: string
  tool: DynamicToolName
  /** As the model sent them. */
  args: unknown
}

export interface DynamicToolOutcome extends Pick<DynamicToolCallItem, 'status' | 'decision'> {
  text: string
  /** One for each file that came with the answer. */
  providerContent?: ArtifactMarker[]
}

/** Has the main process do what only it can. Whatever goes wrong is an outcome that the model reads. */
export class DynamicToolBridge {
  readonly #host: Pick<HostLink, 'request'>

  constructor(host: Pick<HostLink, 'request'>) {
    this.#host = host
  }

  async call({ args, ...call }: DynamicCall, signal: AbortSignal): Promise<DynamicToolOutcome> {
    const { tool } = call
    // This stands outside the try, so the specs must parse synchronously: Zod throws from
    // safeParse on an async check.
    const { success, data, error } = DYNAMIC_TOOL_SPECS[tool].args.safeParse(args)
    if (!success) {
      // A wrong field is named by its path, such as `task_id`; an unknown key at the top has an
      // empty path and shows as `(root)`.
      const problems = error.issues.map(({ path, message }) => `${path.join('.') || '(root)'} ${message}`)
      const text = `Those arguments do not match what ${tool} accepts: ${problems.join('; ')}`
      return { status: 'failed', decision: 'denied', text }
    }
    const options = { signal, timeoutMs: DYNAMIC_TOOL_TIMEOUT_OVERRIDES_MS[tool] ?? DYNAMIC_TOOL_TIMEOUT_MS }
    try {
      if (tool === 'request_browser_takeover') {
        const { threadId, turnId } = call
        const { reason, tab_id: tabId } = data as RequestTakeoverArgs
        const request = { threadId, turnId, reason, tabId }
        return takeoverOutcome(await this.#host.request('browser/requestTakeover', request, options))
      }
      // The parsed data goes out, not what the model sent, so trimming and dropped keys take
      // effect.
      const request = { ...call, arguments: data }
      const { success, contentItems, decision } = await this.#host.request('item/tool/call', request, options)
      // Items of another type are left out. Without any text, the fallback below keeps the model
      // from reading an empty answer.
      const texts = contentItems.flatMap(item => (item.type === 'inputText' ? item.text : []))
      return {
        status: success ? 'completed' : 'failed',
        decision,
        text: texts.join('\n') || (success ? 'Done.' : `${tool} did not succeed.`),
        providerContent: contentItems.flatMap(item =>
          item.type === 'inputArtifact' ? { type: 'ostrel_artifact', artifact: item.artifact } : [],
        ),
      }
    } catch (error) {
      return { status: 'interrupted', text: describeFailure(tool, error) }
    }
  }
}

const takeoverOutcome = ({ acknowledged }: { acknowledged: boolean }): DynamicToolOutcome =>
  acknowledged
    ? {
        status: 'completed',
        text: 'The browser is now waiting for the person. You cannot use it until they finish — report what you need from them and end your turn.',
      }
    : {
        status: 'failed',
        text: 'That tab is not the active one, or the browser is not connected. Check the most recent browser result and request takeover for the active tab.',
      }

/**
 * Warns against a blind retry: after a timeout, the action may have been carried out all the same.
 */
const describeFailure = (tool: DynamicToolName, error: unknown): string =>
  `${tool} did not return a result: ${errMessage(error)}. It may or may not have taken effect — check current state before retrying.`
