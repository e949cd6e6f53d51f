import { statSync } from 'node:fs'
import type { RolloutRecord, ThreadState } from '../contracts.ts'
import { type RolloutLogs, toLine } from './rollout-log.ts'

/** Reading a log of this length takes a few milliseconds. */
const SHORT_BYTES = 256 * 1024

/**
 * Rewrites the log of a thread that rests to the fewest records that replay to the same state. Most of a log are the
 * single words of answers that it also holds whole. A record that a full disk has kept out of it is written now.
 */
export function shortenLog(logs: RolloutLogs, state: ThreadState): void {
  const threadId = state.thread.id
  const lacksRecords = logs.lacksRecords(threadId)
  const { size } = statSync(logs.path(threadId))
  if (size <= SHORT_BYTES && !lacksRecords) return
  // A log that is long because its task is long would otherwise be written anew every time.
  const worthwhile = lacksRecords ? Number.POSITIVE_INFINITY : size / 2
  const lines: Buffer[] = []
  let bytes = 0
  for (const record of recordsOf(state)) {
    const line = Buffer.from(toLine(record))
    bytes += line.length
    if (bytes > worthwhile) return
    lines.push(line)
  }
  logs.replace(threadId, Buffer.concat(lines))
}

/** The fewest records that replay to a thread. */
export function* recordsOf(state: ThreadState): Generator<RolloutRecord> {
  const { thread, config, turns, items, discardedTurnIds } = state
  const threadId = thread.id
  yield { recordType: 'thread/config', threadId, config }
  yield { method: 'thread/started', params: { thread } }
  for (const turn of turns.values()) yield { method: 'turn/completed', params: { threadId, turn } }
  for (const item of items.values()) yield { method: 'item/completed', params: { threadId, item } }
  for (const id of discardedTurnIds) {
    const removed = { removedTurnIds: [id], removedItemIds: [] }
    yield { method: 'thread/rewound', params: { threadId, fromTurnId: id, ...removed } }
  }
  // Read only now: the history may be long, and a rewind empties it.
  for (const message of state.providerMessages) yield { recordType: 'provider/message', threadId, message }
  // Last, where the next start looks for it.
  yield { method: 'thread/status/changed', params: { threadId, status: thread.status } }
}
