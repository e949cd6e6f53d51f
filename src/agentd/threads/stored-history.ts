import { isRecord } from '../../shared/is-record.ts'
import type { ProviderMessage } from '../contracts.ts'
import { type Members, parseRecord, recordOf } from '../lenient-json.ts'
import { linesOf, linesStarting } from './log-lines.ts'

const concernsHistory = linesStarting('{"recordType":"provider/', '{"method":"thread/rewound"')

/** How many messages a rewind leaves: none in an older log, whose next turn then began with a new history. */
export const keptHistory = ({ historyLength }: Members): number => Number(historyLength ?? 0)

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
      if (method === 'thread/rewound') history.splice(keptHistory(recordOf(params)))
      else if (recordType === 'provider/reset') history = []
      else if (recordType === 'provider/drop-last') history.pop()
      else if (isRecord(message)) history.push(message as unknown as ProviderMessage)
    }
    return history
  } catch {
    // Without a log there is none: the next turn makes it anew from the timeline.
    return []
  }
}
