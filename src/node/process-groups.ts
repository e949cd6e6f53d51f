import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { replaceFileSync } from './replace-file.ts'

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}

/** Signals every process of a group; false when there is none to signal. */
export function signalGroup(pgid: number, signal: NodeJS.Signals): boolean {
  // To the system, group 0 is our own and group 1 stands for every process we may signal.
  if (!Number.isInteger(pgid) || pgid <= 1) return false
  try {
    return process.kill(-pgid, signal)
  } catch {
    return false
  }
}

/** Resolves later, without keeping the process alive for it. */
export async function delay(ms: number): Promise<void> {
  await sleep(ms, undefined, { ref: false })
}

/**
 * Which process groups run for which thread. The list is also kept in a file, so that whoever outlives a
 * daemon can end what the daemon left running.
 */
export class ProcessGroupRegistry {
  readonly #folder: string
  readonly #groups = new Map<string, Set<number>>()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Fails when the group cannot be recorded; it is not registered then. */
  register(threadId: string, pgid: number): void {
    const groups = this.#groups.get(threadId) ?? new Set()
    this.#groups.set(threadId, groups.add(pgid))
    try {
      this.#save()
    } catch (error) {
      this.#forget(threadId, pgid)
      throw error
    }
  }

  release(threadId: string, pgid: number): void {
    this.#forget(threadId, pgid)
    this.#save()
  }

  groupsFor(threadId: string): number[] {
    return [...(this.#groups.get(threadId) ?? [])]
  }

  /** Asks a thread's groups to end, and ends those that have not after the grace. */
  async killThread(threadId: string, graceMs = 1500): Promise<number> {
    const asked = this.groupsFor(threadId)
    for (const pgid of asked) signalGroup(pgid, 'SIGTERM')
    if (asked.length > 0) await delay(graceMs)
    for (const pgid of this.groupsFor(threadId)) signalGroup(pgid, 'SIGKILL')
    this.#groups.delete(threadId)
    this.#save()
    return asked.length
  }

  /** All threads at once: whoever waits for the daemon's exit does not wait for long. */
  async killAll(): Promise<void> {
    await Promise.all([...this.#groups.keys()].map(threadId => this.killThread(threadId, 300)))
  }

  /** Ends everything that the file still lists, whoever wrote it. */
  reapOrphans(): number {
    const reaped = this.#recorded().filter(pgid => signalGroup(pgid, 'SIGKILL'))
    this.#groups.clear()
    this.#save()
    return reaped.length
  }

  #forget(threadId: string, pgid: number): void {
    const groups = this.#groups.get(threadId)
    groups?.delete(pgid)
    if (groups?.size === 0) this.#groups.delete(threadId)
  }

  get #file(): string {
    return join(this.#folder, 'process-groups.json')
  }

  #save(): void {
    const startedAt = Date.now()
    const entries = [...this.#groups].flatMap(([threadId, groups]) =>
      [...groups].map(pgid => ({ pgid, threadId, startedAt })),
    )
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 })
    replaceFileSync(this.#file, JSON.stringify(entries))
  }

  #recorded(): number[] {
    let entries: unknown
    try {
      entries = JSON.parse(readFileSync(this.#file, 'utf8'))
    } catch {
      // Missing on a first start; a damaged list names nothing that could be ended safely.
      return []
    }
    if (!Array.isArray(entries)) return []
    return entries.map(entry => entry?.pgid).filter(pgid => typeof pgid === 'number')
  }
}
