/** A semaphore: only so many streams run at once, and the others wait in the order they came. */
export class StreamGate {
  #free: number
  readonly #waiting = new Set<() => void>()

  constructor(places: number) {
    this.#free = places
  }

  /** Resolves to the function that frees the slot, or to undefined when the signal aborts first. */
  async enter(signal: AbortSignal): Promise<(() => void) | undefined> {
    if (signal.aborted) return undefined
    if (this.#free > 0) this.#free--
    else if (!(await this.#turnComes(signal))) return undefined
    return () => this.#leave()
  }

  #turnComes(signal: AbortSignal): Promise<boolean> {
    return new Promise(resolve => {
      const settle = (entered: boolean) => {
        this.#waiting.delete(enter)
        signal.removeEventListener('abort', giveUp)
        resolve(entered)
      }
      const enter = () => settle(true)
      const giveUp = () => settle(false)
      this.#waiting.add(enter)
      signal.addEventListener('abort', giveUp)
    })
  }

  /** The place goes to the next in line at once, before a newcomer can take it. */
  #leave(): void {
    const [next] = this.#waiting
    if (next) next()
    else this.#free++
  }
}
