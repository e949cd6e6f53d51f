import { type Observer, subscribePath } from './calls.ts'
import type { InputOf, OutputOf, Path } from './procedure-types.ts'

const RESUBSCRIBE_BASE_MS = 1000
const RESUBSCRIBE_MAX_MS = 30_000

const exponentialBackOff = (attempt: number) =>
  Math.min(RESUBSCRIBE_MAX_MS, RESUBSCRIBE_BASE_MS * 2 ** attempt)

/**
 * A subscription that is opened again whenever it fails or ends, until the returned function is called.
 * `delayMs` is given the number of reopenings since the last value.
 */
export function followPath<P extends Path<'subscription'>>(
  path: P,
  input: InputOf<P>,
  observer: Observer<OutputOf<P>>,
  delayMs: (attempt: number) => number = exponentialBackOff,
): () => void {
  let attempt = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let unsubscribe = open()

  function open(): () => void {
    return subscribePath(path, input, {
      next(value) {
        attempt = 0
        observer.next(value)
      },
      error(error) {
        reopenLater()
        observer.error?.(error)
      },
      complete() {
        reopenLater()
        observer.complete?.()
      },
    })
  }

  function reopenLater(): void {
    timer = setTimeout(() => {
      unsubscribe = open()
    }, delayMs(attempt++))
  }

  return () => {
    clearTimeout(timer)
    unsubscribe()
  }
}
