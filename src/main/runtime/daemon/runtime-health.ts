/*
 * Keeps the latest health and tells listeners of each change, which lets others wait for one and
 * then read `current` again.
 */
import type { RuntimeHealth } from '../../../shared/application.ts'

type Listener = (health: RuntimeHealth) => void

/** Whether the agent runtime answers, and who wants to know. */
export class RuntimeHealthState {
  #current: RuntimeHealth = { state: 'starting', message: null }
  readonly #listeners = new Set<Listener>()

  get current(): RuntimeHealth {
    return this.#current
  }

  /** Listeners hear changes only. */
  set(state: RuntimeHealth['state'], message: string | null = null): void {
    // A new message alone counts as a change: `starting` without one, then with one, is heard.
    if (state === this.#current.state && message === this.#current.message) return
    this.#current = { state, message }
    // A copy, because `nextChange` unsubscribes during the call.
    for (const listener of [...this.#listeners]) listener(this.#current)
  }

  nextChange(): Promise<void> {
    return new Promise(resolve => {
      const unsubscribe = this.onChange(() => {
        unsubscribe()
        resolve()
      })
    })
  }

  onChange(listener: Listener): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }
}
