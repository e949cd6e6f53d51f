import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ThreadItem } from '../../shared/daemon/thread-items.ts'
import type {
  ExecutionConfig,
  ExecutionThread,
  ThreadStatus,
  TurnRecord,
} from '../../shared/daemon/threads.ts'
import { errMessage } from '../../shared/err-message.ts'
import { isRecord } from '../../shared/is-record.ts'
import type { TokenUsage } from '../../shared/usage.ts'
import type { ThreadState } from '../contracts.ts'
import { type Members, parseRecord, recordOf, stringOf, stringsOf } from '../lenient-json.ts'
import { linesOf, linesStarting } from './log-lines.ts'
import { shortenLog } from './shorten-log.ts'
import { readHistory } from './stored-history.ts'
import { newThreadState, putItem, putTurn, removeFrom } from './thread-state.ts'

/** Command output fills logs and changes no state: the finished item carries its tail. */
const isOutput = linesStarting('{"method":"item/commandExecution/outputDelta"')
const isProviderMessage = linesStarting('{"recordType":"provider/message"')
const isStreamedText = linesStarting(
  '{"method":"item/agentMessage/delta"',
  '{"method":"item/reasoning/summaryTextDelta"',
)

/** Rebuilds every thread from its log. What cannot be read or understood is left out. */
export function loadRollouts(
  folder: string,
  fallbackConfig: (cwd: string) => ExecutionConfig,
  complain: (message: string) => void,
): Map<string, ThreadState> {
  const threads = new Map<string, ThreadState>()
  for (const name of readdirSync(folder).filter(entry => entry.endsWith('.jsonl'))) {
    const path = join(folder, name)
    try {
      const { state, config, historyBytes } = replayLog(path)
      if (!state) continue
      state.config = config ?? fallbackConfig(state.thread.cwd)
      threads.set(state.thread.id, state)
      shortenLog(path, state, historyBytes)
    } catch (error) {
      complain(`could not load all of the task log ${name}: ${errMessage(error)}`)
    }
  }
  return threads
}

interface Replay {
  /** Absent until the thread has started. */
  state?: ThreadState
  config?: ExecutionConfig
  historyBytes: number
}

function replayLog(path: string): Replay {
  const replay: Replay = { historyBytes: 0 }
  const restore = (entry: Members) => restoreRecord(replay, entry, path)
  const unfinished = unfinishedText(path, restore)
  let end = 0
  for (const line of linesOf(path)) {
    const start = end
    end += line.length + 1
    if (isProviderMessage(line)) replay.historyBytes += line.length
    else if (!isOutput(line) && !isStreamedText(line)) {
      // A line that a crash cut short reads as an empty record.
      const entry = parseRecord(line.toString())
      unfinished.note(entry, start)
      restore(entry)
    }
  }
  unfinished.restoreUpTo(end)
  return replay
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
    if (entry.method === 'thread/rewound' && !params.keepsHistory) replay.historyBytes = 0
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
      if (turn) putTurn(state, { ...turn, status: 'failed', error: stringOf(params.message) })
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
