import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { isWorking, type ThreadStatus } from '../../shared/daemon/threads.ts'
import { parseRecord, recordOf } from '../lenient-json.ts'

/** One buffer for all logs: thousands of buffers would leave the daemon larger for good. */
const tail = Buffer.alloc(2048)

/**
 * Whether a log's last bytes say that no turn of its thread runs. A turn's last record is its thread's new status, so
 * they do for nearly every thread; where they say nothing, only replaying the log tells.
 */
export function endsBetweenTurns(path: string): boolean {
  for (const line of lastLines(path).reverse()) {
    const { method, params } = parseRecord(line)
    const { status, thread } = recordOf(params)
    if (method === 'thread/status/changed') return !isWorking(status as ThreadStatus)
    if (method === 'thread/started') return !isWorking(recordOf(thread).status as ThreadStatus)
  }
  return false
}

/** The first of them may have lost its beginning. */
function lastLines(path: string): string[] {
  const log = openSync(path, 'r')
  try {
    const start = Math.max(0, fstatSync(log).size - tail.length)
    return tail.toString('utf8', 0, readSync(log, tail, 0, tail.length, start)).split('\n')
  } finally {
    closeSync(log)
  }
}
