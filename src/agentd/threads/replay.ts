import type { ThreadItem } from '../../shared/daemon/thread-items.ts'
import {
  type ExecutionConfig,
  type ExecutionThread,
  isWorking,
  type ThreadStatus,
  type TurnRecord,
} from '../../shared/daemon/threads.ts'
import { type TurnFailure, turnFailure } from '../../shared/daemon/turn-failure.ts'
import { isRecord } from '../../shared/is-record.ts'
import type { TokenUsage } from '../../shared/usage.ts'
import type { ThreadState } from '../contracts.ts'
import { type Members, parseRecord, recordOf, stringOf, stringsOf } from '../lenient-json.ts'
import { linesOf, linesStarting } from './log-lines.ts'
import { readHistory } from './stored-history.ts'
import { newThreadState, putItem, putTurn, removeFrom } from './thread-state.ts'
import { isOpen } from './timeline.ts'

const isStreamedText = linesStarting(
  '{"method":"item/agentMessage/delta"',
  '{"method":"item/reasoning/summaryTextDelta"',
)
/** The history is read when it is first needed. Of a command's output, the finished item holds what counts. */
const isHistoryOrOutput = linesStarting(
  '{"recordType":"provider/message"',
  '{"method":"item/commandExecution/outputDelta"',
)

/** What a thread may do whose log does not say so. */
export type FallbackConfig = (cwd: string) => ExecutionConfig

interface Replay {
  /** Absent until the thread has started. */
  state?: ThreadState
  config?: ExecutionConfig
}

/** Rebuilds a thread from its log, as far as that can be understood. */
export function replayLog(path: string, fallbackConfig: FallbackConfig): ThreadState | undefined {
  const replay: Replay = {}
  const restore = (entry: Members) => restoreRecord(replay, entry, path)
  const unfinished = unfinishedText(path, restore)
  let end = 0
  for (const line of linesOf(path)) {
    const start = end
    end += line.length + 1
    if (!isHistoryOrOutput(line) && !isStreamedText(line)) {
      // A line that a crash cut short reads as an empty record.
      const entry = parseRecord(line.toString())
      unfinished.note(entry, start)
      restore(entry)
    }
  }
  unfinished.restoreUpTo(end)
  const { state, config } = replay
  if (!state) return undefined
  state.config = config ?? fallbackConfig(state.thread.cwd)
  endLostWork(state)
  // The logs of earlier versions hold only how a turn's failure was worded.
  for (const turn of state.turns.values())
    if (turn.error && !turn.failure)
      putTurn(state, { ...turn, failure: turnFailure(turn.error, turn.errorStatus, turn.errorCode) })
  return state
}

/**
 * Most lines of a log are pieces of streamed text, and the finished item holds that text whole. So they are passed
 * over at first, and read only when a turn has ended without finishing an item.
 */
function unfinishedText(path: string, restore: (delta: Members) => void) {
  const open = new Set<string>()
  let since = 0

  function restoreUpTo(end: number): void {
    if (open.size === 0) return
    for (const line of linesOf(path, since, end)) {
      if (!isStreamedText(line)) continue
      const delta = parseRecord(line.toString())
      if (open.has(stringOf(recordOf(delta.params).itemId))) restore(delta)
    }
    open.clear()
  }

  return {
    restoreUpTo,
    note({ method, params }: Members, start: number): void {
      const { id, type } = recordOf(recordOf(params).item)
      if (method === 'item/started' && (type === 'agentMessage' || type === 'reasoning')) {
        if (open.size === 0) since = start
        open.add(stringOf(id))
      } else if (method === 'item/completed') open.delete(stringOf(id))
      else if (method === 'turn/completed' || method === 'thread/rewound') restoreUpTo(start)
    },
  }
}

function restoreRecord(replay: Replay, entry: Members, path: string): void {
  const params = recordOf(entry.params)
  if (entry.recordType === 'thread/config') {
    if (isRecord(entry.config)) replay.config = entry.config as unknown as ExecutionConfig
  } else if (entry.method === 'thread/started') {
    const thread = recordOf(params.thread) as unknown as ExecutionThread
    if (typeof thread.id !== 'string') return
    if (replay.state) replay.state.thread = thread
    // Its configuration is known only at the end of the log.
    else replay.state = newThreadState(thread, {} as ExecutionConfig, () => readHistory(path))
  } else if (replay.state) {
    applyStored(replay.state, stringOf(entry.method), params)
  }
}

/** Repeats on a thread what one of its logged notifications told of. */
function applyStored(state: ThreadState, method: string, params: Members): void {
  switch (method) {
    case 'thread/status/changed':
      if (typeof params.status === 'string') {
        state.thread = { ...state.thread, status: params.status as ThreadStatus }
      }
      break
    case 'thread/tokenUsage/updated':
      state.thread = { ...state.thread, usage: params.usage as TokenUsage }
      break
    case 'turn/started':
    case 'turn/completed': {
      const turn = recordOf(params.turn) as unknown as TurnRecord
      if (typeof turn.id === 'string') putTurn(state, turn)
      break
    }
    case 'turn/error': {
      const turn = state.turns.get(stringOf(params.turnId))
      const failure = params.failure as TurnFailure | undefined
      if (turn) putTurn(state, { ...turn, status: 'failed', error: stringOf(params.message), failure })
      break
    }
    case 'thread/rewound':
      removeFrom(state, stringsOf(params.removedTurnIds), stringsOf(params.removedItemIds))
      break
    case 'item/started':
    case 'item/completed': {
      const item = recordOf(params.item) as unknown as ThreadItem
      if (typeof item.id === 'string') putItem(state, item)
      break
    }
    case 'item/agentMessage/delta':
    case 'item/reasoning/summaryTextDelta': {
      const item = state.items.get(stringOf(params.itemId))
      const more = stringOf(params.text)
      if (item?.type === 'agentMessage') putItem(state, { ...item, text: item.text + more })
      if (item?.type === 'reasoning') putItem(state, { ...item, summary: item.summary + more })
      break
    }
  }
}

/**
 * Ends the turns and items whose end the log has lost. The last turn of a thread that still counts as working was cut
 * short, which "thread/resume" tells the main process.
 */
function endLostWork(state: ThreadState): void {
  const cutShort = isWorking(state.thread.status) ? [...state.turns.keys()].at(-1) : undefined
  for (const turn of state.turns.values())
    if (turn.id !== cutShort && isOpen(turn)) putTurn(state, { ...turn, status: 'interrupted' })
  for (const item of state.items.values())
    if (item.turnId !== cutShort && 'status' in item && isOpen(item))
      putItem(state, { ...item, status: 'interrupted' } as ThreadItem)
}
