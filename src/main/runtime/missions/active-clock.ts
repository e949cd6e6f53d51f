/**
 * Measures a Mission's work time: the time in which the machine is awake and at least one of its threads runs
 * without waiting for an approval. It has no timer; whoever changes it says when that happened.
 */
export class ActiveClock {
  readonly #running = new Set<string>()
  /** Kept apart from `#running`: a card that is still on screen when a turn ends also holds the next one. */
  readonly #blocked = new Set<string>()
  #asleep = false
  #accumulated: number
  #markedAt: number

  constructor(bankedMs: number, at: number) {
    this.#accumulated = Math.max(bankedMs, 0)
    this.#markedAt = at
  }

  setRunning(threadId: string, running: boolean, at: number): void {
    this.#mark(at)
    this.#running[running ? 'add' : 'delete'](threadId)
  }

  setBlocked(threadId: string, blocked: boolean, at: number): void {
    this.#mark(at)
    this.#blocked[blocked ? 'add' : 'delete'](threadId)
  }

  setAsleep(asleep: boolean, at: number): void {
    this.#mark(at)
    this.#asleep = asleep
  }

  read(at: number): number {
    return this.#accumulated + (this.#active ? Math.max(at - this.#markedAt, 0) : 0)
  }

  get #active(): boolean {
    return !this.#asleep && [...this.#running].some(threadId => !this.#blocked.has(threadId))
  }

  /** Banks the time so far. Comes before every change, since the old state decides whether that time counts. */
  #mark(at: number): void {
    this.#accumulated = this.read(at)
    this.#markedAt = at
  }
}
