const MAX_BUFFERED_EVENTS = 4096

export interface SubscribeOptions<T> {
  signal: AbortSignal | undefined
  /** Connects to the source of live values; returns the function that disconnects. */
  attach: (emit: (value: T) => void) => () => void
  /** A snapshot that comes before any live value. */
  initial?: () => Promise<T[]>
  /** Whether a value that comes while the snapshot is read is in the snapshot too, and must not count twice. */
  isInSnapshot?: (value: T) => boolean
}

/**
 * Turns a source with listeners into the sequence that a subscription returns. It is connected before the snapshot
 * is read, so that nothing that happens meanwhile is lost; a slow reader loses the oldest values first.
 */
export async function* subscribe<T>(options: SubscribeOptions<T>): AsyncGenerator<T> {
  const { signal, attach, initial, isInSnapshot } = options
  let buffer: T[] = []
  let wake = () => {}
  const detach = attach(value => {
    if (buffer.length === MAX_BUFFERED_EVENTS) buffer.shift()
    buffer.push(value)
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
        yield buffer.shift() as T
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
