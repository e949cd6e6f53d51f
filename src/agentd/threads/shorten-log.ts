import { statSync } from 'node:fs'
import type { RolloutRecord, ThreadState } from '../contracts.ts'
import { type RolloutLogs, toLine } from './rollout-log.ts'

/** Reading a log of this length takes a few milliseconds. */
const SHORT_BYTES = 256 * 1024

/**
 * Shortens the log of an idle thread: most of it are the single words of answers that it also holds whole. A
 * record that a full disk has kept out of it is written now.
 */
export function shortenLog(logs: RolloutLogs, state: ThreadState): void {
  const threadId = state.thread.id
  const { size } = statSync(logs.path(threadId))
  if (logs.lacksRecords(threadId)) rewriteLog(logs, state)
  // A log that is long because its task is long would otherwise be written anew every time.
  else if (size > SHORT_BYTES) rewriteLog(logs, state, size / 2)
}

/** Puts the fewest records that replay to a thread in its log's place, if they are no more bytes than that. */
export function rewriteLog(logs: RolloutLogs, state: ThreadState, most = Number.POSITIVE_INFINITY): void {
  const lines: Buffer[] = []
  let bytes = 0
  for (const record of recordsOf(state)) {
    const line = Buffer.from(toLine(record))
    bytes += line.length
    if (bytes > most) return
    lines.push(line)
  }
  logs.replace(state.thread.id, Buffer.concat(lines))
}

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
