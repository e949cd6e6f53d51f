import { cancelled, invalid, timedOut } from './office-error.ts'

export interface OfficeOperationOptions {
  signal?: AbortSignal
  timeoutMs?: number
}

/** The one time budget of an office call: each step gets what the steps before it have left. */
export class OperationDeadline {
  readonly #startedAt = Date.now()
  readonly #timeoutMs: number
  readonly #signal: AbortSignal | undefined

  constructor({ signal, timeoutMs }: OfficeOperationOptions, fallbackMs: number) {
    this.#timeoutMs = boundedPositive(timeoutMs ?? fallbackMs, 'operation timeout')
    this.#signal = signal
    this.assertActive()
  }

  assertActive(): void {
    if (this.#signal?.aborted) throw cancelled()
    if (Date.now() - this.#startedAt >= this.#timeoutMs) throw timedOut()
  }

  /** What binds the next step. Fails when the call is already over. */
  remaining(): Limits {
    this.assertActive()
    return { signal: this.#signal, timeoutMs: Math.max(1, this.#startedAt + this.#timeoutMs - Date.now()) }
  }
}

export interface Limits {
  signal?: AbortSignal
  timeoutMs: number
}

/** Longer delays overflow Node's timers, which then fire at once. */
const MAX_TIMER_MS = 2 ** 31 - 1

/** Runs `step` with one signal for both limits. The signal's reason is the error to fail with. */
export async function withinLimits<T>(
  { signal, timeoutMs }: Limits,
  step: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  if (signal?.aborted) throw cancelled()
  if (!(Number.isFinite(timeoutMs) && timeoutMs > 0)) throw timedOut()
  const controller = new AbortController()
  const cancel = () => controller.abort(cancelled())
  const timer = setTimeout(() => controller.abort(timedOut()), Math.min(timeoutMs, MAX_TIMER_MS)).unref()
  signal?.addEventListener('abort', cancel)
  try {
    return await step(controller.signal)
  } catch (error) {
    // A cancellation counts for more than a time-out that came before it.
    throw signal?.aborted ? cancelled() : error
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
  }
}

export function boundedPositive(value: number, label: string): number {
  if (!Number.isSafeInteger(value) || value < 1) invalid(`Office ${label} must be a positive integer.`)
  return value
}
