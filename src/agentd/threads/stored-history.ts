import { isRecord } from '../../shared/is-record.ts'
import type { ProviderMessage } from '../contracts.ts'
import { parseRecord, recordOf, stringOf } from '../lenient-json.ts'
import { linesOf, linesStarting } from './log-lines.ts'

const concernsHistory = linesStarting('{"recordType":"provider/', '{"method":"thread/rewound"')

/** All that the model knew when a turn began; nothing, when the history does not tell where that was. */
export function historyBefore(history: readonly ProviderMessage[], turnId: string): ProviderMessage[] {
  const begins = history.findIndex(({ inputOf }) => inputOf === turnId)
  return begins > 0 ? history.slice(0, begins) : []
}

/**
 * Reads the provider history from a thread's log. It is the bulk of a log and most threads are never continued, so it
 * is read on demand, not at start-up.
 */
export function readHistory(path: string): ProviderMessage[] {
  let history: ProviderMessage[] = []
  try {
    for (const line of linesOf(path)) {
      if (!concernsHistory(line)) continue
      const { method, params, recordType, message } = parseRecord(line.toString())
      const { keepsHistory, fromTurnId } = recordOf(params)
      if (keepsHistory) history = historyBefore(history, stringOf(fromTurnId))
      else if (method === 'thread/rewound' || recordType === 'provider/reset') history = []
      else if (recordType === 'provider/drop-last') history.pop()
      else if (isRecord(message)) history.push(message as unknown as ProviderMessage)
    }
    return history
  } catch {
    // Without a log there is none: the next turn makes it anew from the timeline.
    return []
  }
}
