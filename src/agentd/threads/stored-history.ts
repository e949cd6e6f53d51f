import { isRecord } from '../../shared/is-record.ts'
import type { ProviderMessage } from '../contracts.ts'
import { parseRecord } from '../params.ts'
import { linesOf, linesStarting } from './log-lines.ts'

const concernsHistory = linesStarting('{"recordType":"provider/', '{"method":"thread/rewound"')

/**
 * What a thread's log holds of its history with the model. That is most of a log, and few of all threads ever go on:
 * so it is read only for one that does.
 */
export function readHistory(path: string): ProviderMessage[] {
  let history: ProviderMessage[] = []
  try {
    for (const line of linesOf(path)) {
      if (!concernsHistory(line)) continue
      const { method, recordType, message } = parseRecord(line.toString())
      if (method === 'thread/rewound' || recordType === 'provider/reset') history = []
      else if (recordType === 'provider/drop-last') history.pop()
      else if (isRecord(message)) history.push(message as unknown as ProviderMessage)
    }
    return history
  } catch {
    // Without a log there is none: the next turn makes it anew from the timeline.
    return []
  }
}
