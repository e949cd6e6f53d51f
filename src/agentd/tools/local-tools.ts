import type { TurnRecord } from '../../shared/threads.ts'
import type { Authorize, HostLink, ThreadState, ThreadStore, ToolResult, ToolUse } from '../contracts.ts'
import type { ChangeJournal } from '../editing/change-journal.ts'
import type { RunCommand } from './command-runner.ts'

export interface LocalToolServices {
  store: ThreadStore
  host: Pick<HostLink, 'request'>
  authorize: Authorize
  journal: ChangeJournal
  run: RunCommand
}

/** One tool call as the model made it, in the turn that it belongs to. */
export interface ToolUseInTurn {
  state: ThreadState
  turn: TurnRecord
  use: ToolUse
  signal: AbortSignal
  /** When the turn must have ended, in epoch milliseconds. */
  deadlineAt?: number
}

/** Runs whatever tool the model called. A failure is a result that the model reads; only the turn's cancellation is thrown. */
export type ExecuteLocalTool = (call: ToolUseInTurn) => Promise<ToolResult>

export function localTools(_services: LocalToolServices): ExecuteLocalTool {
  return async function executeLocalTool({ use }) {
    return { success: false, text: `Unknown tool "${use.name}". Nothing was executed.` }
  }
}
