import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFileSync } from '../../node/replace-file.ts'
import type { ThreadItem } from '../../shared/thread-items.ts'
import type { ExecutionConfig, ExecutionThread, ThreadStatus, TurnRecord } from '../../shared/threads.ts'
import type { TokenUsage } from '../../shared/usage.ts'
import type { InternalRecord, ProviderMessage, ThreadState } from '../contracts.ts'
import { type Members, parseRecord, record, text, texts } from '../params.ts'
import { linesOf, type RolloutLogs } from './rollout-log.ts'

/** A longer log is rewritten to the records that give the same state, so that logs do not grow for ever. */
const REWRITE_BYTES = 16 * 1024 * 1024

/** Command output fills logs and changes no state: the finished item carries its tail. */
const OUTPUT_DELTA = Buffer.from('{"method":"item/commandExecution/outputDelta"')
const TEXT_DELTAS = [
  '{"method":"item/agentMessage/delta"',
  '{"method":"item/reasoning/summaryTextDelta"',
].map(start => Buffer.from(start))
const startsWith = (line: Buffer, start: Buffer) =>
  line.length > start.length && line.compare(start, 0, start.length, 0, start.length) === 0

/** Rebuilds every thread from its log. What cannot be read or understood is left out. */
export function loadRollouts(
  logs: RolloutLogs,
  fallbackConfig: (cwd: string) => ExecutionConfig,
  log: (message: string) => void,
): Map<string, ThreadState> {
  const threads = new Map<string, ThreadState>()
  for (const name of readdirSync(logs.folder).filter(entry => entry.endsWith('.jsonl'))) {
    const path = join(logs.folder, name)
    try {
      const replayed = replayLog(path, fallbackConfig)
      for (const [id, state] of replayed) threads.set(id, state)
      const [only] = replayed.values()
      if (only && replayed.size === 1 && logs.file(only.thread.id) === path) shortenLog(path, only)
    } catch (error) {
      log(`could not read the task log ${name}: ${error instanceof Error ? error.message : error}`)
    }
  }
  return threads
}

interface Replay {
  state?: ThreadState
  config?: ExecutionConfig
  history: ProviderMessage[]
}

export function replayLog(
  path: string,
  fallbackConfig: (cwd: string) => ExecutionConfig,
): Map<string, ThreadState> {
  const replays = new Map<string, Replay>()
  const streamed = streamedText(replays)
  for (const line of linesOf(path)) {
    if (startsWith(line, OUTPUT_DELTA) || streamed.defers(line)) continue
    const entry = parseLine(line)
    if ('recordType' in entry) restoreInternal(replays, entry)
    else {
      streamed.note(entry)
      restoreNotification(replays, entry)
    }
  }
  streamed.settle()

  const threads = new Map<string, ThreadState>()
  for (const [id, { state, config, history }] of replays) {
    if (!state) continue
    state.config = config ?? fallbackConfig(state.thread.cwd)
    state.providerMessages = history
    threads.set(id, state)
  }
  return threads
}

/** A line that a crash cut short reads as an empty record. */
const parseLine = (line: Buffer): Members => parseRecord(line.toString())

/**
 * Most lines of a log are pieces of streamed text, and the finished item holds that text whole. So they wait
 * undecoded, and are read only for an item that never finished.
 */
function streamedText(replays: Map<string, Replay>) {
  const open = new Set<string>()
  let deltas: Buffer[] = []

  function settle(): void {
    for (const line of deltas) {
      const entry = parseLine(line)
      if (open.has(text(record(entry.params).itemId))) restoreNotification(replays, entry)
    }
    deltas = []
    open.clear()
  }

  return {
    settle,
    defers(line: Buffer): boolean {
      if (open.size === 0 || !TEXT_DELTAS.some(start => startsWith(line, start))) return false
      deltas.push(line)
      return true
    },
    note(entry: Members): void {
      const item = record(record(entry.params).item)
      const id = text(item.id)
      if (entry.method === 'item/started' && (item.type === 'agentMessage' || item.type === 'reasoning')) {
        if (open.has(id)) settle()
        open.add(id)
      } else if (entry.method === 'item/completed') {
        if (open.delete(id) && open.size === 0) deltas = []
      } else if (entry.method === 'turn/completed' || entry.method === 'thread/rewound') settle()
    },
  }
}

function replayOf(replays: Map<string, Replay>, threadId: string): Replay {
  const known = replays.get(threadId)
  if (known) return known
  const fresh = { history: [] }
  replays.set(threadId, fresh)
  return fresh
}

