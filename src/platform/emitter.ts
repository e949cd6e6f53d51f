import type { Events } from './contract.ts'
import { log } from './log.ts'

interface Entry {
  // Typed `never` because one map holds the listeners of all events, and its type cannot tell them apart.
  listener: (event: never) => void
}

/** The events of one object. Only its owner raises them: the contract's types do not show `raise`. */
export class Emitter<E> implements Events<E> {
  readonly #lists = new Map<keyof E, Entry[]>()

  on<K extends keyof E>(name: K, listener: (event: E[K]) => void): () => void {
    const entry: Entry = { listener }
    this.#lists.set(name, [...(this.#lists.get(name) ?? []), entry])
    return () => this.#remove(name, entry)
  }

  once<K extends keyof E>(name: K, listener: (event: E[K]) => void): () => void {
    const remove = this.on(name, event => {
      remove()
      listener(event)
    })
    return remove
  }

  clear(name: keyof E): void {
    this.#lists.delete(name)
  }

  raise<K extends keyof E>(name: K, event: E[K]): void {
    for (const entry of this.#lists.get(name) ?? []) {
      // An earlier listener may have unsubscribed this one.
      if (!this.#lists.get(name)?.includes(entry)) continue
      try {
        ;(entry.listener as (event: E[K]) => void)(event)
      } catch (error) {
        log('error', 'platform.listener_failed', { name: String(name), error })
      }
    }
  }

  #remove(name: keyof E, entry: Entry): void {
    const left = this.#lists.get(name)?.filter(other => other !== entry)
    if (left?.length) this.#lists.set(name, left)
    else this.#lists.delete(name)
  }
}

/** Raises a preventable event and returns true when no listener prevented it. */
export function mayPass(ask: (event: { prevent(): void }) => void): boolean {
  let prevented = false
  ask({
    prevent() {
      prevented = true
    },
  })
  return !prevented
}
