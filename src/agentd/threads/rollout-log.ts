import { appendFileSync, closeSync, fstatSync, openSync, readdirSync, readSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFileSync } from '../../node/replace-file.ts'
import { rolloutFile } from '../../node/rollout-file.ts'
import { errMessage } from '../../shared/err-message.ts'
import type { RolloutRecord } from '../contracts.ts'

const LINE_FEED = 10

export type RolloutLogs = ReturnType<typeof rolloutLogs>

/** One append-only log a thread: JSON records, a line each. */
export function rolloutLogs(folder: string) {
  /** The threads whose log is known to end with a whole line. */
  const whole = new Set<string>()
  /** The threads whose log lacks a record that could not be written. */
  const incomplete = new Set<string>()

  return {
    path: (threadId: string): string => rolloutFile(folder, threadId),

    /** Of all logs, the oldest thread's first. */
    paths: (): string[] =>
      readdirSync(folder)
        .filter(name => name.endsWith('.jsonl'))
        .sort()
        .map(name => join(folder, name)),

    append(threadId: string, record: RolloutRecord): void {
      const path = rolloutFile(folder, threadId)
      // A crash or a full disk can leave half a line, which would swallow the next record.
      const start = whole.has(threadId) || endsWhole(path) ? '' : '\n'
      whole.delete(threadId)
      try {
        appendFileSync(path, start + toLine(record), { mode: 0o600 })
      } catch (error) {
        incomplete.add(threadId)
        throw error
      }
      whole.add(threadId)
    },

    lacksRecords: (threadId: string): boolean => incomplete.has(threadId),

    /** Puts these lines in the place of the whole log. */
    replace(threadId: string, lines: Uint8Array): void {
      replaceFileSync(rolloutFile(folder, threadId), lines)
      whole.add(threadId)
      incomplete.delete(threadId)
    },

    remove(threadId: string): void {
      whole.delete(threadId)
      incomplete.delete(threadId)
      rmSync(rolloutFile(folder, threadId), { force: true })
    },
  }
}

export const toLine = (record: RolloutRecord): string => `${JSON.stringify(record)}\n`

/** The same logs for what has to go on even when the disk is full. */
export function lenientLogs(logs: RolloutLogs, complain: (message: string) => void): RolloutLogs {
  return {
    ...logs,
    append(threadId, record) {
      try {
        logs.append(threadId, record)
      } catch (error) {
        complain(`could not write the log of task ${threadId}: ${errMessage(error)}`)
      }
    },
  }
}

function endsWhole(path: string): boolean {
  let log: number
  try {
    log = openSync(path, 'r')
  } catch {
    // No log yet; if it is there and unreadable, the append that follows says so.
    return true
  }
  try {
    const { size } = fstatSync(log)
    const last = Buffer.alloc(1)
    return size === 0 || (readSync(log, last, 0, 1, size - 1) === 1 && last[0] === LINE_FEED)
  } finally {
    closeSync(log)
  }
}
