import { setTimeout as sleep } from 'node:timers/promises'

const MAX_BUFFERED_EVENTS = 4096
/** Half a display frame. */
const MERGE_WINDOW_MS = 8

export interface SubscribeOptions<T> {
  signal: AbortSignal | undefined
  /** Connects to the source of live values; returns the function that disconnects. */
  attach: (emit: (value: T) => void) => () => void
  /** A snapshot that comes before any live value. */
  initial?: () => Promise<T[]>
  /** Whether a value that comes while the snapshot is read is in the snapshot too, and must not count twice. */
  isInSnapshot?: (value: T) => boolean
  /** Makes one value of two that follow each other, where it can. Such values are then sent in intervals. */
  merge?: (earlier: T, later: T) => T | undefined
}

/**
 * Turns a source with listeners into the sequence that a subscription returns. It is connected before the snapshot
 * is read, so that nothing that happens meanwhile is lost; a slow reader loses the oldest values first.
 */
export async function* subscribe<T>(options: SubscribeOptions<T>): AsyncGenerator<T> {
  const { signal, attach, initial, isInSnapshot, merge } = options
  let buffer: T[] = []
  let wake = () => {}
  const detach = attach(value => {
    const merged = buffer.length > 0 ? merge?.(buffer.at(-1) as T, value) : undefined
    if (merged) buffer.pop()
    if (buffer.length === MAX_BUFFERED_EVENTS) buffer.shift()
    buffer.push(merged ?? value)
    wake()
  })
  const onAbort = () => wake()
  signal?.addEventListener('abort', onAbort)
  try {
    if (signal?.aborted) return
    const snapshot = (await initial?.()) ?? []
    buffer = buffer.filter(value => !isInSnapshot?.(value))
    for (const value of snapshot) {
      if (signal?.aborted) return
      yield value
    }
    while (!signal?.aborted) {
      if (buffer.length > 0) {
        const value = buffer.shift() as T
        yield value
        // More of its kind is likely to follow: let it gather.
        if (buffer.length === 0 && merge?.(value, value)) await sleep(MERGE_WINDOW_MS)
        continue
      }
      await new Promise<void>(resolve => {
        wake = resolve
      })
    }
  } finally {
    signal?.removeEventListener('abort', onAbort)
    detach()
  }
}
