import { TRPCError } from '@trpc/server'
import type { DynamicToolResult, HostRequests } from '../../../shared/daemon/methods.ts'
import { BrowserError } from '../../browser/index.ts'
import type { DbHandle } from '../../db/index.ts'
import { mayDelegate } from '../tasks/delegation-rules.ts'
import { DELEGATION_TOOLS } from '../tasks/tool-sets.ts'
import { objectValue } from './tool-arguments.ts'
import { dynamicToolResult, type ToolHandler, type ToolHandlers } from './tool-call.ts'

type ToolRequest = HostRequests['item/tool/call'][0]

export interface ToolDispatcherOptions {
  db: DbHandle
  conversationForThread: (threadId: string) => string | undefined
  handlers: ToolHandlers
}

/** Serves the daemon's calls of dynamic tools: checks that the task may use the tool, then runs its handler. */
export class ToolDispatcher {
  readonly #db: DbHandle
  readonly #conversationForThread: ToolDispatcherOptions['conversationForThread']
  readonly #handlers = new Map<string, ToolHandler>()
  /** The tools of each thread that was started since this launch. */
  readonly #threadTools = new Map<string, ReadonlySet<string>>()

  constructor({ db, conversationForThread, handlers }: ToolDispatcherOptions) {
    this.#db = db
    this.#conversationForThread = conversationForThread
    this.serve(handlers)
  }

  /** Adds tools that could not be built before the dispatcher. */
  serve(handlers: ToolHandlers): void {
    for (const [tool, handler] of Object.entries(handlers)) this.#handlers.set(tool, handler)
  }

  /** Records which tools a new thread was given. */
  declare(threadId: string, tools: readonly string[]): void {
    this.#threadTools.set(threadId, new Set(tools))
  }

  forgetThread(threadId: string): void {
    this.#threadTools.delete(threadId)
  }

  /** Never rejects: a failure is a result, so that the model can read it and go on. */
  async handleDynamicTool(request: ToolRequest): Promise<DynamicToolResult> {
    try {
      const { threadId, turnId, callId } = request
      const conversationId = this.#conversationForThread(threadId)
      if (!conversationId) throw new Error('The task owning this tool call no longer exists.')
      const handler = this.#permittedHandler(request, conversationId)
      return await handler({ threadId, turnId, callId, conversationId, args: objectValue(request.arguments) })
    } catch (error) {
      const decision = error instanceof BrowserError ? error.decision : undefined
      return { ...dynamicToolResult(false, failureText(error)), decision }
    }
  }

  #permittedHandler({ threadId, tool }: ToolRequest, conversationId: string): ToolHandler {
    const declared = this.#threadDeclared(threadId, tool)
    const delegates = DELEGATION_TOOLS.some(name => name === tool)
    if (delegates && !(declared && mayDelegate(this.#db, conversationId))) {
      throw new Error('This task cannot delegate. A task created by another task cannot create its own.')
    }
    const handler = this.#handlers.get(tool)
    if (!handler) throw new Error('That coordination action is not available.')
    if (!declared) throw new Error(`This task was not given the ${tool} tool.`)
    return handler
  }

  /** The tools of a thread from an earlier launch are known only to the daemon, which refuses all others itself. */
  #threadDeclared(threadId: string, tool: string): boolean {
    return this.#threadTools.get(threadId)?.has(tool) ?? true
  }
}

function failureText(error: unknown): string {
  if (!(error instanceof Error)) return 'The action failed.'
  // Its code only tells the procedure layer that the person may read the sentence.
  if (error instanceof TRPCError) return error.message
  return 'code' in error && typeof error.code === 'string' ? `${error.code}: ${error.message}` : error.message
}