function restoreInternal(replays: Map<string, Replay>, entry: Members): void {
  if (typeof entry.threadId !== 'string') return
  const replay = replayOf(replays, entry.threadId)
  switch (entry.recordType as InternalRecord['recordType']) {
    case 'thread/config':
      if (isRecord(entry.config)) replay.config = entry.config as unknown as ExecutionConfig
      break
    case 'provider/message':
      if (isRecord(entry.message)) replay.history.push(entry.message as unknown as ProviderMessage)
      break
    case 'provider/drop-last':
      if (entry.reason === 'interrupted_pause_turn') replay.history.pop()
      break
  }
}

const isRecord = (value: unknown): boolean => Object.keys(record(value)).length > 0

function restoreNotification(replays: Map<string, Replay>, entry: Members): void {
  const method = text(entry.method)
  const params = record(entry.params)
  if (method === 'thread/started') {
    const thread = record(params.thread) as unknown as ExecutionThread
    if (typeof thread.id !== 'string') return
    const replay = replayOf(replays, thread.id)
    if (replay.state) replay.state.thread = thread
    else replay.state = newThreadState(thread)
    return
  }
  if (typeof params.threadId !== 'string') return
  const replay = replays.get(params.threadId)
  if (!replay) return
  if (method === 'thread/rewound') replay.history = []
  if (replay.state) applyStored(replay.state, method, params)
}

function newThreadState(thread: ExecutionThread): ThreadState {
  return {
    thread,
    // Replaced at the end of the log, once its last configuration is known.
    config: {} as ExecutionConfig,
    items: new Map(),
    itemOrder: [],
    turns: new Map(),
    turnOrder: [],
    providerMessages: [],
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
    case 'turn/completed':
      putTurn(state, record(params.turn) as unknown as TurnRecord)
      break
    case 'turn/error': {
      const turn = state.turns.get(text(params.turnId))
      if (turn) state.turns.set(turn.id, { ...turn, status: 'failed', error: text(params.message) })
      break
    }
    case 'thread/rewound':
      removeFrom(state, texts(params.removedTurnIds), texts(params.removedItemIds))
      break
    case 'item/started':
    case 'item/completed':
      putItem(state, record(params.item) as unknown as ThreadItem)
      break
    case 'item/agentMessage/delta': {
      const item = state.items.get(text(params.itemId))
      if (item?.type === 'agentMessage') {
        state.items.set(item.id, { ...item, text: item.text + text(params.text) })
      }
      break
    }
    case 'item/reasoning/summaryTextDelta': {
      const item = state.items.get(text(params.itemId))
      if (item?.type === 'reasoning') {
        state.items.set(item.id, { ...item, summary: item.summary + text(params.text) })
      }
      break
    }
  }
}

export function putItem(state: ThreadState, item: ThreadItem): void {
  if (typeof item.id !== 'string') return
  if (!state.items.has(item.id)) state.itemOrder.push(item.id)
  state.items.set(item.id, item)
}

export function putTurn(state: ThreadState, turn: TurnRecord): void {
  if (typeof turn.id !== 'string') return
  if (!state.turns.has(turn.id)) state.turnOrder.push(turn.id)
  state.turns.set(turn.id, turn)
}

/** Takes a discarded attempt out of a thread, which is idle then. */
export function removeFrom(state: ThreadState, turnIds: string[], itemIds: string[]): void {
  for (const id of turnIds) state.turns.delete(id)
  for (const id of itemIds) state.items.delete(id)
  state.turnOrder = state.turnOrder.filter(id => state.turns.has(id))
  state.itemOrder = state.itemOrder.filter(id => state.items.has(id))
  state.thread = { ...state.thread, status: 'idle' }
}

function shortenLog(path: string, state: ThreadState): void {
  const { size } = statSync(path)
  if (size <= REWRITE_BYTES) return
  const lines = stateRecords(state).map(entry => Buffer.from(`${JSON.stringify(entry)}\n`))
  const bytes = lines.reduce((sum, line) => sum + line.length, 0)
  // A log that is long because its task is long would otherwise be written anew at every start.
  if (bytes < size / 2) replaceFileSync(path, Buffer.concat(lines))
}

/** The shortest log that replays to this state. */
function stateRecords(state: ThreadState): object[] {
  const threadId = state.thread.id
  const all = <T>(order: string[], map: Map<string, T>) => order.flatMap(id => map.get(id) ?? [])
  return [
    { recordType: 'thread/config', threadId, config: state.config },
    { method: 'thread/started', params: { thread: state.thread } },
    ...state.providerMessages.map(message => ({ recordType: 'provider/message', threadId, message })),
    ...all(state.turnOrder, state.turns).map(turn => ({
      method: 'turn/completed',
      params: { threadId, turn },
    })),
    ...all(state.itemOrder, state.items).map(item => ({
      method: 'item/completed',
      params: { threadId, item },
    })),
  ]
}
