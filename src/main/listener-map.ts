import { createLogger } from './log/index.ts'

const log = createLogger('runtime')

export type Unsubscribe = () => void

/** Listeners by key, called in the order they were added. One that throws is logged, and the others still hear. */
export class ListenerMap<T> {
  readonly #listeners = new Map<string, Set<(value: T) => void>>()

  add(key: string, listener: (value: T) => void): Unsubscribe {
    const listeners = this.#listeners.get(key) ?? new Set()
    this.#listeners.set(key, listeners.add(listener))
    return () => {
      if (listeners.delete(listener) && listeners.size === 0) this.#listeners.delete(key)
    }
  }

  call(key: string, value: T): void {
    for (const listener of this.#listeners.get(key) ?? []) {
      try {
        listener(value)
      } catch (error) {
        log.error('runtime.listener_failed', error, { key })
      }
    }
  }
}
