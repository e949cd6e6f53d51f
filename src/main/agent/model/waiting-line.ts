/** Holds back whoever may not go on yet. When something has changed, those that came first are asked first. */
export class WaitingLine {
  readonly #waiting = new Set<() => void>()

  /** Resolves to true as soon as `mayGo` says so, or to false when the signal aborts first. */
  wait(mayGo: () => boolean, signal: AbortSignal): Promise<boolean> {
    return new Promise((resolve, reject) => {
      const ask = () => {
        try {
          if (!signal.aborted && !mayGo()) return
          resolve(!signal.aborted)
        } catch (error) {
          reject(error)
        }
        this.#waiting.delete(ask)
        signal.removeEventListener('abort', ask)
      }
      this.#waiting.add(ask)
      signal.addEventListener('abort', ask)
      ask()
    })
  }

  /** Comes after every change on which somebody may wait. */
  advance(): void {
    for (const ask of this.#waiting) ask()
  }
}
