import { statSync } from 'node:fs'
import { replaceFileSync } from '../../node/replace-file.ts'
import type { RolloutRecord, ThreadState } from '../contracts.ts'

const LONG_BYTES = 16 * 1024 * 1024

/** Rewrites a long log to the fewest records that replay to the same state, so that logs do not grow for ever. */
export function shortenLog(path: string, state: ThreadState, historyBytes: number): void {
  const { size } = statSync(path)
  if (size <= LONG_BYTES) return
  const threadId = state.thread.id
  const timeline = [...timelineRecords(state), ...rewindRecords(state)].map(toLine)
  const needed = timeline.reduce((sum, line) => sum + line.length, historyBytes)
  // A log that is long because its task is long would otherwise be written anew at every start.
  if (needed > size / 2) return
  const history = state.providerMessages.map(message =>
    toLine({ recordType: 'provider/message', threadId, message }),
  )
  replaceFileSync(path, Buffer.concat([...timeline, ...history]))
}

/** The fewest records that replay to a thread with its turns and items. */
export function timelineRecords(state: ThreadState): RolloutRecord[] {
  const threadId = state.thread.id
  return [
    { recordType: 'thread/config', threadId, config: state.config },
    { method: 'thread/started', params: { thread: state.thread } },
    ...[...state.turns.values()].map(turn => ({
      method: 'turn/completed' as const,
      params: { threadId, turn },
    })),
    ...[...state.items.values()].map(item => ({
      method: 'item/completed' as const,
      params: { threadId, item },
    })),
  ]
}

/** Keeps which turns were discarded. Replaying a rewind leaves the thread idle, so its true status follows. */
function rewindRecords({ thread: { id: threadId, status }, discardedTurnIds }: ThreadState): RolloutRecord[] {
  return [
    ...discardedTurnIds.map(turnId => ({
      method: 'thread/rewound' as const,
      params: { threadId, fromTurnId: turnId, removedTurnIds: [turnId], removedItemIds: [] },
    })),
    { method: 'thread/status/changed', params: { threadId, status } },
  ]
}

const toLine = (entry: RolloutRecord): Buffer => Buffer.from(`${JSON.stringify(entry)}\n`)
